/*
 * Builds what the updater's tests run on: a temporary folder, a local HTTPS update server, and a
 * till whose clock moves by hand. The platform is a fake that records each program start, file
 * opening and quit in a list, so nothing is really installed. Folders and servers register their
 * own cleanup with the running test, so they must be created inside one.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { globalAgent } from 'node:https'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { openTestStore } from '@zoltpos/local-db/testing'
import { handClock } from '@zoltpos/runtime/clock'
import { testTill } from '@zoltpos/till/testing'
import { onTestFinished } from 'vitest'
import { startUpdateServer } from '../../tools/updates/update-server'
import { PRODUCT_VARIANTS } from './build'
import type { UpdatePlatform } from './platform'
import { createUpdates, type UpdateOptions } from './updates'

/** At this hour the shop is open, and the night's window is not. */
export const AFTERNOON = new Date(2027, 0, 4, 15, 0).getTime()

export const newFolder = () => {
  const folder = mkdtempSync(join(tmpdir(), 'zoltpos-updates-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  return folder
}

export async function newUpdateServer() {
  const server = await startUpdateServer()
  const before = globalAgent.options.ca
  // The server's certificate comes from its own authority, which Node's HTTPS client doesn't know.
  // The agent is shared by the whole process, so its former list is put back when the test ends.
  globalAgent.options.ca = [server.authority]
  onTestFinished(() => {
    globalAgent.options.ca = before
    return server.close()
  })
  return server
}

/** A till with its updater on a machine that only writes down what it is told to do. */
export function updatesOn(os: NodeJS.Platform, options: Partial<UpdateOptions> = {}, now = AFTERNOON) {
  const till = testTill(openTestStore(), { clock: handClock(now) })
  const folder = newFolder()
  const did: string[][] = []
  // Tests change these fields while the till runs: busy makes quiet() false, a text in startFails
  // makes start() throw it, and opener is what open() returns.
  const machine = { busy: false, opener: '', startFails: '' }
  const platform: UpdatePlatform = {
    os,
    arch: 'x64',
    appVersion: '2.0.0',
    appExe: 'ZoltPOS.exe',
    pid: 77,
    dataDir: folder,
    tempDir: folder,
    systemTempDir: folder,
    async start(program, args) {
      if (machine.startFails) throw new Error(machine.startFails)
      did.push([program, ...args])
      // A fixed process id, which tests can find again in the splash configuration.
      return 4242
    },
    async open(file) {
      did.push(['open', file])
      return machine.opener
    },
    quiet: () => !machine.busy,
    quit: () => void did.push(['quit']),
  }
  const updates = createUpdates(till, {
    platform,
    api: 'https://127.0.0.1:9/api',
    slug: 'zoltpos',
    channel: 'general',
    variant: PRODUCT_VARIANTS.zoltpos,
    keys: {},
    ...options,
  })
  // A Set keeps first appearances in order, so a hundred "downloading" messages count once, and a
  // phase that comes back does not move to the end.
  const phases = () => [...new Set(till.events.sent.map(({ args }) => (args[0] as { phase: string }).phase))]
  const openOrder = (id: string, at = till.clock.now()) =>
    till.db.write((tx) => {
      const stamp = new Date(at).toISOString()
      tx.prepare(`INSERT INTO orders (id, status, created_at, updated_at) VALUES (?, 'open', ?, ?)`).run(
        id,
        stamp,
        stamp,
      )
    })
  // The till's own parts are spread out so that a test can pick clock, db or settings directly.
  return { ...till, till, updates, folder, did, machine, phases, openOrder }
}
