/*
 * Opens simulated fiscal printers that a test needn't close itself: each opener hands the
 * printer's close to Vitest, which calls it when the running test ends, passed or failed.
 */
import { onTestFinished } from 'vitest'
import { startEpson } from './epson'
import { startK3f } from './k3f'

/** Printers for the length of a test. */

export async function openK3f(options: Parameters<typeof startK3f>[0] = {}) {
  const printer = await startK3f(options)
  onTestFinished(() => printer.close())
  return printer
}

export async function openEpson(options: Parameters<typeof startEpson>[0] = {}) {
  const printer = await startEpson(options)
  onTestFinished(() => printer.close())
  return printer
}
