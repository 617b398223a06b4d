/*
 * Runs typed and scanned codes, and quantities from the keypad, against a test shop with a real
 * cart, database and stock. Most checks read the cart as short texts of quantity, name and price,
 * together with the open dialogs or the last message. The tests change products through SQL, so
 * the catalogue has to be loaded again before a code is entered. Codes go through one queue, which
 * is why several scans may be started without waiting for each.
 */
import { receiptUploadRecord } from '@zoltpos/cloud-sync/receipts/receipt-record'
import { beforeEach, describe, expect, test, vi } from 'vitest'
import { receiptChannels } from '../../../backend/receipts/channels'
import { translator } from '../../shell/i18n/translator'
import { shell } from '../../shell/testing'
import { useAuthStore } from '../../state/auth'
import { useSupervisorStore } from '../../state/supervisor'
import { useToast } from '../../ui/toast'
import { addCombo, addDepartment, addWeightedProduct, takePendingQty, tapProduct } from '../cart/adding'
import { useCartStore } from '../cart/cart'
import { switchPriceList } from '../cart/repricing'
import { persistAllNewItems } from '../cart/saving'
import { reloadCatalog } from '../catalogue/catalogue-loading'
import { openDialog } from '../dialogs/open'
import { usePosScreenStore } from '../screen'
import { openDialogs, openRegister } from '../testing'
import { enterCode, scanCode } from './codes'
import { kpAppend, kpQty } from './keypad'

let shop: Awaited<ReturnType<typeof openRegister>>
const screen = usePosScreenStore
const said = () => useToast.getState().toast?.text

beforeEach(async () => {
  await translator.changeLanguage('en')
  shop = await openRegister({ modules: ['weighing', 'variants', 'retail_ui'] })
  // Products other than beer and bag get their own id as barcode, so "shirt" and "pizza" can be
  // entered as codes below.
  shop.run(
    "UPDATE products SET barcode = CASE id WHEN 'beer' THEN '5412345' WHEN 'bag' THEN '2811111' ELSE id END",
  )
  shop.run("UPDATE products SET sold_by_weight = 1 WHERE id = 'bag'")
  shop.run("UPDATE product_variants SET barcode = '7777777', price = 25")
  shop.run('UPDATE inventory SET qty = 0')
  await reloadCatalog()
  useCartStore.getState().startOrder(shop.orders['db:orders:create']({ type: 'counter' }).id)
})

describe('a code sells what a tap sells', () => {
  test.each([
    ['weighed goods are weighed', '2811111', [], ['weighing']],
    ['an article with sizes asks which', 'shirt', [], ['variants']],
    ['a size has its own price', '7777777', ['1 Shirt · L 25'], []],
    ['what the stock says is gone lies on the counter', 'pizza', ['1 Pizza 10'], []],
  ])('%s', async (_, code, lines, dialogs) => {
    await enterCode(code, 1)
    expect([shop.cart(), openDialogs()]).toEqual([lines, dialogs])
  })

  // The bag's code begins with 28 like a short coupon, and those are tried when the cart has
  // something in it. The article must be looked up before that, so the weighing dialog opens and
  // no coupon is asked about.
  test('also when it begins like a coupon, with something in the cart', async () => {
    await enterCode('5412345', 1)
    await enterCode('2811111', 1)
    expect([openDialogs(), shell.called('coupon:validate-cloud')]).toEqual([['weighing'], []])
  })
})

test('a label’s price that is typed by hand is a discount, a scanned one is the shop’s', async () => {
  useAuthStore.setState({ currentStaff: { id: 'ben', name: 'Ben', role: 'cashier' } })
  shell.settings['supervisor.actions'] = '["discount"]'
  const label = '980000015412345'
  const asked: string[] = []
  // Plays a supervisor who turns down each request. The typed label therefore rings up nothing,
  // and the scan after it must add no second entry to the list.
  const stop = useSupervisorStore.subscribe(({ pending, cancel }) => {
    if (!pending) return
    asked.push(pending.action)
    cancel()
  })
  await enterCode(label, 1)
  expect([shop.cart(), asked]).toEqual([[], ['discount']])
  await scanCode(label)
  stop()
  expect([shop.cart(), asked]).toEqual([['1 Beer 4'], ['discount']])
})

// Each row is the same 150 grams at 24.90 a kilogram, with quantity and price told in the
// product's own unit: 0.15 × 24.9, 1.5 × 2.49 and 150 × 0.0249 all make 3.735.
test.each([
  ['kg', 0.15, 24.9, '0.15 Bag (0.150 kg) 24.9'],
  ['hg', 1.5, 2.49, '1.5 Bag (1.500 hg) 2.49'],
  ['g', 150, 0.0249, '150 Bag (150.000 g) 0.0249'],
])(
  'a scale label counts in kilograms, also where the price is for one %s',
  async (unit, qty, price, line) => {
    shop.run("UPDATE products SET barcode = '1234', weight_unit = ?, price = ? WHERE id = 'bag'", unit, price)
    await reloadCatalog()
    screen.setState({ scaleMode: 'weight' })
    await scanCode('2001234001502')
    expect(shop.cart()).toEqual([line])
    expect(useCartStore.getState().total()).toBeCloseTo(3.74, 1)
    // A weighed line counts as one item, whatever its quantity: 150 grams are not 150 pieces.
    expect(useCartStore.getState().itemCount()).toBe(1)
    expect(shop.row('SELECT qty FROM order_items') ?? { qty }).toEqual({ qty })
  },
)

// A pack of 4 euros at 16 a kilogram weighs 4 / 16 = 0.25. Two packs take the stock from 10 to
// 9.5, and one that comes back makes it 9.75. The cart still counts packs, as two at 4.
test('packs that a scale has priced take their weight off the stock, and bring it back', async () => {
  shop.run("UPDATE products SET barcode = '1234', price = 16 WHERE id = 'bag'")
  shop.run("INSERT INTO inventory (id, product_id, qty) VALUES ('s', 'bag', 10)")
  await reloadCatalog()
  screen.setState({ scaleMode: 'price' })
  for (const _ of [1, 2]) await scanCode('2001234004008')
  expect(shop.cart()).toEqual(['2 Bag 4'])
  // The receipt is made for a stored order, so the lines have to be saved before it.
  await persistAllNewItems()
  const { orderId: order_id } = useCartStore.getState()
  const receipts = receiptChannels(shop.till)
  const stock = () => shop.row("SELECT qty FROM inventory WHERE product_id = 'bag'")?.qty
  await receipts['db:receipts:create']({
    order_id: order_id!,
    total: 8,
    payments: [{ media: 'cash', amount: 8 }],
  })
  const sold = stock()
  const [line] = shop.orders['db:orders:get'](order_id!).items
  await receipts['db:receipts:refund']({
    number: 1,
    method: 'cash',
    items: [{ order_item_id: line!.id, qty: 1 }],
  })
  expect([sold, stock()]).toEqual([9.5, 9.75])
  // The back office counts the same.
  const told = shop.till.db
    .prepare<{ id: string }>('SELECT id FROM receipts ORDER BY rowid')
    .all()
    .flatMap(({ id }) => receiptUploadRecord(shop.till, id, null).items)
  // The upload speaks in weight and price per kilogram, not in packs: 0.5 × 16 = 8 for the sale
  // and -0.25 × 16 = -4 for the refund.
  expect(told).toMatchObject([
    { qty: 0.5, unit_price: 16 },
    { qty: -0.25, unit_price: 16 },
  ])
})

test('what a scale has priced costs what stands on the pack, on every price list', async () => {
  shop.run(
    "UPDATE products SET barcode = '1234', price = 6.5, price_list2 = 6, sold_by_weight = 0 WHERE id = 'bag'",
  )
  await reloadCatalog()
  screen.setState({ scaleMode: 'price' })
  await scanCode('2001234004008')
  // The lists say 6 and 6.5 for the bag. Going to the second and back would show either price if
  // repricing touched the line.
  for (const list of [2, 1]) {
    switchPriceList(list)
    expect(shop.cart()).toEqual(['1 Bag 4'])
  }
})

describe('a reader', () => {
  test('is heard while the back office is asked about the code before', async () => {
    let answer = (_: unknown) => {}
    shell.answers['codes:resolve'] = () => new Promise((told) => (answer = told))
    const unknown = scanCode('123456')
    const known = [scanCode('5412345'), scanCode('5412345')]
    // Holds the answer back until the first code is really waiting for the back office. Both beers
    // are in the queue by then, and neither may be lost.
    await vi.waitFor(() => expect(screen.getState().cloudBusy).toBe(true))
    answer({ ok: false })
    await Promise.all([unknown, ...known])
    expect(shop.cart()).toEqual(['2 Beer 4'])
  })

  test('begins the next sale over the receipt of the last one', async () => {
    await enterCode('5412345', 1)
    const { orderId } = useCartStore.getState()
    // An open dialog normally refuses a scan. The receipt is the exception: the scan starts a new
    // order first, and the change of 16 is told after the article's own message so that it stays
    // readable.
    openDialog('receipt', {
      receipt: { id: 'r', receiptNumber: 1, total: 4, cash: true, change: 16, rtPrinted: false },
    })
    await scanCode('pizza')
    expect(said()).toMatch('Change: €16')
    await scanCode('5412345')
    expect([shop.cart(), openDialogs()]).toEqual([['1 Pizza 10', '1 Beer 4'], []])
    expect(useCartStore.getState().orderId).not.toBe(orderId)
  })

  // scanCode takes the pending 3 as soon as it is called, so a refused scan has to put it back for
  // the next article.
  test('is told when something else is open, and the quantity waits on', async () => {
    screen.setState({ pendingQty: 3 })
    openDialog('notes')
    await scanCode('5412345')
    expect([shop.cart(), said(), takePendingQty()]).toEqual([
      [],
      '5412345 was not rung up: first finish what is open',
      3,
    ])
  })
})

describe('a typed quantity', () => {
  test.each([
    [
      'a menu',
      () => addCombo({ id: 'lunch', name: 'Lunch', price: 12, vat_rate: 10 } as never),
      '4 Lunch 12',
    ],
    ['a department', () => addDepartment(screen.getState().categories[0]!, 2, 12), '4 Food 2'],
    ['pieces of one weight', () => addWeightedProduct(shop.product('bag'), 0.25), '1 Bag (1.000 kg) 1'],
  ])('belongs to the next thing that is rung up: %s', (_, ringUp, line) => {
    kpAppend('4')
    kpQty()
    ringUp()
    expect([shop.cart(), screen.getState().pendingQty]).toEqual([[line], null])
  })

  // If the digits 3 and 5 had stayed in the entry, the quantity key would now make 352 of them
  // instead of 2.
  test('has a key of its own: digits without it are forgotten with the next tap', async () => {
    kpAppend('3')
    await tapProduct(shop.product('beer'))
    kpAppend('5')
    addDepartment(screen.getState().categories[0]!, 2, 12)
    kpAppend('2')
    kpQty()
    expect([shop.cart(), screen.getState().pendingQty]).toEqual([['1 Beer 4', '1 Food 2'], 2])
  })

  // A reader's digits can land in the entry. Such a number is over the limit for a quantity, so
  // the entry is emptied as well and can't run into the next digits.
  test('is no barcode', () => {
    kpAppend('5410041001204')
    kpQty()
    expect([screen.getState().pendingQty, screen.getState().entry, said()]).toEqual([
      null,
      '',
      'Invalid quantity.',
    ])
  })
})
