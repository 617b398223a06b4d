/*
 * Follows the recovery page from a damaged key to the shop's old data. A till is filled and
 * stopped, its key file is spoiled, and the page of the restarted till asks an escrow office for
 * recovery until the request is approved. The till then exits and is started once more on the same
 * directory, while the page stays open throughout.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { startEscrowOffice } from './escrow-office'
import { openTillScreen } from './screen'
import { newDataDir, startTill } from './till'

test('the screen of a till with a damaged key leads back to the shop', async () => {
  const dataDir = newDataDir()
  const before = await startTill(dataDir)
  await before.call('db:settings:set', 'restaurant_name', 'Da Ada')
  await before.kill()
  const office = await startEscrowOffice()
  const authorityFile = join(dataDir, 'authority.pem')
  writeFileSync(authorityFile, office.authority)
  const env = { ZOLTPOS_API_URL: office.url, NODE_EXTRA_CA_CERTS: authorityFile }

  const keyFile = join(dataDir, 'zoltpos-data.key')
  const key = JSON.parse(readFileSync(keyFile, 'utf8'))
  // Has to come before the file is overwritten, while the directory still holds the intact key.
  office.keepKeyOf(dataDir)
  // Only the sealed part changes; key_id stays, and the page shows its first 12 characters.
  writeFileSync(keyFile, JSON.stringify({ ...key, sealed: 'AAAA' }))

  const till = await startTill(dataDir, env)
  onTestFinished(() => till.kill())
  const { page, close } = await openTillScreen(till)
  onTestFinished(close)
  await page.getByText("The till's database cannot be opened").waitFor()
  await page.getByRole('button', { name: 'Request recovery' }).click()
  const code = (await page.getByText(/^\d{6}$/).textContent()) ?? ''

  // The page comes back to the request that is open, in whatever language somebody reads.
  await page.clock.install()
  // Loading after the clock is installed puts the page's timers on it from the start, so runFor
  // can drive them without real waiting.
  await page.reload()
  await page.getByRole('button', { name: 'NL' }).click()
  await page.getByText('Wachten').waitFor()
  expect(await page.getByText(/^\d{6}$/).textContent()).toBe(code)
  expect(await page.getByText(key.key_id.slice(0, 12)).textContent()).not.toContain(key.key_id)

  office.approve(code)
  // Listened for before the clock moves, or the exit could pass unnoticed.
  const ended = new Promise((done) => till.process.once('exit', done))
  await page.clock.runFor(4000)
  await page.getByText('hersteld').waitFor()
  await page.clock.runFor(1500)
  // The tablet's shell starts it anew.
  expect(await ended).toBe(0)
  // The open page still calls the old address, so the new process has to take over the same port.
  const after = await startTill(dataDir, { ...env, ZOLT_BRIDGE_PORT: new URL(till.base).port })
  onTestFinished(() => after.kill())
  await page.clock.runFor(1500)
  await page.clock.resume()
  await page.getByText('Da Ada').waitFor()
})
