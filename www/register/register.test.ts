/*
 * Runs the register's cart, orders, quantities, kitchen and prices against a test shop that
 * answers the 'db:' calls and can be queried with SQL. Many tests compare two views of the same
 * goods: shop.cart() is what the cashier sees, shop.stored() what the order holds, both written as
 * quantity, name and unit price. Taps change the cart first and are written behind it, so a test
 * awaits settled() before it looks at the order. To test what happens in between, shop.slow()
 * holds back the answer to one call until the function it returns is called.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { shell } from '../shell/testing'
import { useAuthStore } from '../state/auth'
import { useConfigStore } from '../state/config'
import { useVoidReasonStore } from '../state/void-reasons'
import { useToast } from '../ui/toast'
import { addAvoirLine, addLine, addProduct, addProductDirect, addWeightedProduct } from './cart/adding'
import { currentBill, reductionsOf } from './cart/bill'
import { useCartStore } from './cart/cart'
import { changeQty, weighAgain } from './cart/quantities'
import { switchPriceList } from './cart/repricing'
import { persistAllNewItems } from './cart/saving'
import { reloadCatalog } from './catalogue/catalogue-loading'
import { tryMarkdownBarcode, tryScaleBarcode } from './codes/price-labels'
import { dialogData, openDialog } from './dialogs/open'
import { fireSuite, sendComanda } from './kitchen'
import { leavePos, leaveReceipt } from './leaving'
import { openPayment, reloadCart } from './order'
import { isAvoirLine } from './sale'
import { usePosScreenStore } from './screen'
import { openDialogs, openRegister } from './testing'
import { prepareVisit } from './visit'

type Shop = Awaited<ReturnType<typeof openRegister>>

let shop: Shop
/**
 * Reads the store anew on each call. A state kept in a variable would be a snapshot and miss later
 * changes.
 */
const cart = () => useCartStore.getState()
const screen = usePosScreenStore
/**
 * Gives the line as it is at this moment. A test that keeps the result holds an old copy, which
 * some tests on quantities do on purpose.
 */
const line = (at = 0) => cart().items[at]!
const tap = (id: string) => addProduct(shop.product(id))
/**
 * Resolves once the waiting lines are written, and rejects when writing one fails, as the test
 * with the lost answer shows.
 */
const settled = () => persistAllNewItems()

// The shop is new for each test, but the toast store is shared by the module, so an old message
// has to be cleared by hand.
beforeEach(async () => {
  shop = await openRegister()
  useToast.setState({ toast: null })
})
afterEach(() => vi.useRealTimers())

describe('ringing up', () => {
  test('an article is in the cart before anybody answers, and in the order behind it', async () => {
    const order = shop.openTable('t4')
    const answer = shop.slow('db:order-items:add')
    // Neither tap is awaited, because the answer is still held back. The cart must show both units
    // before the order has any.
    void tap('pizza')
    void tap('pizza')
    expect(shop.cart()).toEqual(['2 Pizza 10'])
    answer()
    await settled()
    // The line is written but still 'pending', meaning not sent to the kitchen, so the next tap
    // may raise it to 3 instead of starting another.
    expect([shop.stored(order), line().status]).toEqual([['2 Pizza 10'], 'pending'])
    void tap('pizza')
    await settled()
    expect(shop.stored(order)).toEqual(['3 Pizza 10'])
  })

  test('another course, a note or a dish in the kitchen begins a new line', async () => {
    shop.openTable('t4')
    await tap('pizza')
    screen.setState({ defaultCourse: 2 })
    await tap('pizza')
    // The third tap is for course 2 as well, so the line with the note is the one it could have
    // joined. The note is what keeps them apart.
    cart().setItemNotes(line(1).id, 'Sans sel')
    await tap('pizza')
    expect(shop.cart()).toEqual(['1 Pizza 10', '1 Pizza 10', '1 Pizza 10'])
  })

  test('what changes while a line is being written reaches the order', async () => {
    const order = shop.openTable('t4')
    const answer = shop.slow('db:order-items:add')
    void tap('pizza')
    void tap('beer')
    // Gives the started writing one turn, so that the edits below come while the answer is still
    // outstanding.
    await Promise.resolve()
    // 150 percent is more than a line can lose: the order must end up with 100.
    cart().setItemDiscount(line().id, 'percent', 150)
    cart().setItemPrice(line().id, 8)
    cart().removeItem(line(1).id)
    answer()
    await settled()
    expect(shop.stored(order)).toEqual(['1 Pizza 8'])
    expect(shop.row('SELECT discount_type, discount_value FROM order_items')).toEqual({
      discount_type: 'percent',
      discount_value: 100,
    })
  })

  test('a line taken off while it is being written leaves the order again', async () => {
    const order = shop.openTable('t4')
    const answer = shop.slow('db:order-items:add')
    void tap('pizza')
    // The removal has to come after the call has gone out. Before that, the line could simply be
    // dropped without the order ever knowing of it.
    await vi.waitFor(() => expect(shell.called('db:order-items:add')).toHaveLength(1))
    cart().removeItem(line().id)
    answer()
    await settled()
    expect(shop.stored(order)).toEqual([])
  })

  test('a line whose answer got lost is neither doubled nor left behind', async () => {
    const order = shop.openTable('t4')
    const add = shop.orders['db:order-items:add']
    // The real handler stores the line and only then the call fails, so the order has a line of
    // which the cart got no confirmation. Writing it again blindly would double it.
    shell.answers['db:order-items:add'] = (line: Parameters<typeof add>[0]) => {
      add(line)
      throw new Error('line dropped')
    }
    vi.spyOn(console, 'error').mockImplementation(() => {})
    await tap('pizza')
    await tap('beer')
    await expect(settled()).rejects.toThrow('line dropped')
    await tap('pizza')
    shell.answers['db:order-items:add'] = add
    // Calls work again from here. The beer goes to 0 and must vanish from the order too, while
    // both pizza taps end as one line of 2.
    await changeQty(line(1), 0)
    await settled()
    expect([shop.cart(), shop.stored(order)]).toEqual([['2 Pizza 10'], ['2 Pizza 10']])
    vi.restoreAllMocks()
  })

  test('the waiting quantity is for one article, and waits for its variant', async () => {
    // Replaces the shop from beforeEach, since the variants module has to be on from the start.
    shop = await openRegister({ modules: ['variants'] })
    const order = shop.openTable('t4')
    screen.setState({ pendingQty: 3, defaultCourse: 4 })
    await tap('shirt')
    // Opening the picker must not use up the waiting quantity. It is still 3 here, goes to the
    // shirt once its variant is chosen, and the pizza after it is a single one.
    const { pendingQty } = screen.getState()
    const picker = dialogData('variants')
    expect([picker?.variants.map(({ name }) => name), pendingQty]).toEqual([['L'], 3])
    addProductDirect(picker!.product, picker!.variants[0])
    await tap('pizza')
    await settled()
    expect(shop.stored(order)).toEqual(['3 Shirt · L 20', '1 Pizza 10'])
    // Selling three takes three from the stock of the variant, which leaves 7.
    expect(shop.row('SELECT stock_qty FROM product_variants')).toEqual({ stock_qty: 7 })
  })

  test('in return mode everything comes back as credit, weighed goods too', async () => {
    shop.openTable('t4')
    screen.setState({ refundMode: true, scaleMode: 'price' })
    shop.run("UPDATE products SET barcode = '01234' WHERE id = 'beer'")
    await reloadCatalog()
    await tap('pizza')
    addWeightedProduct(shop.product('bag'), 0.35)
    // The scanned code contains the 01234 that the beer was given above. In price mode it yields a
    // line of 1.5, which return mode turns negative.
    expect(await tryScaleBarcode('2101234001509')).toBe(true)
    expect(shop.cart()).toEqual([
      '1 RETOUR — Pizza -10',
      '0.35 RETOUR — Bag (0.350 kg) -1',
      '1 RETOUR — Beer -1.5',
    ])
    await settled()
    prepareVisit()
    // Reads the lines back from the order, to prove that they are still known as credit after
    // being stored and not just while they are in the cart.
    await reloadCart('test')
    expect(cart().items.every(isAvoirLine)).toBe(true)
    // Nothing is charged for a bill that they lower.
    await openPayment()
    expect(openDialogs()).toEqual([])
  })

  // What counts is the stock left after the tap. 7 − 6 leaves 1, above the minimum of 0, so
  // nothing is said; 5 − 6 is below zero, so the article is out of stock; 10 − 7 leaves 3, which
  // reaches the minimum of 3 and is announced; 5 − 5 leaves 0, under the minimum of 2.
  test.each([
    { stock: 7, min: 0, inCart: 5, says: null },
    { stock: 5, min: 0, inCart: 5, says: '« Pizza » est en rupture de stock' },
    { stock: 10, min: 3, inCart: 6, says: 'Il reste 3 de « Pizza »' },
    { stock: 5, min: 2, inCart: 4, says: 'Il reste 0 de « Pizza »' },
  ])('one more of a stock of $stock with $inCart in the cart', async ({ stock, min, inCart, says }) => {
    shop.openTable('t4')
    addLine({
      product_id: 'pizza',
      product_name: 'Pizza',
      qty: inCart,
      unit_price: 10,
      vat_rate: 12,
    })
    screen.setState({ stock: new Map([['pizza', stock]]), stockMin: new Map([['pizza', min]]) })
    await tap('pizza')
    expect(useToast.getState().toast?.text ?? null).toBe(says)
  })
})

describe('whose lines they are', () => {
  test("a line that isn't written yet stays with its table when another one is opened", async () => {
    const four = shop.openTable('t4')
    const answer = shop.slow('db:order-items:add')
    void tap('pizza')
    // Table 5 opens while the pizza for table 4 is still being written. The pizza has to keep the
    // order it was tapped for, not take the one open when the answer comes.
    const five = shop.openTable('t5')
    void tap('beer')
    answer()
    await settled()
    expect([shop.stored(four), shop.stored(five)]).toEqual([['1 Pizza 10'], ['1 Beer 4']])
    // Lines of a table that was left wait in left until they are written. An empty list shows that
    // nothing is stuck there.
    expect([shop.cart(), cart().left]).toEqual([['1 Beer 4'], []])
  })

  test('what was rung up before there was an order gets a counter order, not the next table', async () => {
    // No order is open at this tap, so the line has no owner yet when table 5 is opened.
    void tap('pizza')
    const five = shop.openTable('t5')
    await settled()
    const [counter] = shop.orders['db:orders:list']({ type: 'counter' })
    expect([shop.stored(five), shop.stored(counter!.id)]).toEqual([[], ['1 Pizza 10']])
  })

  test("at the counter, goods that a paid order refuses are the next customer's", async () => {
    const { id } = shop.orders['db:orders:create']({ type: 'counter' })
    cart().startOrder(id)
    await tap('pizza')
    await settled()
    // Closes the order behind the cart's back, as a payment elsewhere would. The cart still points
    // to it, and the next line is refused.
    shop.run("UPDATE orders SET status = 'closed' WHERE id = ?", id)
    await tap('beer')
    await tap('shirt')
    await settled()
    expect([shop.cart(), shop.stored(id)]).toEqual([['1 Beer 4', '1 Shirt 20'], ['1 Pizza 10']])
    // The id is read again after settling, because the refused goods have moved to a new order and
    // the cart with them. Both go into the same one.
    expect(shop.stored(cart().orderId!)).toEqual(['1 Beer 4', '1 Shirt 20'])
  })

  test('a line for a table whose order is gone is given up, and said so', async () => {
    const order = shop.openTable('t4')
    shop.run('DELETE FROM orders WHERE id = ?', order)
    void tap('pizza')
    // The pizza is still unwritten when the table is left. Unlike at the counter, it may not move
    // to another order: it belonged to that table, so it is dropped and the cashier told.
    cart().leaveOrder()
    await settled()
    expect([cart().left, useToast.getState().toast?.text]).toEqual([
      [],
      "« Pizza » n'a pas été ajouté : son addition est close.",
    ])
  })

  test('an order that cannot be read leaves the cart alone and keeps the payment closed', async () => {
    shop.openTable('t4')
    await tap('pizza')
    await settled()
    // This answer has an empty list of lines but nothing else of an order. Taken for a real one,
    // it would empty the cart.
    shell.answers['db:orders:get'] = () => ({ items: [] })
    vi.spyOn(console, 'error').mockImplementationOnce(() => {})
    await openPayment()
    expect([shop.cart(), openDialogs()]).toEqual([['1 Pizza 10'], []])
    expect(useToast.getState().toast?.kind).toBe('err')
  })

  test('a late answer is not for the order that is open by then', async () => {
    shop.openTable('t4')
    await tap('pizza')
    await settled()
    const answer = shop.slow('db:orders:get')
    // Not awaited: it is waiting for the lines of table 4 when table 5 opens. Its answer must then
    // neither fill the cart nor open a payment for the wrong order.
    const payment = openPayment()
    const five = shop.openTable('t5')
    answer()
    await payment
    expect([cart().orderId, shop.cart(), openDialogs()]).toEqual([five, [], []])
  })

  test('after a counter sale the next one begins, whatever the shop starts its day with', async () => {
    useConfigStore.setState({ flags: new Set(['module.takeaway']) })
    const leave = shop.enter()
    // Entering without a table creates or finds an order asynchronously, so its id is not there
    // right after enter().
    await vi.waitFor(() => expect(cart().orderId).toBeTruthy())
    const { orderId } = cart()
    screen.setState({ isCounterSale: true, pendingQty: 3 })
    leaveReceipt()
    await vi.waitFor(() => expect(cart().orderId).toBeTruthy())
    // A new order id and no navigation: after a counter sale the cashier stays on the register.
    expect([cart().orderId === orderId, shop.visited]).toEqual([false, []])
    // What was chosen for the guest before is not for this one.
    expect(screen.getState()).toMatchObject({ pendingQty: null, defaultCourse: 1 })
    screen.setState({ isCounterSale: false })
    leaveReceipt()
    // The same call without a counter sale lets go of the order and leads to the start page.
    expect([cart().orderId, shop.visited]).toEqual([null, ['/']])
    leave()
  })

  test('back cancels an order only when it really has no lines', async () => {
    const order = shop.openTable('t4')
    // Put straight into the order, so the cart knows nothing of the soup. Leaving has to ask the
    // order whether it is empty, or it would cancel one that has goods.
    shop.orders['db:order-items:add']({ order_id: order, product_name: 'Soup', unit_price: 5 })
    await leavePos()
    expect(shop.row('SELECT status FROM orders WHERE id = ?', order)).toEqual({ status: 'open' })
    const empty = shop.openTable('t5')
    await leavePos()
    expect(shop.row('SELECT status FROM orders WHERE id = ?', empty)).toEqual({ status: 'cancelled' })
  })
})

describe('opening the register', () => {
  // One complete stay at the register: enter, wait until there is an order and an order has been
  // read, finish writing, then leave.
  const visit = async () => {
    const leave = shop.enter()
    await vi.waitFor(() => expect(cart().orderId && shell.called('db:orders:get').length).toBeTruthy())
    await settled()
    leave()
  }

  test('the counter has one order, however often somebody comes back, and never the one of a kiosk', async () => {
    shop.orders['db:orders:create']({ type: 'counter', origin: { source: 'kiosk', kiosk: '1' } })
    // Enters and leaves in the same breath, before any answer can arrive. This must not leave an
    // extra order behind.
    shop.enter()()
    await visit()
    const { orderId } = cart()
    // Forgets the order in the cart only. The next visit has to find it again among the open ones.
    cart().clearOrder()
    await visit()
    // Two counter orders in total: the kiosk's and the one that was used in both visits.
    expect([cart().orderId, shop.orders['db:orders:list']({ type: 'counter' }).length]).toEqual([orderId, 2])
  })

  test("whoever comes back from a waiting guest's order rings up the next customer's", async () => {
    const { id } = shop.orders['db:orders:create']({ type: 'takeaway', customer_name: 'Kiosk 7' })
    // Starts from a guest's takeaway order. After two visits the open order has to be one of the
    // counter, without that guest's name.
    cart().setOrder(id)
    await visit()
    await visit()
    expect(shop.orders['db:orders:get'](cart().orderId!)).toMatchObject({
      type: 'counter',
      customer_name: null,
    })
  })

  test("what is tapped while the table's lines are read joins them", async () => {
    const order = shop.openTable('t4')
    shop.orders['db:order-items:add']({ order_id: order, product_name: 'Soup', unit_price: 5 })
    const answer = shop.slow('db:orders:get')
    const leave = shop.enter()
    // The tap must fall between the question and its answer. The lines that are read then have to
    // be merged with the cart, since replacing it would lose the beer.
    await vi.waitFor(() => expect(shell.called('db:orders:get')).toHaveLength(1))
    void tap('beer')
    answer()
    await settled()
    expect([shop.cart(), shop.stored(order)]).toEqual([
      ['1 Soup 5', '1 Beer 4'],
      ['1 Soup 5', '1 Beer 4'],
    ])
    leave()
  })

  test("the payment waits until the table's lines are there", async () => {
    const order = shop.openTable('t4')
    shop.orders['db:order-items:add']({ order_id: order, product_name: 'Soup', unit_price: 5 })
    const answer = shop.slow('db:orders:get')
    const leave = shop.enter()
    // Called while the lines are still on their way, so awaiting it here would block the test. It
    // may not open with an amount that lacks the soup.
    const payment = openPayment()
    await tap('beer')
    expect(openDialogs()).toEqual([])
    answer()
    await payment
    // 5 for the soup that was read and 4 for the beer tapped meanwhile.
    expect([openDialogs(), currentBill().amountDue]).toEqual([['payment'], 9])
    leave()
  })

  test('a setting that changes during a visit counts at once', async () => {
    const leave = shop.enter()
    // The setting is stored as text and arrives in the screen's state as a number. The event names
    // which settings changed.
    shell.settings.cash_rounding = '0.05'
    shell.emit('settings:changed', ['cash_rounding'])
    await vi.waitFor(() => expect(usePosScreenStore.getState().cashRounding).toBe(0.05))
    leave()
  })

  test('a manager who becomes a cashier while editing articles sells them again', async () => {
    const leave = shop.enter()
    screen.setState({ editMode: true, selectMode: true })
    openDialog('product', { product: 'new' })
    // Changing who is logged in is enough. Both editing modes end and the open article dialog
    // closes, without any action by the cashier.
    useAuthStore.setState({ currentStaff: { id: 'ada', name: 'Ada', role: 'cashier' } })
    expect([screen.getState(), openDialogs()]).toMatchObject([{ editMode: false, selectMode: false }, []])
    leave()
  })

  test('whoever has done editing sells again, also with articles chosen to be deleted', () => {
    const leave = shop.enter()
    screen.setState({ editMode: true, selectMode: true, selectedProductIds: new Set(['beer']) })
    // Only editMode is switched off. During a visit the selection mode and the chosen articles
    // have to follow, or later taps would still select instead of sell.
    screen.setState({ editMode: false })
    expect(screen.getState()).toMatchObject({ selectMode: false, selectedProductIds: new Set() })
    leave()
  })

  test('a table whose order has ended leads back to the tables, not to the order of the counter', async () => {
    const order = shop.openTable('t4')
    shop.run("UPDATE orders SET status = 'closed' WHERE id = ?", order)
    // An open counter order that the register could pick up by mistake. The test shows that it is
    // left alone and the cashier goes back to the tables.
    shop.orders['db:orders:create']({ type: 'counter' })
    const leave = shop.enter()
    await vi.waitFor(() => expect([cart().orderId, shop.visited]).toEqual([null, ['/']]))
    leave()
  })

  test('a paid order that nobody closed is closed now; guests at a table go on with their bill', async () => {
    const order = shop.openTable('t4')
    await tap('pizza')
    await settled()
    shop.run(
      `INSERT INTO receipts (id, order_id, receipt_number, payment_method, total, vat_breakdown)
       VALUES ('r', ?, 1, 'cash', 10, '{}')`,
      order,
    )
    // Together with the receipt above this makes the order fully paid while it is still open.
    shop.run('UPDATE orders SET paid_amount = 10')
    const leave = shop.enter()
    await vi.waitFor(() => expect(screen.getState().orderMeta.paid_amount).toBe(10))
    // With a table the order stays open and nothing is due, so guests can go on ordering.
    expect([cart().orderId, currentBill().amountDue]).toEqual([order, 0])
    leave()
    cart().setOrder(order)
    // Taking the table away is the only difference from the first visit. Now the paid order is
    // closed on entry and the cart gets another one.
    shop.run('UPDATE orders SET table_id = NULL')
    await visit()
    await vi.waitFor(() => expect([cart().orderId === order, shop.cart()]).toEqual([false, []]))
    expect(shop.row('SELECT status FROM orders WHERE id = ?', order)).toEqual({ status: 'closed' })
  })

  test('a delivery takes its price list, and the order remembers it', async () => {
    shop = await openRegister({ modules: ['pricelists'] })
    // The order begins with price list 0. Entering sets 3 in the cart first and writes it to the
    // order after that, which is why the test waits for each.
    const { id } = shop.orders['db:orders:create']({ type: 'delivery', price_list: 0 })
    cart().setOrder(id)
    const leave = shop.enter()
    await vi.waitFor(() => expect(cart().priceList).toBe(3))
    await vi.waitFor(() =>
      expect(shop.row('SELECT price_list FROM orders WHERE id = ?', id)).toEqual({ price_list: 3 }),
    )
    leave()
  })
})

describe('quantities', () => {
  // Leaves one line with this quantity at table 4, already written. A waiting quantity is used so
  // that a single tap gives the whole amount.
  const rungUp = async (id: string, qty: number) => {
    const order = shop.openTable('t4')
    screen.setState({ pendingQty: qty })
    await tap(id)
    await settled()
    return order
  }

  test('two quick taps are two units, up and down', async () => {
    const order = await rungUp('beer', 5)
    // Keeps the line as it looked with 5 units, like a button that was not redrawn yet. changeQty
    // has to take the difference from it: 6 is one more each time, so two taps make 7. Later 4, 4
    // and 6 are one less, one less and one more, which gives 6.
    const shown = line()
    void changeQty(shown, 6)
    void changeQty(shown, 6)
    expect(shop.cart()).toEqual(['7 Beer 4'])
    await Promise.all([changeQty(shown, 4), changeQty(shown, 4), changeQty(shown, 6)])
    await settled()
    expect([shop.cart(), shop.stored(order)]).toEqual([['6 Beer 4'], ['6 Beer 4']])
  })

  test('a unit added while the line is being removed stays', async () => {
    const order = await rungUp('beer', 1)
    const answer = shop.slow('db:order-items:remove')
    const removal = changeQty(line(), 0)
    // The removal is under way in the order when the new tap comes, so the tapped unit must not
    // disappear with the old line.
    await vi.waitFor(() => expect(shell.called('db:order-items:remove')).toHaveLength(1))
    void tap('beer')
    answer()
    await removal
    await settled()
    expect([shop.cart(), shop.stored(order)]).toEqual([['1 Beer 4'], ['1 Beer 4']])
  })

  test('a unit comes off its own table, also when the cashier is at the next one by then', async () => {
    const order = await rungUp('beer', 3)
    // Taking off some of the units is written as a correction. Holding its answer lets the cashier
    // reach table 5 before the unit is off.
    const answer = shop.slow('db:order-corrections:add')
    const removal = changeQty(line(), 2)
    const five = shop.openTable('t5')
    await tap('beer')
    answer()
    await removal
    await settled()
    expect([shop.stored(order), shop.stored(five)]).toEqual([['2 Beer 4'], ['1 Beer 4']])
  })

  test('a unit comes off also when the cashier is back at the table before its lines are', async () => {
    const order = await rungUp('beer', 3)
    const removal = changeQty(line(), 2)
    // The cart returns to the same order, but its lines have not been read again. The removal
    // cannot count on finding its line in the cart.
    cart().leaveOrder()
    cart().setOrder(order, 't4')
    await removal
    await settled()
    expect(shop.stored(order)).toEqual(['2 Beer 4'])
  })

  test('a dish of which the kitchen has a part comes off with one question', async () => {
    const order = await rungUp('beer', 2)
    // Both beers go to the kitchen, so the third, tapped afterwards, is stored as a line of its
    // own.
    await shop.orders['db:orders:fire-all'](order)
    await reloadCart('test')
    await tap('beer')
    await settled()
    expect(shop.stored(order)).toEqual(['2 Beer 4', '1 Beer 4'])
    const asked: unknown[] = []
    // Stands in for the cashier and answers each question at once. The store also notifies when
    // nothing is pending, which has to be passed over.
    const stop = useVoidReasonStore.subscribe(({ pending, submit }) => {
      if (!pending) return
      asked.push([pending.amount, pending.sentToKitchen])
      submit('Returned', true)
    })
    await changeQty(line(), 0)
    stop()
    await settled()
    // Two units of 4 go, so one question is asked, about 8. They are recorded separately, because
    // only one of them counts as returned from the kitchen.
    expect([asked, shop.stored(order)]).toEqual([[[8, true]], ['1 Beer 4']])
    expect(shell.called('cancellation:record').map(([record]) => record)).toMatchObject([
      { amount: 4, kitchen_return: false },
      { amount: 4, kitchen_return: true },
    ])
  })

  test('a dish takes its add-ons along', async () => {
    const order = await rungUp('beer', 1)
    for (const name of ['+ Egg', '+ Ham'])
      cart().appendItem({
        product_name: name,
        qty: 1,
        unit_price: 1,
        vat_rate: 12,
        parent_item_id: line().db_id,
      })
    await settled()
    cart().appendItem({
      product_name: '+ Oil',
      qty: 1,
      unit_price: 1,
      vat_rate: 12,
      parent_item_id: line().db_id,
    })
    // Egg and ham are stored by now, the oil is not. The dish has to take both kinds along, each
    // with its own record.
    await changeQty(line(), 0)
    await settled()
    expect([shop.cart(), shop.stored(order)]).toEqual([[], []])
    expect(shell.called('cancellation:record').map(([record]) => record)).toMatchObject([
      { product_name: 'Beer', amount: 4 },
      { product_name: '+ Egg', amount: 1 },
      { product_name: '+ Ham', amount: 1 },
      { product_name: '+ Oil', amount: 1 },
    ])
  })

  test('weighed goods are weighed again or removed, never counted', async () => {
    const order = shop.openTable('t4')
    // Two equal weighings stay two lines, since each stands for one thing put on the scale.
    for (const weight of [1, 1]) addWeightedProduct(shop.product('bag'), weight)
    expect(shop.cart()).toEqual(['1 Bag (1.000 kg) 1', '1 Bag (1.000 kg) 1'])
    // One more makes no sense for a weight, so this opens the scale for that line instead of
    // changing it.
    await changeQty(line(), 2)
    expect(dialogData('weighing')).toMatchObject({ product: { id: 'bag' }, line: { id: line().id } })
    await weighAgain(line(), 1.25)
    // A smaller amount is not taken as a new weight: the whole second line goes.
    await changeQty(line(1), 0.5)
    await settled()
    expect([shop.cart(), shop.stored(order)]).toEqual([['1.25 Bag (1.250 kg) 1'], ['1.25 Bag (1.250 kg) 1']])
  })

  test('the lines of a cart add up to its total, as on paper', async () => {
    shop.run("UPDATE products SET price = 31.9, sold_by_weight = 1 WHERE id = 'bag'")
    await reloadCatalog()
    shop.openTable('t4')
    for (const weight of [0.35, 0.35, 0.35]) addWeightedProduct(shop.product('bag'), weight)
    const { billTotal, costOf } = currentBill()
    // 0.35 × 31.9 is 11.165. Rounded one by one, three lines of 11.17 would make 33.51, so the
    // cents are spread: 11.17 + 11.16 + 11.16 = 33.49.
    expect([billTotal, ...cart().items.map((each) => costOf(each).net)]).toEqual([33.49, 11.17, 11.16, 11.16])
    const discount = { discount_type: 'percent', discount_value: 10 } as const
    screen.setState(({ orderMeta }) => ({ orderMeta: { ...orderMeta, ...discount } }))
    const { bill } = currentBill()
    // The reduction is what is missing between the two printed amounts: 33.49 − 30.15 = 3.34.
    expect([bill.due, reductionsOf(bill)]).toEqual([30.15, [{ name: 'pos.discount_applied', amount: 3.34 }]])
  })

  test('an article below zero is money for what came back, on every price list', async () => {
    shop.run("UPDATE products SET name = 'Returned cup', price = -2 WHERE id = 'beer'")
    await reloadCatalog()
    shop.openTable('t4')
    await tap('pizza')
    await tap('beer')
    await tap('beer')
    switchPriceList(2)
    await settled()
    prepareVisit()
    await reloadCart('test')
    // 10 less twice 2 is 6. The cup still costs −2 after the change of price list and after being
    // read back.
    expect([shop.cart(), currentBill().bill.due]).toEqual([['1 Pizza 10', '2 Returned cup -2'], 6])
    await openPayment()
    expect(openDialogs()).toEqual(['payment'])
    cart().takeOff(line().id)
    // Without the pizza only the cups are left. The bill does not go below zero; the 4 appear as
    // owed to the guest instead.
    expect(currentBill().bill).toMatchObject({ due: 0, owed: 4 })
  })

  test('bottles are counted, whatever volume is in their name', async () => {
    // The name ends like that of a weighed line. The article is still sold by the piece, so no
    // scale may open.
    shop.run("UPDATE products SET name = 'Chianti Classico (0.750 l)' WHERE id = 'beer'")
    await reloadCatalog()
    shop.openTable('t4')
    for (let bottles = 0; bottles < 3; bottles++) await tap('beer')
    await changeQty(line(), 4)
    expect([shop.cart(), openDialogs()]).toEqual([['4 Chianti Classico (0.750 l) 4'], []])
  })

  test('every unit keeps the price of its sticker', async () => {
    shop.run("UPDATE products SET barcode = '5412345' WHERE id = 'beer'")
    await reloadCatalog()
    shop.openTable('t4')
    expect(await tryMarkdownBarcode('980002505412345', 2)).toBe(true)
    await changeQty(line(), 3)
    // 3 × 2.5 from the sticker. unit_price remains the article's own 4, so the lower price is kept
    // beside it and not in its place.
    expect([cart().total(), line().unit_price]).toEqual([7.5, 4])
    await changeQty(line(), 1)
    await settled()
    expect(shop.row('SELECT total FROM orders')).toEqual({ total: 2.5 })
  })

  test('a sticker keeps its price when that of the article changes', async () => {
    shop.run("UPDATE products SET barcode = '5412345', price_list2 = 2 WHERE id = 'beer'")
    await reloadCatalog()
    shop.openTable('t4')
    await tryMarkdownBarcode('980002505412345', 2)
    // Two units. On list 2 the article costs 2, less than the sticker's 2.5, so the total is 4;
    // back on list 1 the sticker counts again and gives 5. A later article price of 6 shows in
    // unit_price but leaves the total at 5.
    const totals = [2, 1].map((list) => {
      switchPriceList(list)
      return cart().total()
    })
    shop.run("UPDATE products SET price = 6 WHERE id = 'beer'")
    await reloadCatalog()
    expect([...totals, cart().total(), line().unit_price]).toEqual([4, 5, 5, 6])
  })

  test('taking off tells the back office and the removal log', async () => {
    const order = await rungUp('beer', 3)
    await changeQty(line(), 2)
    // One unit of 4 came off. Nothing had gone to the kitchen, so no reason was asked for and none
    // is recorded.
    expect(shell.called('cancellation:record')[0]).toMatchObject([
      { cashier_id: 'ada', product_name: 'Beer', amount: 4, reason: null, kitchen_return: false },
    ])
    expect(shop.row('SELECT qty, unit_price FROM order_removed_items WHERE order_id = ?', order)).toEqual({
      qty: 1,
      unit_price: 4,
    })
  })

  test('what the kitchen has needs a reason, and stays when nobody gives one', async () => {
    const order = await rungUp('beer', 2)
    await sendComanda()
    // Sending leaves the table, so the order has to be opened and read again before its line can
    // be taken off.
    cart().setOrder(order, 't4')
    await reloadCart('test')
    const removal = changeQty(line(), 0)
    await vi.waitFor(() => expect(useVoidReasonStore.getState().pending?.sentToKitchen).toBe(true))
    // Closing the question without a reason is a refusal: the order keeps both beers and nothing
    // is recorded.
    useVoidReasonStore.getState().cancel()
    await removal
    expect([shop.stored(order), shell.called('cancellation:record')]).toEqual([['2 Beer 4'], []])
  })

  // Not each line may change freely. Returned bottles can go down or off but not up, a credit note
  // and a bottle voucher cannot be taken off, and a gift card cannot be doubled. An article that
  // comes back may be raised like a normal one. left is the number of items afterwards.
  test.each([
    {
      goods: { product_name: 'VIDANGE Beer', bottles: 'returned', unit_price: -0.3, qty: 2 },
      to: 3,
      left: 2,
    },
    {
      goods: { product_name: 'VIDANGE Beer', bottles: 'returned', unit_price: -0.3, qty: 2 },
      to: 1,
      left: 1,
    },
    {
      goods: { product_name: 'BON À AVOIR A1B2', credit_note: 'A1B2', unit_price: -5, qty: 1 },
      to: 0,
      left: 1,
    },
    { goods: { product_name: 'VIDANGE', bottles: 'voucher', unit_price: -5, qty: 1 }, to: 0, left: 1 },
    { goods: { product_name: 'VIDANGE', bottles: 'returned', unit_price: -5, qty: 1 }, to: 0, left: 0 },
    {
      goods: { product_name: 'Carte cadeau 2912', unit_price: 20, qty: 1, gift_card_code: '291234' },
      to: 2,
      left: 1,
    },
    { goods: { product_id: 'beer', product_name: 'RETOUR — Beer', unit_price: -4, qty: 1 }, to: 2, left: 2 },
  ])('$goods.product_name from $goods.qty to $to', async ({ goods, to, left }) => {
    shop.openTable('t4')
    addLine({ vat_rate: 0, ...goods })
    await settled()
    await changeQty(line(), to)
    expect(cart().itemCount()).toBe(left)
  })
})

describe('the kitchen', () => {
  test('a counter order stays, and says so once something left', async () => {
    cart().startOrder(shop.orders['db:orders:create']({ type: 'counter' }).id)
    await sendComanda()
    // Nothing had been rung up, so nothing was sent and no message may claim it.
    expect(useToast.getState().toast).toBeNull()
    await tap('pizza')
    await sendComanda()
    expect([line().status, useToast.getState().toast?.kind]).toEqual(['sent', 'ok'])
    // Everything has been sent already. A further call offers to send a course again, with the one
    // that went out chosen beforehand.
    await sendComanda()
    expect(dialogData('resend')).toEqual({
      options: [{ course: 1, count: 1, label: 'Entrées' }],
      preselected: [1],
    })
  })

  test('a table order leaves the register with everything that was rung up', async () => {
    const order = shop.openTable('t4')
    await tap('pizza')
    const answer = shop.slow('db:orders:fire-all')
    const sending = sendComanda()
    await vi.waitFor(() => expect(shell.called('db:orders:fire-all')).toHaveLength(1))
    // Tapped while the kitchen order is under way, too late to be part of it. The register still
    // leaves the table, and the beer has to reach the order all the same.
    void tap('beer')
    answer()
    await sending
    await settled()
    expect([cart().orderId, shop.stored(order)]).toEqual([null, ['1 Pizza 10', '1 Beer 4']])
  })

  test('course by course: the first ones leave, later ones are called', async () => {
    const order = shop.openTable('t4')
    // In this mode sending lets only the first course go. The pizza of course 3 stays pending
    // until fireSuite(3) calls it.
    screen.setState({ suiteMode: true })
    await tap('beer')
    screen.setState({ defaultCourse: 3 })
    await tap('pizza')
    await sendComanda()
    cart().setOrder(order, 't4')
    await reloadCart('test')
    expect(cart().items.map((one) => one.status)).toEqual(['sent', 'pending'])
    await fireSuite(3)
    expect(cart().items.map((one) => one.status)).toEqual(['sent', 'sent'])
  })
})

describe('prices', () => {
  test('what no shop sells leaves the cart, and the rest of it stays', async () => {
    cart().startOrder(shop.orders['db:orders:create']({ type: 'counter' }).id)
    await tap('pizza')
    // The price is out of all proportion and the line is not accepted. It must not block the
    // writing of the pizza, nor stay in the cart.
    addLine({ product_name: 'Slip', qty: 1, unit_price: 8_000_000_000_316, vat_rate: 21 })
    await settled()
    expect([shop.cart(), shop.stored(cart().orderId!)]).toEqual([['1 Pizza 10'], ['1 Pizza 10']])
  })

  test('the cart follows the catalogue, but not where somebody set a price by hand', async () => {
    const order = shop.openTable('t4')
    await tap('pizza')
    // Beer costs 4 in the catalogue, so 3 is a price set by hand. After the reload its name
    // follows the article but the 3 stays, while the pizza goes from 10 to 11.
    addLine({ product_id: 'beer', product_name: 'Beer', qty: 1, unit_price: 3, vat_rate: 21 })
    shop.run("UPDATE products SET price = price + 1, name = name || '!'")
    await reloadCatalog()
    await settled()
    expect(shop.stored(order)).toEqual(['1 Pizza! 11', '1 Beer! 3'])
  })

  test('what is taken away keeps its VAT rate when the catalogue comes down again', async () => {
    const { id } = shop.orders['db:orders:create']({ type: 'takeaway' })
    cart().setOrder(id)
    await tap('pizza')
    await settled()
    // Establishes that the takeaway rate was applied when the pizza was rung up; the same check
    // after the reload then shows that it was kept.
    expect(line().vat_rate).toBe(6)
    await reloadCatalog()
    expect(line().vat_rate).toBe(6)
  })

  test('another price list reprices sent lines too', async () => {
    shop.run("UPDATE products SET price_list2 = 12 WHERE id = 'pizza'")
    await reloadCatalog()
    cart().startOrder(shop.orders['db:orders:create']({ type: 'counter' }).id)
    await tap('pizza')
    await sendComanda()
    // A credit for the same article, added after the pizza was sent. Changing the list moves both
    // to 12, one up and one down, so they still cancel out.
    addAvoirLine({ product_id: 'pizza', product_name: 'Pizza', qty: 1, unit_price: 10, vat_rate: 12 })
    switchPriceList(2)
    await settled()
    expect(shop.stored(cart().orderId!)).toEqual(['1 Pizza 12', '1 RETOUR — Pizza -12'])
  })

  test('the payment opens on the amount of the order, and says when that is another one', async () => {
    const order = shop.openTable('t4')
    await tap('pizza')
    await settled()
    // Given to the order directly, so the cart still counts 10. Opening the payment reads the
    // order again and finds 10 − 1.5 = 8.50, which the message names.
    shop.orders['db:orders:update'](order, { discount_type: 'fixed', discount_value: 1.5 })
    await openPayment()
    expect(openDialogs()).toEqual(['payment'])
    expect(useToast.getState().toast?.text).toMatch(/8,50/)
  })
})
