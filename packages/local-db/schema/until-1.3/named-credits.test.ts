/*
 * Checks how a line's name turns into marks, and that stored orders go through this once per stay
 * on the earlier release. The first test hands single lines to withMarks. The second makes an
 * in-memory database look as 1.1 left it, by putting back a trigger that knows no marks and
 * dropping both columns, then runs completeSchema again and again and reads the marks and the
 * order's revision between runs.
 */
import Database from 'better-sqlite3-multiple-ciphers'
import { expect, test } from 'vitest'
import { completeSchema, runMigrations } from '../migrate'
import { withMarks } from './named-credits'

// Each row has a label, the fields that differ from the common line, and the marks expected. Empty
// marks mean that the line must come back as it was: a code may have six characters at most, so
// AB12CDE gives none.
test.each([
  ['a credit note', {}, { credit_note: 'AB12CD' }],
  ['a code of seven', { product_name: 'BON À AVOIR AB12CDE' }, {}],
  ['a title alone', { product_name: 'BON À AVOIR' }, {}],
  ['a deposit voucher', { product_name: ' VIDANGE ' }, { bottles: 'voucher' }],
  ['bottles', { product_name: 'VIDANGE Cola' }, { bottles: 'returned' }],
  ['bottles of which nobody knows the name', { product_name: 'VIDANGE', qty: 2 }, { bottles: 'returned' }],
  ['a returned article', { product_id: 'p' }, {}],
  ['goods of that name', { unit_price: 3 }, {}],
  ['bottles under another name', { bottles: 'returned' }, { bottles: 'returned' }],
])('a line of 1.1, which has no marks: %s', (_, values, marks) => {
  // Left as it is, this line would become a credit note with code AB12CD, so each row changes just
  // what decides its case.
  const line = { product_name: 'BON À AVOIR AB12CD', qty: 1, unit_price: -3, ...values }
  expect(withMarks(line)).toEqual({ ...line, ...marks })
})

/** Each release counts changes by what it knows of a line. */
const EARLIER_RELEASE = `DROP TRIGGER order_line_changed;
  CREATE TRIGGER order_line_changed AFTER UPDATE OF product_name ON order_items BEGIN
    UPDATE orders SET revision = revision + 1;
  END;`

test('orders of 1.1 get their marks once, and other tills hear of no change', () => {
  const database = new Database(':memory:')
  runMigrations(database)
  completeSchema(database)
  // The trigger is replaced first, for SQLite refuses to drop a column that a trigger still names.
  database.exec(`${EARLIER_RELEASE}
    ALTER TABLE order_items DROP COLUMN bottles; ALTER TABLE order_items DROP COLUMN credit_note;
    INSERT INTO orders (id) VALUES ('o');
    INSERT INTO order_items (id, order_id, product_name, unit_price) VALUES
      ('beer', 'o', 'Beer', 4), ('back', 'o', 'VIDANGE Beer', -0.3), ('note', 'o', 'TEGOEDBON 123456', -2)`)
  const revision = () => database.prepare('SELECT revision FROM orders').pluck().get()
  // Sorted by id, so the rows come as back, beer, note and not as they were inserted.
  const marks = () => database.prepare('SELECT bottles, credit_note FROM order_items ORDER BY id').raw().all()
  const before = revision()
  completeSchema(database)
  // "VIDANGE Beer" is more than the bare word, so it counts as returned bottles; beer has a price
  // above zero and stays unmarked. The revision must be the one read before, or writing the marks
  // would pass for a change to the order.
  expect([marks(), revision()]).toEqual([
    [
      ['returned', null],
      [null, null],
      [null, '123456'],
    ],
    before,
  ])
  // A mark cleared by hand shows whether the next run works on the lines again. It must not, since
  // the trigger now names credit_note.
  database.exec("UPDATE order_items SET bottles = NULL WHERE id = 'back'")
  completeSchema(database)
  expect(marks()[0]).toEqual([null, null])

  // The shop went back to it for a day.
  database.exec(EARLIER_RELEASE)
  // With the old trigger back, the lines are read anew although both columns are still there: the
  // trigger's text decides, not the columns.
  completeSchema(database)
  expect(marks()[0]).toEqual(['returned', null])
})
