/*
 * Checks how stock levels follow orders and the back office. The first test feeds plain quantities
 * to the calculation of the difference; the others run against a fresh test store, where each step
 * is a write of its own and the whole inventory table is compared afterwards.
 */
import { openTestStore } from '@zoltpos/local-db/testing'
import { expect, test } from 'vitest'
import { applyCloudStock, applyOrderInventory, inventoryDelta, restoreAppliedInventory } from './stock'

// Each row gives what was taken before, what the lines want now, and the moves expected. In the
// third, A goes from 2 to 3 and moves 1, C is new and moves 1, and B is no longer wanted and moves
// -1. Equal quantities give no move.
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
  const { moves } = inventoryDelta(applied, sold)
  expect(Object.fromEntries(moves.map((move) => [move.productId, move.delta]))).toEqual(moved)
})

/**
 * Both products start without an inventory row, so `stock()` is empty until a test sets a level.
 */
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

test('the back office sets stock levels, ends tracking, and a bad entry costs only itself', () => {
  const { db, stock } = openStock()
  const apply = (levels: object[]) => db.write((tx) => applyCloudStock(tx, levels))
  // Two entries count: soup at 0, which is a level like any other, and beer, whose text is read as
  // 7. An unknown product, an unreadable quantity and a missing id are passed over, and the later
  // bad entry for beer leaves its 7.
  expect(
    apply([
      { product_id: 'soup', qty: 0 },
      { product_id: 'beer', qty: '7' },
      { product_id: 'unknown', qty: 3 },
      { product_id: 'beer', qty: 'many' },
      { qty: 1 },
    ]),
  ).toBe(2)
  expect(stock()).toEqual({ soup: 0, beer: 7 })
  expect(apply([{ product_id: 'beer', qty: '' }])).toBe(1)
  // Beer's row is gone rather than at 0.
  expect(stock()).toEqual({ soup: 0 })
})

test('an order takes its stock once, and gives all of it back', () => {
  const { db, stock } = openStock()
  db.write((tx) => {
    applyCloudStock(tx, [{ product_id: 'soup', qty: 10 }])
    tx.prepare(`INSERT INTO orders (id) VALUES ('o')`).run()
    const line = tx.prepare(
      `INSERT INTO order_items (id, order_id, product_id, product_name, unit_price, qty) VALUES (?, 'o', ?, 'x', 1, ?)`,
    )
    line.run('1', 'soup', 2)
    line.run('2', 'soup', 1)
    // Beer has no level here, so its 5 units must not create a row.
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
  // Two lines of soup take 2 + 1, which leaves 7 of 10. Repeating either step changes nothing.
  expect(levels).toEqual([{ soup: 7 }, { soup: 7 }, { soup: 10 }, { soup: 10 }])
})
