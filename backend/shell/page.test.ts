import { mkdtempSync, rmSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { findBrowser } from './browser'
import { steerPage } from './page'
import { startInProfile } from './profile'

/** A browser's application window on a page of its own. */
async function openBrowser() {
  const pages = createServer((_ask, reply) => reply.end('<p>Till')).listen(0, '127.0.0.1')
  await new Promise((listening) => pages.once('listening', listening))
  const url = `http://127.0.0.1:${(pages.address() as AddressInfo).port}/`
  const dataDir = mkdtempSync(join(tmpdir(), 'page-'))
  const browser = await startInProfile(dataDir, 'main', findBrowser()!, ['--headless=new', `--app=${url}`])
  onTestFinished(async () => {
    await browser.end()
    pages.close()
    rmSync(dataDir, { recursive: true, force: true, maxRetries: 9 })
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
  expect(await open()).toHaveLength(2)
  await steerPage(browser, { ...TILL, url })
  await expect.poll(addresses).toEqual([url])
  await openTools()
  await expect.poll(addresses).toEqual([url])
})

test('a mouse’s back button leaves the cashier on the page', async () => {
  const { browser, url, open } = await openBrowser()
  await steerPage(browser, { ...TILL, url })
  const { sessionId } = await browser.call('Target.attachToTarget', {
    targetId: (await open())[0]!.targetId,
    flatten: true,
  })
  const run = async (expression: string) =>
    (await browser.call('Runtime.evaluate', { expression, awaitPromise: true }, sessionId)).result.value
  await expect.poll(() => run('document.body?.innerText')).toBe('Till')
  await run("location.hash = 'sale'")
  const at = { x: 50, y: 50, button: 'back', clickCount: 1 }
  for (const type of ['mousePressed', 'mouseReleased'])
    await browser.call('Input.dispatchMouseEvent', { ...at, type }, sessionId)
  await run('new Promise((done) => setTimeout(done, 300))')
  expect(await run('location.hash')).toBe('#sale')
})
