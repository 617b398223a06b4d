/*
 * Pins the exact text and numbers from which receipts are hashed. One sale serves as the base: the
 * first test compares its whole text, the second spreads it with awkward names and flags. The
 * tables after them check the helpers that fill such a document. If an expected value has to be
 * edited, receipts that are already chained would hash differently.
 */
import { expect, test } from 'vitest'
import {
  canonicalDoc,
  docLineOf,
  fiscalRef,
  type IntegrityDocument,
  toCents,
  toMilli,
  ZERO_HASH,
} from './document'

/**
 * Both payments have a positive amount; is_change alone marks the 300 cents as change.
 */
const sale: IntegrityDocument = {
  v: 1,
  chain_id: '6f1c2a7e-3b4d-4e5f-8a9b-0c1d2e3f4a5b',
  seq: 1,
  prev: ZERO_HASH,
  receipt_id: '9a8b7c6d-5e4f-4a3b-8c2d-1e0f9a8b7c6d',
  receipt_year: 2026,
  receipt_number: 15,
  sold_at: '2026-03-14 12:30:05',
  kind: 'sale',
  total_cents: 700,
  lines: [docLineOf({ product_id: 'p1', qty: 2, unit_price: 3.5, vat_rate: 10 })],
  payments: [
    { media: 'cash', amount_cents: 700, is_change: false },
    { media: 'cash', amount_cents: 300, is_change: true },
  ],
  fiscal: '',
  flags: [],
}

test('the canonical text of a sale never changes', () => {
  // The item line holds whole numbers: 2 pieces are 2000, 3.50 is 350 and 10 % is 1000.
  expect(canonicalDoc(sale).split('\n')).toEqual([
    'ZOLT-INTEGRITY-1',
    'chain:6f1c2a7e-3b4d-4e5f-8a9b-0c1d2e3f4a5b',
    'seq:1',
    'prev:0000000000000000000000000000000000000000000000000000000000000000',
    'receipt:9a8b7c6d-5e4f-4a3b-8c2d-1e0f9a8b7c6d',
    'number:2026/15',
    'sold_at:2026-03-14 12:30:05',
    'kind:sale',
    'total:700',
    'lines:1',
    'L|p1|-|-|2000|350|1000|-|0',
    'payments:2',
    'P|cash|700|0',
    'P|cash|300|1',
    'fiscal:-',
    'flags:-',
  ])
})

test('names are cut to what the text may hold, flags are sorted and stand once', () => {
  const text = canonicalDoc({
    ...sale,
    lines: [docLineOf({ product_id: `é|\n${'x'.repeat(70)}`, qty: 1, unit_price: 1 })],
    flags: ['hors_tarif', 'catalog_unsigned', 'hors_tarif', '§'],
  })
  // The é, the bar and the line break go before the cut, so 64 of the 70 x remain.
  expect(text).toContain(`\nL|${'x'.repeat(64)}|-|-|1000|100|0|-|0\n`)
  expect(text).toMatch(/\nflags:catalog_unsigned,hors_tarif$/)
})

test.each([
  [{ discount_type: 'percent', discount_value: 10 }, 'percent', 1000],
  [{ discount_type: 'amount', discount_value: 1.5 }, 'fixed', 150],
  [{ discount_type: 'fixed', discount_value: 1.5 }, 'fixed', 150],
  [{ discount_type: 'percent', discount_value: 0 }, null, 0],
])('a line with %j is chained with its discount', (discount, disc_type, disc_value) => {
  expect(docLineOf({ qty: 1, unit_price: 5, ...discount })).toMatchObject({ disc_type, disc_value })
})

test.each([
  [toMilli(0.0005), 1],
  [toMilli(-0.0005), -1],
  [toCents(1.005), 101],
  [toCents(-0.001), 0],
  [toCents('x'), 0],
  [toCents(null), 0],
])('numbers are scaled half away from zero: %d', (got, expected) => {
  // toBe tells 0 from -0, so the row with -0.001 also checks the sign of zero.
  expect(got).toBe(expected)
})

test.each([
  ['{"z":12,"doc":34,"serial":"ABC"}', '["a"]', 'rt:12:34:ABC'],
  ['{"z":null,"doc":7}', null, 'rt::7:'],
  ['{"sim":true}', null, 'rt:sim'],
  ['not json', '["a"]', 'fdm:0eb5b8d6f81bc677'],
  [null, null, ''],
])('the fiscal reference of %s with %s', (rt_ref, fiscal_footer, reference) => {
  // A readable rt_ref wins over the footer.
  expect(fiscalRef({ rt_ref, fiscal_footer })).toBe(reference)
})
