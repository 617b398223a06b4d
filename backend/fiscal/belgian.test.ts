/*
 * Pays orders in a Belgian test shop whose fiscal module can be told to misbehave, and compares
 * what the till stored with what the module logged. A test makes an order, sets a fault where it
 * needs one, pays or syncs, and then reads signed(), whose entries give number, operation and
 * amount, as in '1 SALE 20'. A fault has to be set before the call it should hit, and an order is
 * made once and afterwards paid again by its id.
 */
import { renderReceiptTicket } from '@zoltpos/receipt/receipt-ticket'
import { onPaper } from '@zoltpos/receipt/testing'
import { expect, test } from 'vitest'
import type { FdmFault } from '../../tools/fdm/module'
import { written } from '../receipts/testing'
import { CASHIER, openBelgianShop } from './testing'

const by = { staff_id: CASHIER.id }

test('a sale is signed before its receipt is written, and the ticket shows the signature', async () => {
  const { till, order, pay, row, signed } = await openBelgianShop()
  const receipt = written(await pay(order('o1', [{ qty: 2 }]), 20, by))
  expect(receipt).toMatchObject({ fiscal_status: 'success' })
  expect(signed()).toEqual(['1 SALE 20'])
  expect(row('SELECT receipt_id, amount, simulated FROM fdm_events')).toEqual({
    receipt_id: receipt.id,
    amount: 20,
    simulated: 0,
  })
  const paper = onPaper(renderReceiptTicket(till, receipt.id)!.lines)
  expect(paper[0]).toBe('TICKET DE CAISSE T.V.A.')
  expect(paper).toContain('2  Pizza | 20,00  B')
  // 20.00 with 12% VAT included is 20 / 1.12 = 17.86 net, which leaves 2.14 of tax.
  expect(paper).toContain('12,00% B    17,86    2,14   20,00')
  expect(paper).toContain('Utilisateur: Ada (012)')
  expect(paper).toContain('Ticket n°: 000001')
})

test.each<[string, FdmFault, object]>([
  [
    'refuses',
    { refuse: { code: 'FDM_LOCKED', message: 'Locked' } },
    { code: 'FDM_LOCKED', message: 'Locked' },
  ],
  [
    'refuses with status 500',
    { refuse: { code: 'RTC_SYNC_FAILED', status: 500 } },
    { code: 'RTC_SYNC_FAILED', retryable: true },
  ],
])('when the module %s, nothing is sold and its number goes to the next sale', async (_, fault, refusal) => {
  const { fdm, order, pay, row, signed } = await openBelgianShop()
  // A refusal is a definite answer, so number 1 stays free. With times: 1 the second payment gets
  // through and must be signed as number 1; a gap would show as 2.
  fdm.fault({ ...fault, times: 1 })
  expect(await pay(order('o1'), 10, by)).toMatchObject({
    ok: false,
    fiscal_error: true,
    reason: 'fdm_refused',
    ...refusal,
  })
  expect(row('SELECT COUNT(*) AS n FROM receipts')).toEqual({ n: 0 })
  written(await pay('o1', 10, by))
  expect(signed()).toEqual(['1 SALE 10'])
})

/**
 * Ways in which a payment ends without a usable answer. The third entry marks the rows where no
 * answer comes at all, so that the payment has to be awaited through waitInVain.
 */
const LOST: [string, FdmFault, silent?: true][] = [
  ['hangs up', { reply: 'hang up' }],
  ['answers half', { reply: 'half' }],
  ['does not answer', { reply: 'none' }, true],
  ['hears nothing', { deaf: true }, true],
  ['does not know the till', { httpStatus: 401 }],
]

test.each(LOST)('when the module %s, the same sale asked again is signed once', async (_, fault, silent) => {
  const { fdm, order, pay, signed, numbers, waitInVain } = await openBelgianShop()
  fdm.fault({ ...fault, times: 1 })
  const first = pay(order('o1'), 10, by)
  expect(await (silent ? waitInVain(first) : first)).toMatchObject({ ok: false, fiscal_error: true })
  // The retry must keep number 1: under a fresh number the module would hold two sales of 10 for
  // one bill.
  written(await pay('o1', 10, by))
  expect(signed()).toEqual(['1 SALE 10'])
  expect(numbers()).toEqual([1])
})

test.each(LOST)(
  'when the module %s and another sale follows, the abandoned one is taken back',
  async (_, fault, silent) => {
    const { fdm, order, pay, signed, numbers, row, waitInVain } = await openBelgianShop()
    fdm.fault({ ...fault, times: 1 })
    const first = pay(order('o1'), 10, by)
    expect(await (silent ? waitInVain(first) : first)).toMatchObject({ ok: false })
    written(await pay(order('o2', [{ qty: 3 }]), 30, by))
    // The abandoned sale is settled as number 1 and reversed as number 2 before the new one is
    // signed, so the module ends at 10 - 10 + 30 = 30, the total of the one receipt.
    expect(signed()).toEqual(['1 SALE 10', '2 SALE -10', '3 SALE 30'])
    expect(numbers()).toEqual([1, 2, 3])
    expect(row('SELECT COUNT(*) AS n FROM receipts')).toEqual({ n: 1 })
  },
)

test('a reversal whose answer is lost is neither taken back nor forgotten', async () => {
  const { fdm, order, pay, signed } = await openBelgianShop()
  fdm.fault({ reply: 'hang up', times: 1 })
  await pay(order('o1'), 10, by)
  // The replay is answered, the reversal after it isn't.
  const restore = fdm.fault({ operation: 'SignSale', reply: 'hang up' })
  await pay(order('o2', [{ qty: 3 }]), 30, by)
  // Asked again while the fault still holds: the unanswered reversal has to keep number 2 and must
  // not be signed a second time under a new number.
  await pay('o2', 30, by)
  restore()
  written(await pay('o2', 30, by))
  // Sale 1 was reversed, so paying o1 now is a new sale and takes number 4.
  written(await pay('o1', 10, by))
  expect(signed()).toEqual(['1 SALE 10', '2 SALE -10', '3 SALE 30', '4 SALE 10'])
})

test('a table’s order is signed as it changes, and its sale does not sign it again', async () => {
  const { till, order, pay, run, row, signed, fdm } = await openBelgianShop()
  const { syncOrder } = till.fiscal.belgian
  order('o1', [{ qty: 3 }], { table_id: 't4' })
  // Two syncs at once must give one event of 30, not one each.
  await Promise.all([syncOrder('o1', CASHIER.id), syncOrder('o1', CASHIER.id)])
  run("UPDATE order_items SET qty = 2, discount_type = 'percent', discount_value = 10 WHERE order_id = 'o1'")
  await syncOrder('o1', CASHIER.id)
  // Two pizzas at 10% off are worth 18 and 30 was signed, so the change is -12. Its lines add up
  // to that: -2 at 10 and +2 at 9 for the new price, and -1 at 10 for the pizza taken off.
  expect(signed()).toEqual(['1 ORDER 30', '2 ORDER -12'])
  const lines = fdm.log[1]?.input.transaction?.transactionLines
  expect(
    lines?.map(({ mainProduct: { quantity, negQuantityReason } }) => [quantity, negQuantityReason]),
  ).toEqual([
    [-2, 'PRICE_CHANGE'],
    [2, undefined],
    [-1, 'CORRECTION'],
  ])
  written(await pay('o1', 18, by))
  expect(signed().slice(2)).toEqual(['3 SALE 18'])
  expect(row('SELECT COUNT(*) AS n FROM fdm_order_lines')).toEqual({ n: 0 })
})

test('an order whose answer was lost is not signed again with the next dish', async () => {
  const { till, fdm, order, run, signed } = await openBelgianShop()
  const { syncOrder } = till.fiscal.belgian
  order('o1', [{}], { table_id: 't4' })
  fdm.fault({ reply: 'hang up', times: 1 })
  await expect(syncOrder('o1', CASHIER.id)).rejects.toThrow('Network error')
  run(
    "INSERT INTO order_items (id, order_id, product_id, product_name, qty, unit_price, vat_rate) VALUES ('b', 'o1', 'beer', 'Beer', 1, 4, 21)",
  )
  // Settles the lost event as number 1 and signs just the beer, 14 - 10 = 4, as number 2. The sync
  // after it finds no change and must sign nothing.
  await syncOrder('o1', CASHIER.id)
  await syncOrder('o1', CASHIER.id)
  expect(signed()).toEqual(['1 ORDER 10', '2 ORDER 4'])
})
