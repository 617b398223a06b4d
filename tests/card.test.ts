/*
 * Plays a card payment through a real till process and a simulated terminal, and kills the till in
 * the middle. Both tests share the terminal, its authority and the variable that holds the running
 * till. The second test goes on with the till that the first one started again, so it cannot run
 * alone or first.
 */
import { mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test, vi } from 'vitest'
import { throwAwayAuthority } from '../tools/certificates'
import { startViva } from '../tools/devices/viva'
import { newDataDir, startTill, type TillProcess } from './till'

const authority = throwAwayAuthority('card terminal')
const terminal = await startViva({ authority })
let till: TillProcess | undefined
afterAll(async () => {
  await till?.kill()
  await terminal.close()
})

test('a till that is killed while a card is charged charges it once, also when the next guest pays first', async () => {
  const trusted = join(mkdtempSync(join(tmpdir(), 'zoltpos-')), 'authority.pem')
  // Node reads NODE_EXTRA_CA_CERTS once, when the process starts, so the file has to be there
  // before the till.
  writeFileSync(trusted, authority.certificate)
  const dataDir = newDataDir()
  till = await startTill(dataDir, { NODE_EXTRA_CA_CERTS: trusted })
  for (const [key, value] of [
    ['viva.enabled', '1'],
    ['viva.host', '127.0.0.1'],
    ['viva.port', String(terminal.port)],
  ]) {
    await till.call('db:settings:set', key!, value!)
  }
  // This call loses its till before it gets an answer, and without the catch its rejection would
  // be an unhandled one.
  void till.call('viva:pay', 2500, 'order-1').catch(() => {})
  await vi.waitFor(() => expect(terminal.waiting()?.amount).toBe(2500), 5000)
  await till.kill()
  terminal.pay('visa')

  till = await startTill(dataDir, { NODE_EXTRA_CA_CERTS: trusted })
  // The two cards tell the charges apart: Visa belongs to order-1, Bancontact to order-2.
  terminal.customer = 'bancontact'
  expect(await till.call('viva:pay', 2500, 'order-2')).toMatchObject({ ok: true, cardLabel: 'Bancontact' })
  expect(await till.call('payterm:open', 'order-1')).toMatchObject({ cents: 2500 })
  expect(await till.call('viva:pay', 2500, 'order-1')).toMatchObject({ ok: true, cardLabel: 'Visa Debit' })
  // Three calls to pay, two sessions: the second call for order-1 got the outcome of the payment
  // from before the kill.
  expect(terminal.sessions).toHaveLength(2)
})

test('a terminal whose certificate nobody vouches for gets no payment', async () => {
  const stranger = await startViva({ authority: throwAwayAuthority('somebody else') })
  await till!.call('db:settings:set', 'viva.port', String(stranger.port))
  expect(await till!.call('viva:pay', 100, 'order-3')).toEqual({ ok: false, code: 'UNREACHABLE' })
  expect(stranger.sessions).toEqual([])
  await stranger.close()
})
