import { execFile } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { bundle } from '@zoltpos/local-db/file/fixtures'
import type { Act, Device } from './mortal-till'

/** Tills in processes of their own, which die while they are used. */
export function mortalProcesses(device: Device) {
  const folder = mkdtempSync(join(tmpdir(), 'zolt-killed-'))
  const script = bundle('backend/fiscal/mortal-till.ts')
  return {
    folder,
    /** Acts in a process that dies before the given transaction, or when somebody kills it. */
    actAndDie(act: Act, file: string, diesAt = 0) {
      const child = execFile(process.execPath, [script, 'act-and-die', device, act, file, String(diesAt)])
      return { child, signal: new Promise((done) => child.on('exit', (_, signal) => done(signal))) }
    },
    close: () => rmSync(folder, { recursive: true }),
  }
}
