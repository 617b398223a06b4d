/*
 * Runs `computeBill` and `leftOf` one after the other, as the second reads the totals of the
 * first. The cases separate two answers: whether money is still due, and whether goods remain that
 * no receipt has sold.
 */
import { expect, test } from 'vitest'
import { computeBill, type OrderAmounts } from './bill'
import { leftOf } from './bill-left'
import { NOTHING_SETTLED, type Settled } from './settled'

const line = (id: string, unit_price: number, product_id: string | null = id) => {
  return { id, product_id, product_name: id, qty: 1, unit_price }
}
const [soup, steak] = [line('soup', 5), line('steak', 20.02)]
const note = line('CREDIT VOUCHER', -5, null)

const sold = (...ids: string[]): Settled => ({ qty: Object.fromEntries(ids.map((id) => [id, 1])) })

// In the note case 20.02 minus 20 leaves 0.02, too little for a coin of 0.05, so nothing is due;
// the open soup beside a negative line still keeps the bill uncovered.
test.each<[string, ReturnType<typeof line>[], Settled, OrderAmounts, { due: number; isCovered: boolean }]>([
  ['nobody has paid', [soup, steak], NOTHING_SETTLED, {}, { due: 25.02, isCovered: false }],
  ['one has paid', [soup, steak], sold('soup'), { paid_amount: 5 }, { due: 20.02, isCovered: false }],
  ['coins paid all', [steak], sold('steak'), { paid_amount: 20 }, { due: 0, isCovered: true }],
  [
    'a note covers what is on no receipt',
    [soup, steak, note],
    sold('steak'),
    { paid_amount: 20 },
    { due: 0, isCovered: false },
  ],
  [
    'points do',
    [soup, steak],
    sold('steak'),
    { paid_amount: 20.02, prepaid_total: 5 },
    { due: 0, isCovered: false },
  ],
  [
    'a dish that was taken off has paid for another one',
    [soup],
    sold('steak'),
    { paid_amount: 20.02 },
    { due: 0, isCovered: true },
  ],
])('what is left of a bill when %s', (_, lines, settled, order, left) => {
  // `computeBill` returns the capped `promo`, but `leftOf` wants the promotion uncapped, so it is
  // added here.
  const bill = { ...computeBill(lines, order), promotion: 0 }
  expect(leftOf(lines, settled, bill, 0.05)).toMatchObject(left)
})

// 6.49 × 3.19 less 5% is 19.667945, and less 9 is 10.667945: both figures must round that to
// 10.67.
test('a discounted steak costs what its bill says', () => {
  const steak = { ...line('steak', 3.19), qty: 6.49, discount_type: 'percent', discount_value: 5 }
  const bill = { ...computeBill([steak], { discount_type: 'fixed', discount_value: 9 }), promotion: 0 }
  expect([bill.total, leftOf([steak], NOTHING_SETTLED, bill, 0).due]).toEqual([10.67, 10.67])
})
