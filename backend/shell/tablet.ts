import { copyFileSync, mkdirSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { basename, join, relative, resolve, sep } from 'node:path'
import type { Log } from '@zoltpos/runtime/log'
import type { ClockGuard } from '../device/clock-guard'
import type { Display, Host, HostWindow } from './host'
import { sealingStorage } from './vault'

type Broadcast = (channel: string, args: unknown[]) => void

export interface TabletHost extends Host {
  setDisplays(count: number): void
}

interface TabletOptions {
  env: NodeJS.ProcessEnv
  broadcast: Broadcast
  log: Log
}

const SCREEN = { width: 1280, height: 800 }
const PRIMARY: Display = { id: 1, primary: true, bounds: { x: 0, y: 0, ...SCREEN } }
const SECOND: Display = { id: 2, primary: false, bounds: { x: SCREEN.width, y: 0, ...SCREEN } }

/** The shell's services where a native shell owns window, links and installation. */
export function tabletHost({ env, broadcast, log }: TabletOptions): TabletHost {
  const dataDir = env.ZOLT_DATA_DIR || join(process.cwd(), 'data')
  const key = Buffer.from(env.ZOLT_SECRET_KEY ?? '', 'base64')
  delete env.ZOLT_SECRET_KEY
  const displayListeners: (() => void)[] = []
  let hasSecond = false

  const window: HostWindow = {
    isOpen: () => true,
    moveTo: async () => {},
    focus: async () => {},
    close: async () => {},
    onClosed: () => {},
  }

  async function openExternal(url: string) {
    if (!/^https:\/\//i.test(url)) return false
    broadcast('zuvo:open-url', [url])
    return true
  }

  return {
    platform: process.platform,
    packaged: true,
    version: env.ZOLT_APP_VERSION || '0',
    locale: 'fr',
    dataDir,
    documentsDir: dataDir,
    secureStorage: sealingStorage(key),
    // The shell shows the till's own pages; any other one needs the tablet's browser.
    async openWindow({ url, profile }) {
      if (!profile && !(await openExternal(url))) throw new Error('the tablet shows no such page')
      return window
    },
    // The tablet's shell films its screen itself.
    openScreenPage: async () => null,
    input: () => null,
    onAllWindowsClosed: () => {},
    onSecondStart: () => {},
    displays: async () => (hasSecond ? [PRIMARY, SECOND] : [PRIMARY]),
    onDisplaysChanged: (changed) => void displayListeners.push(changed),
    ask: async () => 0,
    showError: async (title, text) => log.error(`[dialog] ${title}: ${text}`),
    openExternal,
    registerScheme: async () => {},
    startAtLogin: async () => {},
    // Only packages, which go to the tablet's installer.
    async openPath(path) {
      if (!path.endsWith('.apk')) return ''
      broadcast('zuvo:install-apk', [insideData(resolve(path), dataDir)])
      return ''
    },
    setDisplays(count) {
      const second = Number(count) > 1
      if (second === hasSecond) return
      hasSecond = second
      for (const changed of displayListeners) changed()
    },
    keepAwake: () => {},
    processMetrics: async () => [],
    idleSeconds: () => null,
    beforeQuit: () => {},
    // The tablet's shell starts the process anew; there is nothing to wind down for.
    quit: () => process.exit(0),
    exit: (code) => process.exit(code),
    relaunch: () => {},
  }
}

/** The installer reads from the data folder only; older packages there are of no more use. */
function insideData(path: string, dataDir: string) {
  const from = relative(resolve(dataDir), path)
  if (from && from !== '..' && !from.startsWith(`..${sep}`)) return path
  const updates = join(dataDir, 'updates')
  mkdirSync(updates, { recursive: true })
  for (const name of readdirSync(updates)) {
    if (name.endsWith('.apk')) rmSync(join(updates, name), { force: true })
  }
  const copy = join(updates, basename(path))
  copyFileSync(path, copy)
  return copy
}

/** Printers that the tablet's shell reaches itself stand first in every scan. */
export function withNativePrinters(dataDir: string, scan: (...args: unknown[]) => unknown) {
  return async (...args: unknown[]) => {
    const found = (await scan(...args)) as { printers?: unknown[] } | undefined
    return { ...found, ok: true, printers: [...nativePrinters(dataDir), ...(found?.printers ?? [])] }
  }
}

function nativePrinters(dataDir: string) {
  try {
    const list: { port: number; name: string }[] = JSON.parse(
      readFileSync(join(dataDir, 'native-printers.json'), 'utf8'),
    )
    return list.map(({ port, name }) => ({ ip: '127.0.0.1', port, name }))
  } catch {
    return []
  }
}

interface TabletChannelOptions {
  host: TabletHost
  clock: ClockGuard
  /** The one host that the page may reach through the till. */
  apiHost: () => Promise<string>
  belgianModuleOn: () => Promise<boolean>
}

export const tabletChannels = ({ host, clock, apiHost, belgianModuleOn }: TabletChannelOptions) => ({
  'zuvo:clock-status': async (timeZone?: string | null, force?: boolean) => {
    clock.setTimeZone(timeZone)
    await clock.refreshServerTime(force === true)
    const fdmOn = await belgianModuleOn()
    return { fdmOn, problem: fdmOn ? clock.problem() : null }
  },
  'zuvo:api-fetch': async (request: ApiFetch) => apiFetch(request, await apiHost()),
  'zuvo:set-displays': (count: number) => host.setDisplays(count),
})

interface ApiFetch {
  url: string
  method?: string
  headers?: Record<string, string>
  body?: string
}

async function apiFetch({ url, method, headers, body }: ApiFetch, apiHost: string) {
  const target = new URL(url)
  if (target.protocol !== 'https:' || target.host !== apiHost) throw new Error('host_not_allowed')
  // A redirect could lead the page's request, token included, to another host.
  const answer = await fetch(target, { method, headers, body, redirect: 'error' })
  return { status: answer.status, contentType: answer.headers.get('content-type'), body: await answer.text() }
}
