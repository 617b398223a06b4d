/*
 * Builds the interface into a temporary folder, takes the licence text out of what the build hands
 * back, and looks in it for one library, one font, one style package and the wording of two
 * licences.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { buildScreens } from '../tools/build'
import { licencesOf } from '../tools/licences'

test('the licences of libraries, styles and fonts go out with the interface', async () => {
  const outDir = mkdtempSync(join(tmpdir(), 'screens-'))
  onTestFinished(() => rmSync(outDir, { recursive: true, force: true }))
  const licences = licencesOf(await buildScreens({ outDir, emptyOutDir: true }))
  // The m flag lets ^ and $ match at line ends, so a name needs its own line, with a version of
  // digits and dots only.
  for (const name of ['react', '@fontsource-variable/inter', 'tailwindcss'])
    expect(licences).toMatch(new RegExp(`^${name} [\\d.]+$`, 'm'))
  expect(licences).toMatch(/SIL Open Font License/i)
  expect(licences).toContain('Permission is hereby granted, free of charge')
})
