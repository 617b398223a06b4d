/*
 * Runs a shop's orders, payments and refunds against a simulated Belgian module and compares what
 * the module was asked to sign, or what the receipt says, before and after the owner changes the
 * database. The first test replays one evening with each edit at several moments and demands the
 * result of an evening without edits. The others follow a combo whose dishes change between two
 * orders, and company details that change before or after the day's Z. Each evening or test opens
 * its own shop, so no edit leaks into the next.
 */
import { linesOfOrder } from '@zoltpos/pos-services/kitchen/lines'
import { expect, test } from 'vitest'
import { written } from '../receipts/testing'
import { CASHIER, openBelgianShop } from './testing'

/** What the owner does at home while the table eats. */
const EDITS: Record<string, string[]> = {
  'tomorrow’s menu': [
    "DELETE FROM combo_items WHERE combo_id = 'lunch'",
    "INSERT INTO combo_items (id, combo_id, product_id, product_name, qty) VALUES ('new', 'lunch', 'ham', 'Ham', 1)",
  ],
  'another unit': ["UPDATE products SET weight_unit = 'kg' WHERE id = 'ham'"],
  'no longer sold by weight': ["UPDATE products SET sold_by_weight = 0 WHERE id = 'ham'"],
  'without VAT': ["UPDATE products SET vat_out_of_scope = 1 WHERE id IN ('pizza', 'ham')"],
  'another number and barcode': ["UPDATE products SET sku = 'new', barcode = '12345678'"],
  'food at the bar': [
    "UPDATE categories SET printer_target = 'bar', name = 'Bar', sort_order = 7 WHERE id = 'food'",
  ],
  'another category': ["UPDATE products SET category_id = 'drinks'"],
  'another name for the table': ["UPDATE tables SET name = 'Window' WHERE id = 't4'"],
  'another name, price and rate': ["UPDATE products SET name = 'New', price = 99, vat_rate = 6"],
}

/** A table orders, sends, changes its mind, pays, and gets something back; `edit` comes before one of these steps. */
async function evening(edit: string[], before: number) {
  const shop = await openBelgianShop()
  const { till, orders, receipts, order, pay, run, fdm } = shop
  // Priced per gram: 200 g at 0.05 make 10.00, a round amount that is easy to find in the totals.
  run(
    `INSERT INTO products (id, category_id, name, price, vat_rate, sold_by_weight, weight_unit, print_target)
     VALUES ('ham', 'food', 'Ham', 0.05, 6, 1, 'g', 'inherit')`,
  )
  // The bill is 10 + 10 + 12 + 20 = 52. Lines are addressed later by position, o1-1 to o1-4, so
  // their order here matters to the removal and the refund.
  order(
    'o1',
    [
      {},
      { product_id: 'ham', product_name: 'Ham (200.000 g)', qty: 200, unit_price: 0.05, vat_rate: 6 },
      { product_id: null, combo_id: 'lunch', product_name: 'Lunch', unit_price: 12 },
      { qty: 2 },
    ],
    { table_id: 't4' },
  )
  // One list of printer targets per step, so that a line that moves to another station shows up
  // even where the signed amounts stay the same.
  const stations: (string | null)[][] = []
  let number = 0
  // The order is fixed: the payment of 42 presumes that o1-1 is gone, and the refund needs the
  // paper number that the payment leaves in `number`.
  const steps = [
    () => orders['db:orders:fire-all']('o1', CASHIER.id),
    () => orders['db:order-items:remove']('o1-1', CASHIER.id),
    () => till.fiscal.belgian.syncOrder('o1', CASHIER.id),
    async () => {
      number = written(await pay('o1', 42, { staff_id: CASHIER.id })).paper_number
    },
    () => {
      const items = [
        { order_item_id: 'o1-2', qty: 200 },
        { order_item_id: 'o1-3', qty: 1 },
      ]
      return receipts['db:receipts:refund']({ number, items, method: 'cash', staffId: CASHIER.id })
    },
  ]
  for (const [at, step] of steps.entries()) {
    // The edit runs just before the step with this index. With 1 it falls after sending, with 4
    // between payment and refund.
    if (at === before) for (const sql of edit) run(sql)
    expect(await step()).not.toMatchObject({ ok: false })
    stations.push(linesOfOrder(till.db, 'o1').map(({ printer_target }) => printer_target))
  }
  // The cost centre stands beside the transaction in the input. Merging it in makes the comparison
  // cover the table's name too.
  const signed = fdm.log.map(({ input: { costCenter, transaction } }) => ({ ...transaction, costCenter }))
  return { signed, stations }
}

test('what was ordered is cooked, sold and given back as it was ordered, whatever the owner makes of it', async () => {
  const wanted = await evening([], 0)
  // 52 sent, 10 taken off with o1-1, 42 paid, then 22 given back: 10 for the ham and 12 for the
  // lunch. Fixed amounts keep the comparison below from passing on two evenings that are equally
  // wrong.
  expect(wanted.signed.map(({ transactionTotal }) => transactionTotal)).toEqual([52, -10, 42, -22])
  for (const [name, edit] of Object.entries(EDITS))
    for (const before of [1, 2, 3, 4])
      expect([name, before, await evening(edit, before)]).toEqual([name, before, wanted])
})

test('today’s lunch and tomorrow’s on one bill: each is signed with its own dishes, and taken back with them', async () => {
  const { till, orders, add, run, fdm } = await openBelgianShop()
  const { id } = orders['db:orders:create']({ table_id: 't4' })
  // Adds one lunch and sends it at once, so that each call gives the module a transaction of its
  // own. Returns the line's id for the removal.
  const lunch = async () => {
    const line = { order_id: id, combo_id: 'lunch', product_name: 'Lunch', unit_price: 12, vat_rate: 12 }
    const added = await add(line)
    await orders['db:orders:fire-all'](id, CASHIER.id)
    return added.id
  }
  await lunch()
  // Reuses the edit with other dishes: the new row becomes 'shirt' and 'Steak', while the DELETE
  // mentions neither and runs unchanged.
  for (const sql of EDITS['tomorrow’s menu']!)
    run(sql.replaceAll("'ham'", "'shirt'").replace("'Ham'", "'Steak'"))
  const steak = await lunch()
  await orders['db:order-items:remove'](steak, CASHIER.id)
  await till.fiscal.belgian.syncOrder(id, CASHIER.id)
  // One list per signed event, with the quantity in front, so that a dish taken back reads -1.
  const dishes = fdm.log.map(({ input }) =>
    input.transaction?.transactionLines.flatMap(({ subProducts }) =>
      subProducts?.map(({ quantity, productName }) => `${quantity} ${productName}`),
    ),
  )
  expect(dishes).toEqual([['1 Pizza', '1 Beer'], ['1 Steak'], ['-1 Steak']])
})

test('a shop that changes hands at noon: the day stays with its company, and old receipts name theirs', async () => {
  const { till, order, pay, run, fdm, receipts, channels } = await openBelgianShop()
  // The minute puts each change of name later than the sale before it.
  const company = async (name: string) => {
    await till.clock.advance(60_000)
    run("INSERT OR REPLACE INTO settings (key, value) VALUES ('cloud.company_name', ?)", name)
  }
  const sell = async (id: string) => written(await pay(order(id), 10, { staff_id: CASHIER.id })).id
  const vatNo = ({ input }: (typeof fdm.log)[number]) => Object(input).vatNo
  const paper = async (id: string) => JSON.stringify(await receipts['db:receipts:paper'](id))
  await company('Trattoria Ada')
  const lunch = await sell('o1')
  await company('Bar Bob')
  channels['fdm:config:set']({ be: { vatNo: 'BE0403170701' } })
  const dinner = await sell('o2')
  // The number was changed before dinner, yet both sales carry the old one, as the day is still
  // open. The paper of dinner keeps the old name with it.
  expect(fdm.log.map(vatNo)).toEqual(['BE0123456749', 'BE0123456749'])
  expect([await paper(lunch), await paper(dinner)]).toEqual([
    expect.stringContaining('Trattoria Ada'),
    expect.stringContaining('Trattoria Ada'),
  ])

  // Both are needed for the new company to appear here: the Z ends the old one's day, and the next
  // sale falls on another date.
  await till.fiscal.belgian.signReports('z', { staffId: CASHIER.id })
  await till.clock.advance(24 * 3_600_000)
  const next = await sell('o3')
  expect(vatNo(fdm.log.at(-1)!)).toBe('BE0403170701')
  expect([await paper(lunch), await paper(next)]).toEqual([
    expect.stringContaining('BE0123456749'),
    expect.stringContaining('Bar Bob'),
  ])
})

test('a shop corrects its name and address: the next ticket has them, its numbers wait for the Z', async () => {
  const { till, order, pay, run, receipts, channels } = await openBelgianShop()
  const paper = async (id: string) => {
    const { id: receipt } = written(await pay(order(id), 10, { staff_id: CASHIER.id }))
    await till.clock.advance(60_000)
    return JSON.stringify(await receipts['db:receipts:paper'](receipt!))
  }
  const config = () => channels['fdm:config:get']().be
  // The paper is JSON text, so a quote right behind the colon means that the line ends there,
  // without a legal name.
  expect(await paper('o1')).toContain('Dénomination légale: "')
  run("INSERT OR REPLACE INTO settings (key, value) VALUES ('cloud.company_name', 'Trattoria Ada')")
  channels['fdm:config:set']({ be: { legalName: 'Ada SRL' } })
  expect(await paper('o2')).toContain('Dénomination légale: Ada SRL')
  // A corrected name holds nothing back. Only a changed number is kept for the day, and the
  // establishment's stays null below because nobody touched it.
  expect(config()).toMatchObject({ vatNoOfDay: null, estNoOfDay: null })
  channels['fdm:config:set']({ be: { vatNo: 'BE 0403.170.701' } })
  expect(await paper('o3')).toContain('BE0123456749')
  expect(config()).toMatchObject({ vatNoOfDay: 'BE0123456749', estNoOfDay: null })
  await till.fiscal.belgian.signReports('z', { staffId: CASHIER.id })
  expect(config()).toMatchObject({ vatNoOfDay: null })
})
