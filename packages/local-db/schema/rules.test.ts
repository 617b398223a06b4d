/*
 * Checks the rules that the database itself enforces, through triggers, CHECKs, foreign keys and
 * unique indexes, by sending it plain SQL with no application code in between. Every case opens a
 * store of its own, so no row is left over from another. Refusals are recognised by a part of the
 * error text, so rewording a trigger's message breaks these tests.
 */
import { expect, test } from 'vitest'
import type { Store } from '../store'
import { openTestStore } from '../testing'

const run = (db: Store, sql: string) => db.write((tx) => tx.prepare(sql).run())

/**
 * One order, one cash receipt of 10 and one journal event tied to both. `simulated` decides
 * whether the receipt counts as signed.
 */
function tillWithReceipt(simulated: 0 | 1, operation = 'SALE') {
  const db = openTestStore()
  run(db, "INSERT INTO orders (id) VALUES ('o')")
  run(
    db,
    "INSERT INTO receipts (id, order_id, receipt_number, payment_method, total) VALUES ('r', 'o', 1, 'cash', 10)",
  )
  run(
    db,
    `INSERT INTO fdm_events (id, operation, event_label, pos_ticket_no, pos_id, terminal_id, pos_date_time,
       booking_date, booking_period_id, employee_id, fdm_id, fdm_date_time, event_counter, total_counter,
       simulated, input, result)
     VALUES ('e', '${operation}', 'N', 1, 'p', 't', '', '', '', '', 'f', '', 1, 1, ${simulated}, '{}', '{}')`,
  )
  // The event goes in without a receipt and is linked afterwards: the one update that the journal
  // accepts.
  run(db, "UPDATE fdm_events SET receipt_id = 'r', order_id = 'o' WHERE id = 'e'")
  return db
}

test('the fiscal journal takes one link to a receipt and no other change', () => {
  const db = tillWithReceipt(0)
  // Refused because the event already has its link to 'r'.
  expect(() => run(db, "UPDATE fdm_events SET receipt_id = 'x'")).toThrow('fdm_events is append-only')
  expect(() => run(db, "UPDATE fdm_events SET event_label = 'x'")).toThrow('fdm_events is append-only')
  expect(() => run(db, 'DELETE FROM fdm_events')).toThrow('fdm_events is append-only')
})

// `total = 10` passes because the receipt has that total already: values are compared, not the
// columns that an UPDATE names.
test.each([
  ['voided = 1', 'FDM_USE_REFUND'],
  ['total = 11', 'fdm receipt is read-only'],
  ["split_lines = '[]'", 'fdm receipt is read-only'],
  ['total = 10', null],
  ["notes = 'x', printed = 1", null],
])('a signed receipt set to %s: %s', (change, refusal) => {
  const db = tillWithReceipt(0)
  const edit = () => run(db, `UPDATE receipts SET ${change}`)
  if (refusal) expect(edit).toThrow(refusal)
  else expect(edit).not.toThrow()
})

test('a receipt that only the simulator signed can be voided and changed', () => {
  const db = tillWithReceipt(1)
  // Both changes are refused on a signed receipt. `changes: 1` shows that the row was really
  // written, not silently passed over.
  expect(run(db, 'UPDATE receipts SET voided = 1, total = 11')).toMatchObject({ changes: 1 })
})

// The new line names the existing order 'o', so that its status is what gets refused. Deleting 'o'
// fails because other rows still refer to it.
test.each([
  ["INSERT INTO orders (id, type) VALUES ('x', 'kiosk')"],
  ["INSERT INTO orders (id, discount_type) VALUES ('x', 'gift')"],
  [
    "INSERT INTO order_items (id, order_id, product_name, unit_price, status) VALUES ('x', 'o', '', 1, 'cancelled')",
  ],
  ["INSERT INTO staff (id, name, pin_hash, role) VALUES ('x', '', '', 'owner')"],
  ["DELETE FROM orders WHERE id = 'o'"],
])('refused: %s', (sql) => {
  expect(() => run(tillWithReceipt(0), sql)).toThrow('constraint failed')
})

test('one automatic Z a day, unless it failed', () => {
  const db = openTestStore()
  const z = (id: string, source: string, status: string) =>
    run(
      db,
      `INSERT INTO z_closures (id, business_date, source, status) VALUES ('${id}', '2027-01-04', '${source}', '${status}')`,
    )
  // '1' failed and '3' is manual, so neither takes up the day. '2' does, although it still needs
  // review, and '4' collides with it.
  z('1', 'auto', 'failed')
  z('2', 'auto', 'needs_review')
  z('3', 'manual', 'done')
  expect(() => z('4', 'auto', 'running')).toThrow('UNIQUE')
})

test('a loyalty card and a login code belong to one person; many have none', () => {
  const db = openTestStore()
  run(
    db,
    "INSERT INTO customers (id, name, loyalty_card) VALUES ('a', '', ''), ('b', '', ''), ('c', '', '291')",
  )
  expect(() => run(db, "INSERT INTO customers (id, name, loyalty_card) VALUES ('d', '', '291')")).toThrow(
    'UNIQUE',
  )
  // Two NULL codes don't collide: a unique index in SQLite treats NULLs as different. Giving 'a'
  // the code of 'c' does.
  run(
    db,
    "INSERT INTO staff (id, name, pin_hash, role, cashier_code) VALUES ('a', '', '', 'admin', NULL), ('b', '', '', 'admin', NULL), ('c', '', '', 'admin', '001')",
  )
  expect(() => run(db, "UPDATE staff SET cashier_code = '001' WHERE id = 'a'")).toThrow('UNIQUE')
})
