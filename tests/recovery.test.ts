/*
 * Takes a till through the loss of its secret by calls alone, without a page. The order is fixed:
 * the request is started, polled as pending, approved at the office under its code, and polled
 * again as recovered. A last start on the same directory then shows that the database opens and
 * still has its data.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { startEscrowOffice } from './escrow-office'
import { newDataDir, startTill } from './till'

test('a till whose secure storage was lost comes back with its data once the back office approves', async () => {
  const dataDir = newDataDir()
  const before = await startTill(dataDir)
  await before.call('db:settings:set', 'restaurant_name', 'Da Ada')
  await before.kill()

  const office = await startEscrowOffice()
  office.keepKeyOf(dataDir)

  const authorityFile = join(dataDir, 'authority.pem')
  writeFileSync(authorityFile, office.authority)
  // The first start ran without this secret, so the key it sealed can't be opened now. The last
  // start gets the same values, which proves that the recovered key holds under the new secret.
  const newMachine = {
    ZOLT_SECRET_KEY: Buffer.alloc(32, 8).toString('base64'),
    ZOLTPOS_API_URL: office.url,
    NODE_EXTRA_CA_CERTS: authorityFile,
  }
  const lost = await startTill(dataDir, newMachine)
  expect(await lost.call('db-recovery:status')).toMatchObject({
    needed: true,
    reason: 'key_unreadable',
    detail: 'unseal_failed',
  })
  const request = await lost.call('db-recovery:start')
  expect(request).toMatchObject({ ok: true })
  expect(await lost.call('db-recovery:poll')).toEqual({ ok: true, status: 'pending' })
  office.approve(request.code ?? '')
  expect(await lost.call('db-recovery:poll')).toEqual({ ok: true, status: 'recovered' })
  await lost.kill()

  const after = await startTill(dataDir, newMachine)
  onTestFinished(() => after.kill())
  expect(await after.call('db-recovery:status')).toEqual({ needed: false })
  expect(await after.call('db:settings:get', 'restaurant_name')).toBe('Da Ada')
})
