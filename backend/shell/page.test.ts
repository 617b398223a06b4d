/*
 * Drives a real headless browser to check what steerPage and the stored preferences do to a
 * window. openBrowser serves a small page from a local port, opens it as an application window and
 * registers its own cleanup. The first two tests hand that browser to steerPage, then look at
 * targets, history and key events from outside. The last one needs only startInProfile and reads
 * the preferences file afterwards.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { findBrowser } from './browser'
import { steerPage } from './page'
import { startInProfile } from './profile'

/** The browser's helpers write on for a moment after it has ended. */
const remove = (folder: string) => vi.waitFor(() => rmSync(folder, { recursive: true, force: true }))

/** A browser's application window on a page of its own. */
async function openBrowser() {
  // Port 0 lets the system choose a free one, which is known only once the server listens. Each
  // path gets the same answer, so `/till` works as well.
  const pages = createServer((_ask, reply) => reply.end('<p>Till')).listen(0, '127.0.0.1')
  await new Promise((listening) => pages.once('listening', listening))
  const url = `http://127.0.0.1:${(pages.address() as AddressInfo).port}/`
  const dataDir = mkdtempSync(join(tmpdir(), 'page-'))
  const browser = await startInProfile(dataDir, 'main', findBrowser()!, ['--headless=new', `--app=${url}`])
  onTestFinished(async () => {
    await browser.end()
    pages.close()
    await remove(dataDir)
  })
  const open = async (): Promise<{ targetId: string; url: string }[]> => {
    const { targetInfos } = await browser.call('Target.getTargets', { filter: [{ type: 'page' }] })
    return targetInfos
  }
  return { browser, url, open }
}

const TILL = { title: 'Till', allows: () => true, awake: false, tools: false }

test('the browser’s own tools close, whether they open before the till’s page or later', async () => {
  const { browser, url, open } = await openBrowser()
  const addresses = async () => (await open()).map((target) => target.url)
  const openTools = async () => browser.call('Target.openDevTools', { targetId: (await open())[0]?.targetId })

  await expect.poll(addresses).toEqual([url])
  await openTools()
  // Proves that the tools did open; without this the next check would pass even if nothing had to
  // be closed.
  expect(await open()).toHaveLength(2)
  // Turning on target discovery also reports targets that already exist, so the tools opened above
  // reach the same handler as later ones.
  await steerPage(browser, { ...TILL, url })
  await expect.poll(addresses).toEqual([url])
  await openTools()
  await expect.poll(addresses).toEqual([url])
})

test('neither a mouse nor a key leads the cashier off the page', async () => {
  const { browser, url, open } = await openBrowser()
  // An address other than the one the window opened with, so that there is an earlier history
  // entry to forget.
  await steerPage(browser, { ...TILL, url: `${url}till` })
  const { sessionId } = await browser.call('Target.attachToTarget', {
    targetId: (await open())[0]!.targetId,
    flatten: true,
  })
  const run = async (expression: string) =>
    (await browser.call('Runtime.evaluate', { expression, awaitPromise: true }, sessionId)).result.value
  await expect.poll(() => run('document.body?.innerText')).toBe('Till')
  // The page that the window opened with is forgotten.
  const past = async () => (await browser.call('Page.getNavigationHistory', {}, sessionId)).entries.length
  // Polled because steerPage doesn't wait for the reset, which is tried again every 50 ms if the
  // page refuses.
  await expect.poll(past).toBe(1)

  // A new hash adds a history entry without loading a document, so the past isn't reset and the
  // back button has somewhere to go.
  await run("location.hash = 'sale'")
  const at = { x: 50, y: 50, button: 'back', clickCount: 1 }
  for (const type of ['mousePressed', 'mouseReleased'])
    await browser.call('Input.dispatchMouseEvent', { ...at, type }, sessionId)
  // Going back takes effect a little later; checked at once, the hash would still be there either
  // way.
  await run('new Promise((done) => setTimeout(done, 300))')
  expect(await run('location.hash')).toBe('#sale')
  // dispatchEvent returns false once a listener has called preventDefault, so false means that the
  // key was held back.
  const reaches = (key: string) =>
    run(`dispatchEvent(new KeyboardEvent('keydown', { key: '${key}', cancelable: true }))`)
  expect([await reaches('BrowserBack'), await reaches('BrowserHome'), await reaches('Backspace')]).toEqual([
    false,
    false,
    true,
  ])
})

test('a window that was opened before gets what the till says of it, and keeps its own', async () => {
  const dataDir = mkdtempSync(join(tmpdir(), 'page-'))
  onTestFinished(() => remove(dataDir))
  const file = join(dataDir, 'windows', 'main', 'Default', 'Preferences')
  mkdirSync(dirname(file), { recursive: true })
  // `translate.enabled` clashes with the till's own value and must lose; `profile.name` has no
  // counterpart there and must survive the merge.
  writeFileSync(file, JSON.stringify({ translate: { enabled: true }, profile: { name: 'Till' } }))
  const browser = await startInProfile(dataDir, 'main', findBrowser()!, ['--headless=new'])
  await browser.end()
  expect(JSON.parse(readFileSync(file, 'utf8'))).toMatchObject({
    // Nothing is downloaded, and no page saved.
    download_restrictions: 3,
    translate: { enabled: false },
    profile: { name: 'Till', password_manager_enabled: false },
  })
})
