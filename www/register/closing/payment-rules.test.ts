/*
 * Tests the rules for paying and for receipts: which card charges are remembered, where a receipt
 * goes, and what a receipt covers after an earlier one. The modules for cards and delivery are
 * imported inside the tests, after the module reset, so that they start from what localStorage
 * holds at that moment. saleRequest is imported once, since it gets what it needs as arguments.
 */
import '../../shell/testing'
import { beforeEach, expect, test, vi } from 'vitest'
import { billOfLines } from '../cart/bill'
import { saleRequest } from './sale-request'

const HOUR = 3600_000

beforeEach(() => {
  vi.resetModules()
  localStorage.clear()
})

test('a card that was charged is not charged again, also after a restart', async () => {
  const { rememberCardAuth } = await import('../../payment/card-auths')
  rememberCardAuth('order', 2500, 0, { label: 'VISA' })
  rememberCardAuth('order 2', 0, 0)

  // Drops the loaded module but leaves localStorage alone, which is what a restart does. The
  // second import can know the card from storage only.
  vi.resetModules()
  const { matchCardAuth, getCardAuth, forgetCardAuth } = await import('../../payment/card-auths')
  // The charge was stored at time 0, so these times are its age: at 11 hours it is still used
  // again, at 13 no longer. Another amount is a mismatch even after one hour.
  expect(matchCardAuth('order', 2500, 11 * HOUR)).toEqual({ kind: 'reuse', cents: 2500 })
  expect(matchCardAuth('order', 2500, 13 * HOUR)).toEqual({ kind: 'mismatch', authorizedCents: 2500 })
  expect(matchCardAuth('order', 3000, HOUR)).toEqual({ kind: 'mismatch', authorizedCents: 2500 })
  expect([getCardAuth('order')?.label, getCardAuth('order 2')]).toEqual(['VISA', null])
  forgetCardAuth('order')
  expect(matchCardAuth('order', 2500, HOUR)).toEqual({ kind: 'none' })
})

test('damaged storage is no card', async () => {
  const { loadCardAuths, CARD_AUTH_KEY } = await import('../../payment/card-auths')
  // Here "a" has no amount above zero, "b" has no time and "c" is no object. One bad entry must
  // not cost the good one beside it.
  localStorage.setItem(
    CARD_AUTH_KEY,
    '{"a":{"cents":0,"at":1},"b":{"cents":5},"c":null,"d":{"cents":5,"at":1}}',
  )
  expect([...loadCardAuths().keys()]).toEqual(['d'])
})

test('receipts go the way the customer wants, and the cashier is asked when that cannot be', async () => {
  const { formatReceiptPref, parseReceiptPref, receiptActionsFor } = await import(
    '../../state/receipt-delivery'
  )
  expect(parseReceiptPref(' Email,paper,EMAIL,fax')).toEqual(['email', 'paper'])
  expect(formatReceiptPref(['email', 'paper'])).toBe('paper,email')
  expect(receiptActionsFor({ channels: ['email'], hasEmail: false }).ask).toBe(true)
  expect(receiptActionsFor({ channels: [], hasEmail: true }).ask).toBe(true)
  expect(receiptActionsFor({ channels: ['digital'], hasEmail: false })).toEqual({
    print: false,
    email: false,
    showQr: true,
    ask: false,
  })
})

test.each([
  [null, false, true],
  [null, true, false],
  ['1', true, true],
  ['0', false, false],
])('courtesy receipt "%s", Italian module %s: %s', async (value, italy, on) => {
  const { courtesyReceiptEnabled } = await import('../../state/receipt-delivery')
  expect(courtesyReceiptEnabled(value, italy)).toBe(on)
})

test('what a receipt of nothing has settled is on no later one', () => {
  const line = (id: string, unit_price: number, vat_rate: number) => {
    return { id, product_name: id, qty: 1, unit_price, vat_rate }
  }
  // Beer and bottles cancel out at 4 - 4 = 0 and were settled before, so 11.20 is due for the
  // pizza alone: 10 plus 12% VAT of 1.20.
  const lines = [line('beer', 4, 21), line('bottles', -4, 0), line('pizza', 11.2, 12)]
  const settled = { qty: { beer: 1, bottles: 1 } }
  const priced = saleRequest({
    orderId: 'order',
    close: { method: 'card', cash: 0, card: 11.2, cardMedia: 'card', cardAutomatic: false, extra: [] },
    lines,
    bill: billOfLines(lines, { settled }, 0, 0),
    settled,
    since: null,
    shown: 11.2,
    prepaid: [],
    cashRounding: 0,
  })
  expect(priced).toMatchObject({
    sale: { split_lines: [{ order_item_id: 'pizza' }], vat_breakdown: { 12: { base: 10, vat: 1.2 } } },
  })
})
