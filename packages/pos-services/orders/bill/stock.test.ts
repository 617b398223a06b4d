/*
 * Checks how product stock follows an order: first the pure difference between taken and wanted
 * quantities, then taking and giving back against a test store. The second part runs each step
 * twice, since a repeat must leave the stock alone.
 */
import { openTestStore } from '@zoltpos/local-db/testing'
import { expect, test } from 'vitest'
import { applyOrderInventory, inventoryDelta, restoreAppliedInventory } from './stock'

test.each([
  [{}, { A: 2 }, { A: 2 }],
  [{ A: 2 }, { A: 2 }, {}],
  [
    { A: 2, B: 1 },
    { A: 3, C: 1 },
    { A: 1, C: 1, B: -1 },
  ],
  [{ A: 2 }, { A: 0 }, { A: -2 }],
])('with %j taken, lines of %j take %j', (applied, lines, moved) => {
  const sold = Object.entries(lines).map(([product_id, qty]) => ({ product_id, qty }))
  // With A: 2, B: 1 taken and A: 3, C: 1 on the lines, A moves by 3 - 2 = 1, C by 1, and B, which
  // no line names any more, by -1.
  const { moves } = inventoryDelta(applied, sold)
  expect(Object.fromEntries(moves.map((move) => [move.productId, move.delta]))).toEqual(moved)
})

function openStock() {
  const db = openTestStore()
  db.write((tx) => {
    const insert = tx.prepare(`INSERT INTO products (id, name, price) VALUES (?, 'x', 1)`)
    for (const id of ['soup', 'beer']) insert.run(id)
  })
  const stock = () =>
    Object.fromEntries(
      db
        .prepare<{ product_id: string; qty: number }>('SELECT product_id, qty FROM inventory')
        .all()
        .map((row) => [row.product_id, row.qty]),
    )
  return { db, stock }
}

test('an order takes its stock once, and gives all of it back', () => {
  const { db, stock } = openStock()
  db.write((tx) => {
    tx.prepare(`INSERT INTO inventory (id, product_id, qty) VALUES ('s', 'soup', 10)`).run()
    tx.prepare(`INSERT INTO orders (id) VALUES ('o')`).run()
    const line = tx.prepare(
      `INSERT INTO order_items (id, order_id, product_id, product_name, unit_price, qty) VALUES (?, 'o', ?, 'x', 1, ?)`,
    )
    line.run('1', 'soup', 2)
    line.run('2', 'soup', 1)
    line.run('3', 'beer', 5)
  })
  const levels = [
    applyOrderInventory,
    applyOrderInventory,
    restoreAppliedInventory,
    restoreAppliedInventory,
  ].map((step) => {
    db.write((tx) => step(tx, 'o'))
    return stock()
  })
  // Two soup lines take 2 + 1 from 10. Beer has no inventory row, so its update matches nothing
  // and it never appears here.
  expect(levels).toEqual([{ soup: 7 }, { soup: 7 }, { soup: 10 }, { soup: 10 }])
})
