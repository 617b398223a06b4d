/*
 * Runs payOnTerminal against a simulated terminal on a local port, which records the requests it
 * gets and sends the answer a test gives it. The tests check the exact text sent, that doubtful
 * answers never count as payment, and that bad amounts or a missing terminal give a result instead
 * of an exception.
 */
import { systemClock } from '@zoltpos/runtime/clock'
import { expect, onTestFinished, test } from 'vitest'
import { startCaisseAp } from '../../tools/devices/caisse-ap'
import { payOnTerminal, type TerminalConfig } from './caisse-ap'

async function connected() {
  const device = await startCaisseAp()
  onTestFinished(() => device.close())
  const config: TerminalConfig = {
    protocol: 'caisse_ap_ip',
    host: '127.0.0.1',
    port: device.port,
    caisse: '',
    currency: '',
    ipcId: '',
  }
  // Amounts are typed unknown so that tests can pass bad ones; changes overrides single settings.
  const pay = (cents: unknown, kind = 'debit', changes = {}) =>
    payOnTerminal({ ...config, ...changes }, cents, kind, systemClock)
  return { device, pay }
}

/**
 * Every field is a tag, a three-digit length and the value: CZ0040300 is CZ with the 4 characters
 * 0300.
 */
const COMMON = 'CZ0040300CJ012000000000000CA00201CE003978BA0011'

test('the terminal is asked for the exact amount, once', async () => {
  const { device, pay } = await connected()
  expect(await pay(1250)).toEqual({ ok: true, result: '0', message: 'Paiement accepté', raw: 'AE0010' })
  await pay(1250, 'refund')
  // Debit and refund differ only in CD, 0 or 1; the amount stays positive. Comparing the whole
  // list also shows that nothing was sent twice.
  expect(device.requests).toEqual([`${COMMON}CD0010CB0041250`, `${COMMON}CD0011CB0041250`])
})

// In the second case CR alone would say yes, but AE goes first with 51. AE00 is shorter than a
// field head, and AE0020 promises 2 characters but brings 1.
test.each([
  ['refused', ['AE0011'], { result: '1', message: 'Paiement refusé/annulé (code 1)' }],
  ['judged by the tag that decides', ['CR0010', 'AE00251'], { result: '51' }],
  ['cut off within the verdict', ['CZ0040300', 'AE00'], { raw: 'CZ0040300AE00' }],
  ['cut off within its text', ['AE0020'], { raw: 'AE0020' }],
  ['silent', null, { message: 'Aucune réponse du TPE' }],
])('an answer that is %s is no payment', async (_name, answer, result) => {
  const { device, pay } = await connected()
  device.answer = answer
  expect(await pay(1250)).toMatchObject({ ok: false, ...result })
})

// 1e12 is one cent above the largest amount accepted.
test.each([0, -5, Number.NaN, 1e12])('an amount of %s never reaches the terminal', async (cents) => {
  const { device, pay } = await connected()
  expect(await pay(cents)).toMatchObject({ ok: false })
  expect(device.requests).toEqual([])
})

test('a terminal that isn’t there or isn’t set up says so', async () => {
  const { device, pay } = await connected()
  expect(await pay(1, 'debit', { protocol: 'other' })).toEqual({ ok: false, code: 'NOT_CONFIGURED' })
  await device.close()
  expect((await pay(1)).message).toMatch(/^Erreur communication TPE : .*ECONNREFUSED/)
})
