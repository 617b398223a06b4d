/*
 * Runs billOf and the promotion queries on a test store. Each test starts from one new order, o,
 * with three lines, adds promotions or changes rows with SQL, and reads the bill at a fixed time.
 * Without a promotion that order comes to 12.99.
 */
import type { Store } from '@zoltpos/local-db/store'
import { openTestStore } from '@zoltpos/local-db/testing'
import { beforeEach, expect, test } from 'vitest'
import { loadAutoPromos, promoContextOf } from './promotions'
import { billOf } from './totals'

/**
 * Months count from 0: this is 4 January 2027, 09:00 UTC, whatever day the tests run on.
 */
const now = Date.UTC(2027, 0, 4, 9)
let db: Store

beforeEach(() => {
  db = openTestStore()
  db.write((tx) => {
    // The last statement needs the lines to be there already. Coffee has the earliest time but
    // course 2, so sorting by time alone would wrongly put it first.
    for (const sql of [
      `DELETE FROM promotions`,
      `INSERT INTO categories (id, name) VALUES ('starters', 'Starters')`,
      `INSERT INTO products (id, category_id, name) VALUES ('soup', 'starters', 'Soup')`,
      `INSERT INTO customers (id, name, language) VALUES ('ada', 'Ada', 'nl')`,
      `INSERT INTO orders (id, discount_type, discount_value) VALUES ('o', 'fixed', 1)`,
      `INSERT INTO order_items (id, order_id, product_id, product_name, qty, unit_price, vat_rate, course, created_at)
       VALUES ('late', 'o', NULL, 'Coffee', 1, 2, 10, 2, '2027-01-04 08:00:00'),
              ('second', 'o', NULL, 'Bread', 1, 3, 10, 1, '2027-01-04 08:30:00'),
              ('first', 'o', 'soup', 'Soup', 3, 3.33, 10, 1, '2027-01-04 08:10:00')`,
      `UPDATE order_items SET discount_type = 'percent', discount_value = 10 WHERE id = 'first'`,
    ])
      tx.prepare(sql).run()
  })
})

const run = (sql: string) => db.write((tx) => tx.prepare(sql).run())
/**
 * The values are raw SQL in the order of the columns; active is left to the table's default.
 */
const promote = (values: string) =>
  run(
    `INSERT INTO promotions (id, name, type, value, applies_to, applies_id, requires_coupon, requires_loyalty)
     VALUES (${values})`,
  )

test('a stored order costs what the register shows', () => {
  promote(`'p', 'Starters', 'percent', 50, 'category', 'starters', 0, 0`)
  const { lines, ...figures } = billOf(db, 'o', now)
  expect(lines.map((line) => [line.product_name, line.line_total])).toEqual([
    ['Soup', 8.99],
    ['Bread', 3],
    ['Coffee', 2],
  ])
  // Gross is 9.99 + 3 + 2. Soup loses 10% and counts for 8.99; half of that, rounded, is the
  // promotion's 4.5. So 14.99 − 1 − 1 − 4.5 = 8.49.
  expect(figures).toMatchObject({
    gross: 14.99,
    lineDiscount: 1,
    orderDiscount: 1,
    promo: 4.5,
    prepaid: 0,
    paid: 0,
    total: 8.49,
  })
})

test('an order that was prepaid in full owes nothing', () => {
  run(`UPDATE orders SET prepaid_total = 100 WHERE id = 'o'`)
  // Of the 100 only 12.99 counts, what both discounts leave, so the total stops at 0.
  expect(billOf(db, 'o', now)).toMatchObject({ prepaid: 12.99, total: 0 })
})

test('an unknown order is a bill of zeros', () => {
  expect(billOf(db, 'nobody', now)).toMatchObject({ gross: 0, total: 0, lines: [] })
})

test('promotions with a coupon are not listed, the others in the order they came', () => {
  // The ids run z, c, a: a list sorted by id would have Second before First.
  promote(`'z', 'First', 'percent', 5, 'all', NULL, 0, 0`)
  promote(`'c', 'Coupon', 'percent', 5, 'all', NULL, 1, 0`)
  promote(`'a', 'Second', 'percent', 5, 'all', NULL, 0, 0`)
  run(`INSERT INTO promotions (id, name, type, active) VALUES ('off', 'Over', 'percent', 0)`)
  expect(loadAutoPromos(db).map((promotion) => promotion.name)).toEqual(['First', 'Second'])
})

test('a database from before translated names still has promotions', () => {
  promote(`'p', 'Old', 'percent', 5, 'all', NULL, 0, 0`)
  // The first query now fails on the missing column and the second answers. Once the table is gone
  // both fail, and the bill keeps its own discounts: 14.99 − 1 − 1.
  run('ALTER TABLE promotions DROP COLUMN name_translations')
  expect(loadAutoPromos(db)).toHaveLength(1)
  run('DROP TABLE promotions')
  expect(loadAutoPromos(db)).toEqual([])
  expect(billOf(db, 'o', now).total).toBe(12.99)
})

test('a promotion for customers needs one on the order', () => {
  promote(`'p', 'Regulars', 'fixed_euro', 2, 'all', NULL, 0, 1`)
  expect(billOf(db, 'o', now).promo).toBe(0)
  run(`UPDATE orders SET customer_id = 'ada' WHERE id = 'o'`)
  expect(billOf(db, 'o', now).promo).toBe(2)
})

test('names are in the customer’s language, else in the till’s, else as they are', () => {
  run(`INSERT OR REPLACE INTO settings (key, value) VALUES ('app_language', 'it')`)
  expect(promoContextOf(db, 'o')).toEqual({ loyaltyCustomer: false, lang: 'it' })
  run(`UPDATE orders SET customer_id = 'ada' WHERE id = 'o'`)
  expect(promoContextOf(db, 'o')).toEqual({ loyaltyCustomer: true, lang: 'nl' })
  // A blank language is trimmed to nothing, so the setting is used.
  run(`UPDATE customers SET language = ' ' WHERE id = 'ada'`)
  expect(promoContextOf(db, 'o').lang).toBe('it')
  run(`DELETE FROM settings WHERE key = 'app_language'`)
  expect(promoContextOf(db, null)).toEqual({ loyaltyCustomer: false, lang: null })
})
