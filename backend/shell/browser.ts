import { spawn } from 'node:child_process'
import { existsSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import type { Readable, Writable } from 'node:stream'

type Params = Record<string, unknown>
// biome-ignore lint/suspicious/noExplicitAny: answers of the browser's own protocol, read where they are asked for.
type Answer = any

/** One running Chromium, steered over a private pipe that no other process can open. */
export interface Browser {
  call(method: string, params?: Params, sessionId?: string): Promise<Answer>
  on(method: string, heard: (params: Answer, sessionId?: string) => void): void
  /** `crashed`: nobody closed it. */
  onExit(exited: (crashed: boolean) => void): void
  /** Closes it, by force when it doesn't follow; done once its profile is free again. */
  end(): Promise<void>
}

const NAMES = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable', 'chrome', 'msedge']
const PLACES = [
  '/Applications/Google Chrome.app/Contents/MacOS/Google Chrome',
  '/Applications/Chromium.app/Contents/MacOS/Chromium',
  ...['PROGRAMFILES', 'PROGRAMFILES(X86)', 'LOCALAPPDATA'].flatMap((root) => [
    join(process.env[root] ?? '', 'Google/Chrome/Application/chrome.exe'),
    join(process.env[root] ?? '', 'Microsoft/Edge/Application/msedge.exe'),
  ]),
]

export function findBrowser(env: NodeJS.ProcessEnv = process.env): string | null {
  if (env.ZOLT_BROWSER) return env.ZOLT_BROWSER
  const onPath = (env.PATH ?? '')
    .split(delimiter)
    .flatMap((dir) => NAMES.flatMap((name) => [join(dir, name), join(dir, `${name}.exe`)]))
  return [...onPath, ...PLACES].find((path) => existsSync(path)) ?? null
}

const SWITCHES = [
  '--remote-debugging-pipe',
  '--no-first-run',
  '--no-default-browser-check',
  '--disable-background-networking',
  '--disable-component-update',
  '--disable-sync',
  '--disable-session-crashed-bubble',
  '--hide-crash-restore-bubble',
  '--autoplay-policy=no-user-gesture-required',
  // A till's touch screen neither zooms the page nor leaves it by a swipe.
  '--disable-pinch',
  '--overscroll-history-navigation=0',
  // Otherwise the system asks for a keyring's password when the till starts.
  '--password-store=basic',
  '--use-mock-keychain',
  // Chromium refuses to start as root with its sandbox on.
  ...(process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : []),
]

const ENDS_WITHIN_MS = 2000

export function startBrowser(program: string, args: string[]): Browser {
  const child = spawn(program, [...SWITCHES, ...args], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
  })
  const input = child.stdio[3] as Writable
  const output = child.stdio[4] as Readable
  const waiting = new Map<number, { done: (result: Answer) => void; failed: (error: Error) => void }>()
  const listeners: { method: string; heard: (params: Answer, sessionId?: string) => void }[] = []
  const exits: ((crashed: boolean) => void)[] = []
  let last = 0
  let ended: { crashed: boolean } | null = null

  const receive = (message: Answer) => {
    const call = waiting.get(message.id)
    if (call) {
      waiting.delete(message.id)
      if (message.error) call.failed(new Error(message.error.message))
      else call.done(message.result)
      return
    }
    for (const { method, heard } of listeners)
      if (method === message.method) heard(message.params, message.sessionId)
  }
  let rest = Buffer.alloc(0)
  output.on('data', (chunk: Buffer) => {
    rest = Buffer.concat([rest, chunk])
    for (let end = rest.indexOf(0); end >= 0; end = rest.indexOf(0)) {
      const message = rest.subarray(0, end).toString('utf8')
      rest = rest.subarray(end + 1)
      receive(JSON.parse(message))
    }
  })
  const end = (crashed: boolean) => {
    if (ended) return
    ended = { crashed }
    for (const call of waiting.values()) call.failed(new Error('browser closed'))
    for (const exited of exits) exited(crashed)
  }
  child.on('exit', (code) => end(code !== 0))
  child.on('error', () => end(true))
  input.on('error', () => {})
  output.on('error', () => {})

  const browser: Browser = {
    call: (method, params = {}, sessionId) =>
      new Promise((done, failed) => {
        if (ended) return failed(new Error('browser closed'))
        waiting.set(++last, { done, failed })
        input.write(`${JSON.stringify({ id: last, method, params, sessionId })}\0`)
      }),
    on: (method, heard) => void listeners.push({ method, heard }),
    onExit: (exited) => void (ended ? exited(ended.crashed) : exits.push(exited)),
    end: () =>
      new Promise((done) => {
        browser.onExit(() => done())
        browser.call('Browser.close').catch(() => {})
        setTimeout(() => child.kill('SIGKILL'), ENDS_WITHIN_MS).unref()
      }),
  }
  return browser
}
