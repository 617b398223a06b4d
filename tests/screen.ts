import { createServer, type IncomingMessage, request, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { CHANNELS, type ChannelName, type EventName } from '@zoltpos/pos-core/channel-table'
import { memoryLog } from '@zoltpos/runtime/log'
import { type Browser, type BrowserContextOptions, chromium, type Page } from 'playwright-core'
import { afterAll } from 'vitest'
import { startBridge } from '../backend/ipc/bridge'
import { createRegistry } from '../backend/ipc/registry'
import { findBrowser } from '../backend/shell/browser'
import { servePages } from '../backend/shell/pages'
import type { TillProcess } from './till'

export interface View {
  route?: string
  language?: string
  /** The built interface. */
  pages?: string
  /** Logged in as this cashier; without one the login page shows. */
  staff?: { id?: string; name: string; role: string }
  /** What the page finds in its local storage. */
  stored?: Record<string, string>
  browser?: BrowserContextOptions
}

type Answers = { [N in ChannelName]?: (...args: never[]) => unknown }

interface ScreenOptions extends View {
  answers?: Answers
  settings?: Record<string, string>
}

/**
 * The interface over the real bridge, with a main process that says and answers what a test wants: for events whose
 * sender can't be had.
 */
export async function openScreen({ answers = {}, settings = {}, ...view }: ScreenOptions = {}) {
  const stored: Record<string, string> = { onboarding_completed: '1', 'pos.idle_enabled': '0', ...settings }
  const calls: [channel: string, ...args: unknown[]][] = []
  const standard: Answers = {
    'db:settings:get': (key: string) => stored[key] ?? null,
    'db:settings:set': (key: string, value: string) => {
      stored[key] = value
      return { ok: true }
    },
    'db-recovery:status': () => ({ needed: false }),
    'device:mode:get': () => ({ mode: 'pos' }),
    'app:version': () => '1.0.0',
  }
  const log = memoryLog()
  const registry = createRegistry(log)
  for (const [channel, entry] of Object.entries(CHANNELS)) {
    const name = channel as ChannelName
    registry.handle(name, (...args: never[]) => {
      calls.push([name, ...args])
      const answer = answers[name] ?? standard[name] ?? ('alone' in entry ? entry.alone : () => null)
      return (answer as (...args: never[]) => unknown)(...args)
    })
  }
  const bridge = await startBridge({
    registry,
    log,
    port: 0,
    token: 'screen',
    context: { sender: { id: 1 }, senderFrame: { url: '' } },
    otherwise: servePages(view.pages ?? PAGES),
  })
  const window = await openWindow(bridge.port(), 'screen', view)
  return {
    ...window,
    settings: stored,
    emit: (event: EventName, payload?: unknown) => bridge.broadcast(event, [payload]),
    called: (channel: ChannelName) => calls.filter(([name]) => name === channel).map(([, ...args]) => args),
    async close() {
      await window.close()
      bridge.close()
    },
  }
}

/** Who stands at the register, and works with a finger. */
export const CASHIER = { staff: { name: 'Ada', role: 'cashier' }, browser: { hasTouch: true } }

/** For what only a supervisor may do. */
export const MANAGER = { name: 'Mia', role: 'manager' }

/** The interface of a real main process. */
export async function openTillScreen(till: TillProcess, view: View = {}) {
  const pages = servePages(view.pages ?? PAGES)
  const server = createServer((asked, reply) =>
    /^\/(invoke|events|idle-cache)/.test(asked.url ?? '')
      ? forward(till.base, asked, reply)
      : void pages(asked, reply),
  )
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening))
  const window = await openWindow((server.address() as AddressInfo).port, till.token, view)
  return {
    ...window,
    async close() {
      await window.close()
      server.close()
    },
  }
}

/** A barcode reader types. All at once, however busy this machine is: with pauses it would be a person. */
export const scan = (page: Page, code: string) =>
  Promise.all([...code, 'Enter'].map((key) => page.keyboard.press(key)))

const SLOW_MS = 90

/** One that takes its time, and no more: each key bears the time at which the reader typed it. */
export async function scanSlowly(page: Page, code: string) {
  const keyboard = await page.context().newCDPSession(page)
  const began = Date.now()
  for (const [at, key] of [...code, 'Enter'].entries()) {
    await page.waitForTimeout(SLOW_MS)
    const press = { key, text: key === 'Enter' ? '\r' : key, timestamp: (began + at * SLOW_MS) / 1000 }
    await keyboard.send('Input.dispatchKeyEvent', { type: 'keyDown', ...press })
    await keyboard.send('Input.dispatchKeyEvent', { type: 'keyUp', ...press })
  }
}

const PAGES = 'dist/www'

function forward(base: string, asked: IncomingMessage, reply: ServerResponse) {
  const { method, headers } = asked
  const passed = request(`${base}${asked.url}`, { method, headers }, (answer) => {
    reply.writeHead(answer.statusCode ?? 502, answer.headers)
    answer.pipe(reply)
  })
  passed.on('error', () => reply.destroy())
  reply.on('close', () => passed.destroy())
  asked.pipe(passed)
}

let browser: Promise<Browser> | undefined

/** One for all windows of a test file. */
export function startBrowser() {
  const executablePath = findBrowser()
  if (!executablePath) throw new Error('no Chromium found: install it, or name it in ZOLT_BROWSER')
  browser ??= chromium.launch({ executablePath, args: ['--no-sandbox'] })
  return browser
}
// The benchmark opens windows too, and ends with them.
if (process.env.VITEST) afterAll(async () => (await browser)?.close())

async function openWindow(port: number, token: string, view: View) {
  const { route = '', language = 'en', staff, stored } = view
  const currentStaff = { id: 'ada', is_supervisor: 0, ...staff }
  const login = { state: { currentStaff, isAuthenticated: true, stayLoggedIn: true }, version: 0 }
  const browser = await startBrowser()
  const window = await browser.newContext({ viewport: { width: 1280, height: 800 }, ...view.browser })
  await window.addInitScript(
    (values) => {
      for (const [key, value] of Object.entries(values))
        if (localStorage.getItem(key) === null) localStorage.setItem(key, value)
    },
    {
      'zoltpos-lang': language,
      sound_enabled: '0',
      ...(staff && { 'zoltpos-auth': JSON.stringify(login) }),
      ...stored,
    },
  )
  const page = await window.newPage()
  const faults: string[] = []
  page.on('pageerror', (error) => faults.push(String(error)))
  const streaming = page.waitForResponse((response) => response.url().includes('/events'))
  await page.goto(`http://127.0.0.1:${port}/#key=${token}&route=${encodeURIComponent(route)}`)
  await streaming
  await page.waitForFunction(() => document.body.classList.contains('app-ready'))
  return { page, faults, close: () => window.close() }
}
