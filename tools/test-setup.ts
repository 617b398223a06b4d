import { readdirSync, statSync } from 'node:fs'
import { join } from 'node:path'
import type { TestProject } from 'vitest/node'
import { buildMain, buildScreens } from './build'

const SOURCES = ['backend', 'packages', 'www', 'package-lock.json', 'vite.config.ts', 'tools/build.ts']
const BUILT = ['dist/main.js', 'dist/www/index.html']

/** Tests of a whole till run what was built: it must be what stands in the sources. */
export async function setup(project: TestProject) {
  const asked = process.argv.slice(2).filter((word) => word !== 'run' && !word.startsWith('-'))
  const { testFiles } = await project.globTestFiles(asked)
  const needsBuild = testFiles.some((file) => file.startsWith(`${process.cwd()}/tests/`))
  if (!needsBuild || Math.min(...BUILT.map(changedAt)) >= Math.max(...SOURCES.map(changedAt))) return
  console.log('Building …')
  // What another run still reads stays.
  await Promise.all([buildMain(), buildScreens({ emptyOutDir: false })])
}

function changedAt(path: string): number {
  const found = statSync(path, { throwIfNoEntry: false })
  if (!found?.isDirectory()) return found?.mtimeMs ?? 0
  const inside = readdirSync(path).filter((name) => name !== 'node_modules' && !/\.test\.tsx?$/.test(name))
  return Math.max(0, ...inside.map((name) => changedAt(join(path, name))))
}
