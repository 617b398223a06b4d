/*
 * Plays the tablet, where the page comes from its own server and the till process may start later
 * or not at all. Each test picks a port first, then opens the page and starts the process in the
 * order it wants to try. The processes are gathered in tills and ended after the last test.
 */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { servePages } from '../backend/shell/pages'
import { startBrowser } from './screen'
import { newDataDir, startTill, type TillProcess } from './till'

const LATE_MS = 10_000
const token = 'test-token'
const tills: TillProcess[] = []
const pages = createServer((asked, reply) => void servePages('dist/www')(asked, reply))
afterAll(async () => {
  // Killing one that has already ended does no harm: its promise is already fulfilled.
  await Promise.all(tills.map((till) => till.kill()))
  pages.close()
})

const listen = (server: ReturnType<typeof createServer>) =>
  new Promise<number>((done) => {
    server.listen(0, '127.0.0.1', () => done((server.address() as AddressInfo).port))
  })
const origin = `http://127.0.0.1:${await listen(pages)}`

/** The tablet's shell chooses the port before anybody listens there. */
async function freePort() {
  const server = createServer()
  const port = await listen(server)
  server.close()
  return port
}

async function startProcess(port: number, dataDir = newDataDir()) {
  // These replace the defaults of startTill: the port is one the page already knows, and the
  // origin is that of the page server.
  const till = await startTill(dataDir, {
    ZOLT_BRIDGE_PORT: String(port),
    ZOLT_ASSET_ORIGIN: origin,
  })
  tills.push(till)
  return till
}

/** The page as the tablet's shell shows it: from its own files, with the key to the main process. */
async function openTablet(port: number, key = token) {
  const context = await (await startBrowser()).newContext({
    locale: 'en',
    viewport: { width: 1280, height: 800 },
  })
  // Runs before the page's own scripts, so they find port and key from the start.
  await context.addInitScript(
    (native) => {
      Object.assign(globalThis, { ZoltNative: { ...native, timeZone: 'Europe/Brussels' } })
    },
    { port, token: key },
  )
  const page = await context.newPage()
  // Must come before the page loads, so that its timers run on the clock that the test moves.
  await page.clock.install()
  await page.goto(origin)
  return page
}

test('a page that is there long before its process waits for it, and becomes what the device is', async () => {
  // Nobody creates the folder for it.
  const dataDir = join(newDataDir(), 'till', 'data')
  // A first run only stores the mode. The second, on another port, has the same folder and must
  // read it there.
  const before = await startProcess(await freePort(), dataDir)
  await before.call('device:mode:set', { mode: 'kds' })
  await before.kill()

  const port = await freePort()
  const page = await openTablet(port)
  const splash = page.locator('#splash')
  await splash.getByText('Démarrage').waitFor()
  // It counts from the moment on at which its script is there.
  await expect
    .poll(async () => {
      // Twenty seconds pass for the page at once. Repeated, since a step made before the script
      // set its timer counts for nothing.
      await page.clock.runFor(2 * LATE_MS)
      return splash.getByText("The till isn't running yet.").count()
    })
    .toBe(1)
  await startProcess(port, dataDir)
  // Nobody reloads the page: it has to find the process by itself.
  await page.getByText('ZoltPOS KDS').waitFor()
  await splash.waitFor({ state: 'hidden' })
})

test('a page whose key is wrong says so', async () => {
  const port = await freePort()
  // Already running, so that only the key can be at fault.
  await startProcess(port)
  const page = await openTablet(port, 'another key')
  await page.getByText('This window has the wrong key for the till.').waitFor()
})
