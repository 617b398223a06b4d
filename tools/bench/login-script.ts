/*
 * Opens the login page, asks the browser which scripts it has loaded by the time the 7 key shows,
 * and adds up the compressed sizes of those files as they were built.
 */
import { readFileSync } from 'node:fs'
import { gzipSync } from 'node:zlib'
import { openTillScreen } from '../../tests/screen'
import type { TillProcess } from '../../tests/till'

/** Kilobytes of compressed script that the login page has loaded once it can be used. */
export async function loginScriptKb(till: TillProcess): Promise<number> {
  const { page, close } = await openTillScreen(till, { route: '/login' })
  await page.getByRole('button', { name: '7' }).waitFor()
  const paths = await page.evaluate(() =>
    performance
      .getEntriesByType('resource')
      .map(({ name }) => new URL(name).pathname)
      .filter((path) => path.endsWith('.js')),
  )
  await close()
  // A path that was loaded twice counts once.
  const sizes = [...new Set(paths)].map((path) => gzipSync(readFileSync(`dist/www${path}`)).length)
  return sizes.reduce((sum, size) => sum + size, 0) / 1024
}
