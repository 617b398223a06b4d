/*
 * Starts the built desktop program as a child process and steers its hidden window through the
 * browser's debugging port. Two channels lead to the till: the messages of the child process, the
 * first of which brings address and key, and the page itself. Starting again on the same data
 * folder shows what outlasts an end, a crash or a second start.
 */
import { type ChildProcess, fork } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { type Browser, chromium, type Page } from 'playwright-core'
import { expect, onTestFinished, test } from 'vitest'
import { version } from '../package.json'
import { createBridge } from '../www/shell/bridge'
import { newDataDir } from './till'

interface Bridge {
  base: string
  token: string
}

/** The desktop's till with its real window, which nobody sees. */
async function startDesktop(dataDir = newDataDir(), ...args: string[]) {
  // A forked child has the message channel that is listened to below. The empty execArgv keeps the
  // Node options of the test runner away from it.
  const till = fork('dist/main.js', args, {
    silent: true,
    execArgv: [],
    env: {
      ...process.env,
      ZOLT_DATA_DIR: dataDir,
      ZOLT_DEV: '1',
      ZOLTPOS_E2E_HIDDEN: '1',
      ZOLTPOS_DEBUG_PORT: '0',
      ZOLTPOS_API_URL: 'http://127.0.0.1:9',
      ZOLTPOS_API_BACKUP_URL: 'http://127.0.0.1:9',
    },
  })
  onTestFinished(() => void till.kill('SIGKILL'))
  const messages: object[] = []
  till.on('message', (message: object) => messages.push(message))
  return { dataDir, till, messages, window: () => windowOf(till, dataDir) }
}

/** The window's browser chooses it and writes it down. Until then nothing answers. */
function debugPort(dataDir: string) {
  const file = join(dataDir, 'windows', 'main', 'DevToolsActivePort')
  return existsSync(file) ? readFileSync(file, 'utf8').split('\n')[0] : 9
}

/** The window on its login page, as soon as it is there. */
async function windowOf(till: ChildProcess, dataDir: string): Promise<{ browser: Browser; page: Page }> {
  // Each round reads the port and connects anew, because a browser that comes back after a crash
  // may have another one. The loop itself has no limit: it ends with the window, with an exit code
  // of the till, or with the test's time.
  for (;;) {
    if (till.exitCode !== null) throw new Error('the till ended')
    const browser = await chromium.connectOverCDP(`http://127.0.0.1:${debugPort(dataDir)}`).catch(() => null)
    const page = browser?.contexts()[0]?.pages()[0]
    const open = await page?.waitForSelector('button:has-text("7")', { timeout: 2000 }).catch(() => null)
    if (browser && page && open) return { browser, page }
    await new Promise((done) => setTimeout(done, 100))
  }
}

/**
 * Hears only an exit that is still to come, so call it before the step that ends the till.
 */
const ended = (till: ChildProcess) => once(till, 'exit').then(([code]) => code)

test('the window belongs to one till: it remembers, comes back after a crash, and ends the till when it is closed', async () => {
  const { dataDir, till, messages, window } = await startDesktop()
  const { page } = await window()
  const [own] = messages as [Bridge]
  const { token } = own
  expect(page.url()).not.toContain(token)
  expect(await createBridge(own).invoke('app:version', [])).toBe(version)
  await page.evaluate(() => localStorage.setItem('kept', 'yes'))
  const end = ended(till)
  await page.reload()
  await page.waitForSelector('button:has-text("7")')
  await page.close()
  expect(await end).toBe(0)
  // Neither history nor session files of the browser hold the key.
  const files = readdirSync(join(dataDir, 'windows'), { recursive: true, withFileTypes: true })
  // Compared as bytes, since many of a browser's files are not text.
  const holding = files.filter(
    (file) => file.isFile() && readFileSync(join(file.parentPath, file.name)).includes(token),
  )
  expect(holding.map(({ name }) => name)).toEqual([])

  const next = await startDesktop(dataDir)
  const shown = await next.window()
  expect(await shown.page.evaluate(() => localStorage.getItem('kept'))).toBe('yes')
  const session = await shown.browser.newBrowserCDPSession()
  // The crash can take the connection along before the command is answered, so a failure here is
  // expected.
  await session.send('Browser.crash').catch(() => {})
  await next.window()

  const second = await startDesktop(dataDir)
  // A second till on the same folder ends by itself with code 0, while the first one runs on.
  expect(await ended(second.till)).toBe(0)
  expect(next.till.exitCode).toBeNull()

  // Who watches over the till starts it anew.
  const gone = ended(next.till)
  // The till may be gone before it answers. What counts is its exit code and its last message.
  await createBridge(next.messages[0] as Bridge)
    .invoke('app:relaunch', [])
    .catch(() => {})
  expect([await gone, next.messages.at(-1)]).toEqual([0, { relaunch: true }])
})

test('the window stays with the till when a page leads elsewhere', async () => {
  const { window } = await startDesktop()
  const { page } = await window()
  // Waits from before the page leaves, or the failed request could be missed.
  const refused = page.waitForEvent('requestfailed')
  await page.evaluate(() => {
    location.port = '9'
  })
  expect((await refused).url()).toContain(':9/')
  // The page is still there: the login alone has more than nine buttons.
  expect(await page.evaluate(() => document.querySelectorAll('button').length)).toBeGreaterThan(9)
})
