/*
 * Plays one evening at a table that two tills serve in turn, and plays it again with the owner's
 * changes reaching one till partway through. Both tills sync from the same back office, share a
 * clock and know each other as peers, and each has its own module and printers. An evening returns
 * the amounts asked, the kitchen papers and the transactions that the modules signed. The
 * undisturbed evening is the measure: every disturbed one must give exactly the same.
 */
import { syncOnce } from '@zoltpos/cloud-sync/pull/pull'
import { startLanPeer } from '@zoltpos/lan/peers/poll'
import { meet, shopTill } from '@zoltpos/lan/testing'
import type { NewLine } from '@zoltpos/pos-services/orders/bill/answers'
import { stillDue } from '@zoltpos/pos-services/orders/money/due'
import { takeOverTable } from '@zoltpos/pos-services/tables/take-over'
import { type HandClock, handClock } from '@zoltpos/runtime/clock'
import { expect, test } from 'vitest'
import { type BackOffice, startBackOffice } from '../../tools/back-office/back-office'
import { demoShop, type Item, type Shop } from '../../tools/back-office/shop'
import { connect } from '../../tools/back-office/testing'
import { startFdm } from '../../tools/fdm/module'
import { orderChannels } from '../orders/channels'
import { openPrinters } from '../orders/testing'
import { receiptChannels } from '../receipts/channels'
import { written } from '../receipts/testing'
import { belgianSide, CASHIER, connectToFdm } from './testing'

const HAM = {
  id: 'ham',
  category_id: 'pizze',
  name: 'Ham',
  price: 0.05,
  vat_rate: 6,
  sold_by_weight: 1,
  weight_unit: 'g',
}
const HALF = {
  id: 'half',
  name: 'Half',
  type: 'percent',
  value: 50,
  applies_to: 'category',
  applies_id: 'pizze',
}

function belgianShop(): Shop {
  const shop = demoShop()
  for (const article of [...shop.products, ...shop.combos])
    Object.assign(article, { vat_rate: 12, vat_rate_takeaway: 6 })
  // A copy, because `editAll` changes articles in place and would otherwise alter the constant for
  // the evenings that follow. It is added after the loop and so keeps its VAT rate of 6.
  shop.products.push({ ...HAM })
  shop.promotions = [HALF]
  return shop
}

/**
 * An id that isn't in the list throws, since Object.assign accepts no undefined target, so an edit
 * can't silently miss.
 */
const change = (items: Item[], id: string, fields: object) =>
  Object.assign(items.find((item) => item.id === id)!, fields)

/** Everything that somebody may have ordered is something else now, or gone. */
function editAll(shop: Shop) {
  const { categories, products, combos, variants } = shop
  change(categories, 'pizze', { name: 'Bar', printer_target: 'bar', sort_order: 77 })
  const other = {
    name: 'New',
    price: 99,
    vat_rate: 21,
    vat_rate_takeaway: 21,
    vat_out_of_scope: 1,
    sku: 'new',
  }
  change(products, 'pizza-margherita', { ...other, category_id: 'dolci', barcode: '12345678' })
  change(products, HAM.id, { weight_unit: 'kg', price: 50 })
  const items = [{ product_id: 'spritz', product_name: 'Spritz', qty: 1, menu_price: 30 }]
  change(combos, 'combo-pranzo', { name: 'Evening', price: 30, vat_rate: 21, items })
  // Emptied in place, as the local name is only a reference to the shop's own array; the lists
  // below are replaced on `shop` itself.
  variants.length = 0
  shop.products = products.filter(({ id }) => id !== 'cola')
  shop.pricingRules = []
  shop.customers = []
  // This is the employee in whose name the whole evening is served.
  shop.employees = shop.employees.filter(({ id }) => id !== 'staff-101')
}

async function openTill(office: BackOffice, clock: HandClock, name: string, token: string) {
  const shop = await shopTill({ clock, name, company: office.shop.company.id })
  const { till } = shop
  const { printer, papers } = openPrinters('kitchen', 'bar')
  till.printer = printer
  const fdm = await startFdm()
  const { module, channels } = belgianSide(till)
  till.fiscal = { ...till.fiscal, belgian: module }
  connect(till, { primaryBase: office.url, backupBase: '', token })
  connectToFdm(channels, fdm)
  await syncOnce(till)
  // Comes after the first sync, because an UPDATE only reaches rows that are already there.
  till.db.write((tx) => {
    tx.prepare("UPDATE merchant_tax_profile SET country = 'BE'").run()
    tx.prepare('UPDATE staff SET insz = ?').run(CASHIER.insz)
  })
  const read = () => papers.map(({ target, text }) => `${target}: ${text.join(' ')}`)
  return { ...shop, fdm, read, orders: orderChannels(till), receipts: receiptChannels(till) }
}

/** A table is served at two tills. `edit` comes before one of the steps, and reaches one of them. */
async function evening(edit?: { before: number; at: 0 | 1 }) {
  const office = await startBackOffice({ shop: belgianShop() })
  const clock = handClock()
  const bar = await openTill(office, clock, 'Bar', office.token)
  const terrace = await openTill(office, clock, 'Terrace', `${office.token}-2`)
  const tills = [bar, terrace]
  meet(tills)
  for (const { till, lan } of tills) startLanPeer(till, lan)
  const staff = 'staff-101'
  const { id } = bar.orders['db:orders:create']({ table_id: 'table-1', staff_id: staff })
  const lines: string[] = []
  // The ids are kept in the order of sale, and the steps pick lines by position: 0 is annotated, 4
  // is removed, and 1 to 3 are refunded.
  const order = async (line: Partial<NewLine>) => {
    const sold = { order_id: id, product_name: 'Pizza', unit_price: 7, vat_rate: 12, ...line }
    lines.push((await bar.orders['db:order-items:add'](sold)).id!)
  }
  const due = ({ till }: typeof bar) => stillDue(till.db, id, clock.now())
  const asked: number[] = []
  let number = 0
  const steps = [
    () => bar.orders['db:orders:fire-all'](id, staff),
    async () => {
      // The table changes hands before the other till touches the order, in this step as in the
      // later ones.
      await takeOverTable(terrace.till, 'table-1')
      return terrace.orders['db:order-items:update'](lines[0]!, { notes: 'NO NUTS' })
    },
    async () => {
      await takeOverTable(bar.till, 'table-1')
      return bar.orders['db:order-items:remove'](lines[4]!, staff)
    },
    () => bar.till.fiscal.belgian.syncOrder(id, staff),
    async () => {
      await takeOverTable(terrace.till, 'table-1')
      const total = due(terrace)
      // Both tills work out what is due, although only the terrace takes the money, so a till with
      // newer prices would give itself away.
      asked.push(due(bar), total)
      const payments = [{ media: 'cash' as const, amount: total }]
      const sale = { order_id: id, staff_id: staff, total, payments }
      number = written(await terrace.receipts['db:receipts:create'](sale)).paper_number
    },
    () => {
      // One pizza, 100 of the 200 g of ham, and one Lunch go back.
      const items = [1, 2, 3].map((at) => ({ order_item_id: lines[at]!, qty: at === 2 ? 100 : 1 }))
      return terrace.receipts['db:receipts:refund']({ number, items, method: 'cash', staffId: staff })
    },
  ]
  const { id: variant_id, product_id } = office.shop.variants[0]!
  await order({ product_id: 'pizza-margherita' })
  await order({ product_id: 'pizza-margherita' })
  await order({
    product_id: HAM.id,
    product_name: 'Ham (200.000 g)',
    qty: 200,
    unit_price: 0.05,
    vat_rate: 6,
  })
  await order({ combo_id: 'combo-pranzo', product_name: 'Lunch', unit_price: 11 })
  await order({ product_id: 'cola', product_name: 'Cola', unit_price: 2.8 })
  await order({ product_id: String(product_id), variant_id, product_name: 'Large', unit_price: 6.5 })
  for (const [at, step] of steps.entries()) {
    if (edit?.before === at) {
      office.change(editAll)
      // Only one till fetches the change; the other goes on with the old articles, so the two
      // disagree from here on.
      await syncOnce(tills[edit.at]!.till)
    }
    // Some steps return nothing and others a result, so the check is only that none reports a
    // failure.
    expect(await step()).not.toMatchObject({ ok: false })
    // Both tills run on this clock, so what either has waiting for up to 3 seconds gets its turn
    // before the next step.
    await clock.advance(3000)
  }
  // Guest receipts are left out, so `cooked` holds only what was printed for kitchen and bar.
  const seen = {
    asked,
    cooked: tills.map(({ read }) => read().filter((paper) => !paper.startsWith('receipt'))),
    signed: tills.map(({ fdm }) => fdm.log.map(({ input }) => input.transaction)),
  }
  await Promise.all([...tills.flatMap(({ lan, fdm }) => [lan.stopServer(), fdm.close()]), office.close()])
  return seen
}

test('whatever the owner changes, and whichever till has heard of it: guests, cooks and modules get what was ordered', async () => {
  const wanted = await evening()
  // Half price applies to pizzas, ham and Large: 14 becomes 7, 200 × 0.05 = 10 becomes 5, and 6.5
  // becomes 3.25. With Lunch at 11 that makes 26.25; Cola was removed before paying.
  expect(wanted.asked).toEqual([26.25, 26.25])
  expect(wanted.signed.map((events) => events.length)).toEqual([2, 2])
  // Before step 1 the order has been fired but not yet altered; before step 4 it has been sent to
  // the module but not paid.
  for (const before of [1, 4])
    for (const at of [0, 1] as const)
      expect([before, at, await evening({ before, at })]).toEqual([before, at, wanted])
})
