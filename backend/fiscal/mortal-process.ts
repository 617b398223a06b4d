import { execFile } from 'node:child_process'
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Tx } from '@zoltpos/local-db/store'
import { build } from 'esbuild'
import type { openCounter } from '../receipts/testing'
import type { Act, Device } from './mortal-till'

/** Tills in processes of their own, which die while they are used. */
export async function mortalProcesses(device: Device) {
  const folder = mkdtempSync(join(tmpdir(), 'zolt-killed-'))
  // Inside the project, so that the script finds the native modules.
  const script = join(import.meta.dirname, `../../node_modules/.cache/zoltpos/mortal-${device}-till.mjs`)
  mkdirSync(join(script, '..'), { recursive: true })
  await build({
    entryPoints: [join(import.meta.dirname, 'mortal-till.ts')],
    outfile: script,
    bundle: true,
    platform: 'node',
    format: 'esm',
    external: ['better-sqlite3-multiple-ciphers', 'bcrypt', 'pdfkit', 'pngjs', 'qrcode'],
    logLevel: 'error',
  })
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

/** Outside of any transaction, as SQLite wants it. */
export const saveAs = ({ till }: ReturnType<typeof openCounter>, file: string) =>
  (till.db as unknown as Tx).prepare('VACUUM INTO ?').run(file)
