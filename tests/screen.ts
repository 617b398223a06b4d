import { CHANNELS, type ChannelName, type EventName } from '@zoltpos/pos-core/channel-table'
import { memoryLog } from '@zoltpos/till/log'
import { type BrowserContextOptions, chromium } from 'playwright-core'
import { startBridge } from '../backend/ipc/bridge'
import { createRegistry } from '../backend/ipc/registry'
import { findBrowser } from '../backend/shell/browser'
import { servePages } from '../backend/shell/pages'

type Answers = { [N in ChannelName]?: (...args: never[]) => unknown }

interface ScreenOptions {
  answers?: Answers
  settings?: Record<string, string>
  /** Logged in as this cashier; without one the login page shows. */
  staff?: { name: string; role: string }
  route?: string
  language?: string
  /** The built interface. */
  pages?: string
  browser?: BrowserContextOptions
}

const STAFF = { id: 'ada', color: '#0ea5e9', is_supervisor: 0 }

/**
 * The built interface in a real browser, over the real bridge, with a main process that says and answers what a
 * test wants: for events whose sender can't be had.
 */
export async function openScreen({
  answers = {},
  settings = {},
  staff,
  route = '',
  language = 'en',
  pages = 'dist/www',
  browser: context = {},
}: ScreenOptions = {}) {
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
    'flags:list': () => [],
  }
  const registry = createRegistry(memoryLog())
  for (const [channel, entry] of Object.entries(CHANNELS)) {
    registry.handle(channel, (...args: never[]) => {
      calls.push([channel, ...args])
      const name = channel as ChannelName
      const answer = answers[name] ?? standard[name] ?? ('alone' in entry ? entry.alone : () => null)
      return (answer as (...args: never[]) => unknown)(...args)
    })
  }
  const bridge = await startBridge({
    registry,
    log: memoryLog(),
    port: 0,
    token: 'screen',
    context: { sender: { id: 1 }, senderFrame: { url: '' } },
    otherwise: servePages(pages),
  })

  const program = findBrowser()
  if (!program) throw new Error('no Chromium found: install it, or name it in ZOLT_BROWSER')
  const browser = await chromium.launch({ executablePath: program, args: ['--no-sandbox'] })
  const window = await browser.newContext({ viewport: { width: 1280, height: 800 }, ...context })
  const kept = {
    'zoltpos-lang': language,
    sound_enabled: '0',
    ...(staff && {
      'zoltpos-auth': JSON.stringify({
        state: { currentStaff: { ...STAFF, ...staff }, isAuthenticated: true, stayLoggedIn: true },
        version: 0,
      }),
    }),
  }
  await window.addInitScript((values) => {
    for (const [key, value] of Object.entries(values))
      if (!localStorage.getItem(key)) localStorage.setItem(key, value)
  }, kept)
  const page = await window.newPage()
  const faults: string[] = []
  page.on('pageerror', (error) => faults.push(String(error)))
  const streaming = page.waitForResponse((response) => response.url().includes('/events'))
  await page.goto(`http://127.0.0.1:${bridge.port()}/#key=screen&route=${encodeURIComponent(route)}`)
  await streaming
  await page.waitForFunction(() => document.body.classList.contains('app-ready'))

  return {
    page,
    faults,
    settings: stored,
    emit: (event: EventName, payload?: unknown) => bridge.broadcast(event, [payload]),
    called: (channel: ChannelName) => calls.filter(([name]) => name === channel).map(([, ...args]) => args),
    async close() {
      await browser.close()
      bridge.close()
    },
  }
}
