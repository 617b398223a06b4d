/*
 * Checks how a locally attached printer is driven, by replacing the function that runs programs
 * and recording what it was given. The cases cover a device on a cable, addresses that lead to no
 * printer, and a system queue with its possible outcomes. The device and file cases touch the real
 * file system.
 */
import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { systemClock } from '@zoltpos/runtime/clock'
import type { EscPosConfig } from '@zoltpos/till/printer'
import { expect, test } from 'vitest'
import type { PrinterTools } from './adapter'
import { escposPrinter } from './escpos-printer'
import { type ProgramEnd, type Programs, systemPrograms } from './program'

/**
 * Overrides come last, so a test can swap `run` or `platform` alone; the platform is `linux`
 * unless a test says otherwise.
 */
const printerAt = (config: EscPosConfig, programs: Partial<Programs> = {}) =>
  escposPrinter(config, {
    clock: systemClock,
    programs: { ...systemPrograms, platform: 'linux', ...programs },
    logo: async () => null,
  } as unknown as PrinterTools)

test('a printer on a cable gets the bytes of its ticket', async () => {
  const sent: string[] = []
  const run: Programs['run'] = async (_program, [device], { input = '' }) => {
    sent.push(`${device} ${Buffer.from(input).toString('hex')}`)
    return { output: '', error: null }
  }
  const printer = printerAt({ interface: 'usb', address: '/dev/null' }, { run })
  expect(await printer.status()).toEqual({ ok: true, message: 'OK' })
  expect(await printer.openDrawer()).toEqual({ ok: true })
  // One entry only: the status request before it ran no program.
  expect(sent).toEqual(['of=/dev/null 1b74121b700019fa'])
})

test.each(['linux', 'win32'] as const)('on %s no file is taken for a printer', async (platform) => {
  const file = join(mkdtempSync(join(tmpdir(), 'zoltpos-')), '.profile')
  writeFileSync(file, 'kept')
  // The first path exists and the second doesn't, so neither an existing file nor a missing one
  // may pass as a device.
  for (const address of [file, `${file}1`]) {
    const printer = printerAt({ interface: 'usb', address }, { platform })
    expect(await printer.status()).toMatchObject({ ok: false, reason: 'offline' })
    expect(await printer.printReceipt([])).toMatchObject({ ok: false, reason: 'print_failed' })
  }
  expect(readFileSync(file, 'utf8')).toBe('kept')
})

// Each row holds what the program's end changes from plain success, then the part of the answer
// that must match.
test.each<[Partial<ProgramEnd>, object]>([
  [{}, { ok: true }],
  [{ error: 'timeout' }, { ok: false, reason: 'timeout' }],
  [{ error: 'lp: no such printer' }, { ok: false, reason: 'print_failed', message: 'lp: no such printer' }],
])('a job for the system’s own queue that ends with %j', async (end, answer) => {
  const runs: unknown[] = []
  const run: Programs['run'] = async (program, args) => {
    runs.push([program, ...args])
    return { output: '', error: null, ...end }
  }
  const printer = printerAt({ interface: 'printer', address: 'printer:Bar; reboot' }, { run })
  expect(await printer.reset()).toMatchObject(answer)
  // The name arrives as a single argument, with its semicolon and space, and only the `printer:`
  // prefix is gone.
  expect(runs).toEqual([['lp', '-s', '-d', 'Bar; reboot', '-o', 'raw']])
})
