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
  onExit(exited: () => void): void
  pid: number | undefined
  kill(): void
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

export function startBrowser(program: string, args: string[]): Browser {
  const child = spawn(
    program,
    [
      '--remote-debugging-pipe',
      '--no-first-run',
      '--no-default-browser-check',
      '--disable-background-networking',
      '--disable-component-update',
      '--disable-sync',
      '--disable-session-crashed-bubble',
      '--hide-crash-restore-bubble',
      '--autoplay-policy=no-user-gesture-required',
      // Chromium refuses to start as root with its sandbox on.
      ...(process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : []),
      ...args,
    ],
    { stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'] },
  )
  const input = child.stdio[3] as Writable
  const output = child.stdio[4] as Readable
  const waiting = new Map<number, { done: (result: Answer) => void; failed: (error: Error) => void }>()
  const listeners: { method: string; heard: (params: Answer, sessionId?: string) => void }[] = []
  const exits: (() => void)[] = []
  let last = 0
  let ended = false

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
  const end = () => {
    if (ended) return
    ended = true
    for (const call of waiting.values()) call.failed(new Error('browser closed'))
    for (const exited of exits) exited()
  }
  child.on('exit', end)
  child.on('error', end)
  input.on('error', () => {})
  output.on('error', () => {})

  return {
    call: (method, params = {}, sessionId) =>
      new Promise((done, failed) => {
        if (ended) return failed(new Error('browser closed'))
        waiting.set(++last, { done, failed })
        input.write(`${JSON.stringify({ id: last, method, params, sessionId })}\0`)
      }),
    on: (method, heard) => void listeners.push({ method, heard }),
    onExit: (exited) => void (ended ? exited() : exits.push(exited)),
    pid: child.pid,
    kill: () => void child.kill(),
  }
}
