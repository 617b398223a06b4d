import { type ChildProcess, spawn } from 'node:child_process'
import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Arrived } from '@zoltpos/runtime/long-list'
import type { Channels } from '../backend/channels'
import { sealingStorage } from '../backend/shell/vault'
import { createBridge } from '../www/shell/bridge'

type Answer<N extends keyof Channels> = Arrived<Awaited<ReturnType<Channels[N]>>>

/** A real main process, reached as its interface reaches it. */
export interface TillProcess {
  dataDir: string
  base: string
  token: string
  output(): string
  call<N extends keyof Channels>(name: N, ...args: Parameters<Channels[N]>): Promise<Answer<N>>
  /** Ends it at once, as a power cut does. */
  kill(): Promise<void>
  ended: Promise<void>
  process: ChildProcess
}

export const newDataDir = () => mkdtempSync(join(tmpdir(), 'zoltpos-'))

const SECRET_KEY = Buffer.alloc(32, 7)

/** Opens what such a till has sealed. */
export const tillStorage = sealingStorage(SECRET_KEY)

/** Needs a build: `dist/main.js` is what runs. */
export async function startTill(
  dataDir = newDataDir(),
  env: Record<string, string> = {},
): Promise<TillProcess> {
  const token = 'test-token'
  const child = spawn(process.execPath, ['dist/main.js'], {
    env: {
      ...process.env,
      ZOLT_DATA_DIR: dataDir,
      ZOLT_BRIDGE_PORT: '0',
      ZOLT_BRIDGE_TOKEN: token,
      ZOLT_SECRET_KEY: SECRET_KEY.toString('base64'),
      // No other till hears it, and nothing leaves this machine.
      ZOLT_LAN_ADDRESS: '127.0.0.1',
      ZOLT_LAN_PORT: '0',
      // Nothing listens there: a till without a back office.
      ZOLTPOS_API_URL: 'http://127.0.0.1:9',
      ZOLTPOS_API_BACKUP_URL: 'http://127.0.0.1:9',
      ZOLT_UPDATE_API: 'https://127.0.0.1:9/api',
      ...env,
    },
    stdio: ['ignore', 'pipe', 'pipe'],
  })
  let output = ''
  const listening = new Promise<string>((done) => {
    child.stdout.on('data', (text) => {
      output += text
      const port = /\[bridge\].* (\d+)\n/.exec(output)?.[1]
      if (port) done(port)
    })
  })
  child.stderr.on('data', (text) => {
    output += text
  })
  // Not at its exit, when its last words may still be on the way.
  const ended = new Promise<void>((done) => child.once('close', () => done()))
  const failed = ended.then(() => {
    throw new Error(`the till ended while starting:\n${output}`)
  })
  const base = `http://127.0.0.1:${await Promise.race([listening, failed])}`
  const bridge = createBridge({ base, token })
  const call: TillProcess['call'] = (name, ...args) => bridge.invoke(name, args) as never
  // One that is about to end takes the call with it, and says why a moment later.
  await Promise.race([call('app:version').catch(() => failed), failed])
  return {
    dataDir,
    base,
    token,
    output: () => output,
    call,
    kill: () => {
      child.kill('SIGKILL')
      return ended
    },
    ended,
    process: child,
  }
}
