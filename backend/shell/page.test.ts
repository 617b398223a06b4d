import { mkdtempSync, rmSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { findBrowser } from './browser'
import { steerPage } from './page'
import { startInProfile } from './profile'

test('the browser’s own tools close, whether they open before the till’s page or later', async () => {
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
  const addresses = async () => (await open()).map((target) => target.url)
  const openTools = async () => browser.call('Target.openDevTools', { targetId: (await open())[0]?.targetId })

  await expect.poll(addresses).toEqual([url])
  await openTools()
  expect(await open()).toHaveLength(2)
  await steerPage(browser, { url, title: 'Till', allows: () => true, awake: false, tools: false })
  await expect.poll(addresses).toEqual([url])
  await openTools()
  await expect.poll(addresses).toEqual([url])
})
