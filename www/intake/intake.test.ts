/*
 * Runs the intake of orders from outside against a shop with a real database, with the backend's
 * own handlers answering the shell's calls. A test replaces single answers to make the kitchen, a
 * platform or another till refuse, then runs the same step again. What counts is read from three
 * places: the order lines in the database, the journal, and the calls or dialogs that went out.
 * The journal and the dialog are shared by the whole module, so they are emptied before each test.
 */
import { type DeliveryOrder, deliveryOrder, onlineOrder } from '@zoltpos/cloud-sync/orders/incoming'
import type { IntakeEntry } from '@zoltpos/pos-core/intake'
import { beforeEach, expect, test } from 'vitest'
import { catalogueChannels } from '../../backend/catalogue/channels'
import { fiscalChannels } from '../../backend/fiscal/channels'
import { openShop } from '../../backend/orders/testing'
import { translator } from '../shell/i18n/translator'
import { shell } from '../shell/testing'
import { useDialogStore } from '../state/dialogs'
import { newIntakeEntry, useInjectedOrdersStore } from '../state/intake'
import {
  dispatchDeliveryOrders,
  injectDeliveryOnce,
  loadIntakeCatalog,
  reconcileDeliveryOrders,
} from './delivery-intake'
import { buildDeliveryFeeLines, mapDeliveryLines } from './delivery-lines'
import { type IntakeHooks, injectOrder, tellIntakeFailed, tillHooks } from './inject-order'
import { settleOnlineOrders } from './online-intake'

let shop: ReturnType<typeof openShop>
/**
 * Reads the lines in the order they were added, without the order's id: `delivery-d1 2 Pizza sent
 * (+ 2× Olives)` becomes `2 Pizza sent (+ 2× Olives)`. A line without notes has no brackets.
 */
const lines = () =>
  shop.till.db
    .prepare<{ text: string }>(
      `SELECT order_id || ' ' || CAST(qty AS INTEGER) || ' ' || product_name || ' ' || status || COALESCE(' (' || notes || ')', '') AS text
       FROM order_items ORDER BY rowid`,
    )
    .all()
    .map(({ text }) => text.replace(/^\S+ /, ''))
const orders = () => shop.row('SELECT COUNT(*) AS n FROM orders')?.n
const journal = () => useInjectedOrdersStore.getState().entries

beforeEach(async () => {
  // Fee names and dialog texts are compared in English below.
  await translator.changeLanguage('en')
  shell.reset()
  shop = openShop()
  // Laid over the shell after its reset, which comes first so that a refusal set by one test
  // doesn't reach the next.
  Object.assign(shell.answers, shop.orders, fiscalChannels(shop.till), catalogueChannels(shop.till))
  useInjectedOrdersStore.setState({ entries: {} })
  useDialogStore.getState().cancel()
})

const item = (name: string, rest = {}) => ({
  product_id: '',
  name,
  qty: 1,
  unit_price: 5,
  vat_rate: 12,
  ...rest,
})
/**
 * The hooks that the till really uses, with a counter order and a source that agrees at once; a
 * test overrides what it wants to see fail.
 */
const hooksOf = (more: Partial<IntakeHooks> = {}): IntakeHooks => ({
  ...tillHooks('self:a', { source: 'self' }),
  createOrder: async (_, id) => shop.orders['db:orders:create']({ type: 'counter', id }).id,
  resolve: async () => true,
  ...more,
})

test('an order that breaks off at any step goes on there: no line twice, no second order, one answer', async () => {
  const items = [item('Burger'), item('Bacon', { parent: 0 }), item('Cola')]
  let entry = newIntakeEntry({ source: 'self', id: 'a', items, note: '', resolveAction: 'validate' })
  let calls = 0
  let answered = 0
  // Goes on until the source has agreed; the limit of 12 ends the loop if that never happens.
  for (let stop = 0; stop < 12 && !entry.resolved; stop++) {
    calls = 0
    /** The till dies after the call was carried out and before its answer was noted. */
    const dying =
      <Args extends unknown[], T>(call: (...args: Args) => Promise<T>) =>
      async (...args: Args) => {
        const answer = await call(...args)
        // In an even run the first wrapped call is carried out and then fails. Run 0 stops after
        // the order was created but before its id was saved; run 1 asks for the same id, gets the
        // same order and goes on to the kitchen.
        if (calls++ === 0 && stop % 2 === 0) throw new Error('killed')
        return answer
      }
    const hooks = hooksOf()
    await injectOrder(entry, {
      ...hooks,
      createOrder: dying(hooks.createOrder),
      addItem: dying(hooks.addItem),
      fire: dying(hooks.fire),
      // The source refuses the first answer and takes the second. Run 2 therefore has nothing left
      // but to answer, which makes `answered` 2.
      resolve: async () => ++answered > 1,
      // What was saved last is all that the next run starts from, as after a restart.
      save: async (saved) => {
        entry = saved
      },
    }).catch(() => {})
  }
  expect(lines()).toEqual(['1 Burger sent', '1 Bacon sent', '1 Cola sent'])
  expect([orders(), answered, entry.resolved]).toEqual([1, 2, true])
  const parents = shop.till.db
    .prepare("SELECT parent_item_id AS id FROM order_items WHERE product_name = 'Bacon'")
    .get()
  // Bacon names its parent by position, 0; in the database that must have become the id of the
  // Burger's line.
  expect(parents).toEqual({ id: entry.lineIds?.[0] })
})

test('lines for a table that is open join its order, with the note on the first of them', async () => {
  const { id } = shop.orders['db:orders:create']({ type: 'dine-in', table_id: 't4' })
  await shop.add({ order_id: id, product_name: 'Cake', unit_price: 6, course: 3 })
  const items = [item('Soup'), item('Bread')]
  const entry = newIntakeEntry({ source: 'self', id: 'a', items, note: 'no salt', resolveAction: 'validate' })
  // The order that was found has another id than the entry would have given, so the entry counts
  // as joined to an existing order. That is what puts the note on the first line.
  const done = await injectOrder(entry, hooksOf({ findExistingOrder: async () => id }))
  expect([done.localOrderId, orders()]).toEqual([id, 1])
  // The dessert of the others still waits for its course.
  expect(lines()).toEqual(['1 Cake pending', '1 Soup sent (no salt)', '1 Bread sent'])
})

test('a kitchen that refuses leaves the order to be resumed, and the cashier reads why', async () => {
  const refusal = { ok: false, fiscal_error: true, message: 'FDM request timed out' }
  // The handler answers with a refusal instead of throwing, so the error has to be made from `ok:
  // false` on the way.
  shell.answers['db:orders:fire-all'] = () => refusal
  let saved: IntakeEntry | undefined
  const entry = newIntakeEntry({
    source: 'self',
    id: 'a',
    items: [item('Soup')],
    note: '',
    resolveAction: 'validate',
  })
  const save = async (now: IntakeEntry) => {
    saved = now
  }
  const run = injectOrder(entry, hooksOf({ save }))
  tellIntakeFailed(await run.catch((error) => error), 'Tap “Resume”.')
  // The reason and the advice are separated by an empty line, which the dot crosses only with the
  // `s` flag.
  expect(useDialogStore.getState().dialog?.message).toMatch(/fiscal module .+ doesn't answer.+“Resume”/s)
  // The line is recorded and the kitchen is not, so resuming starts at the kitchen and doesn't add
  // the soup again.
  expect(saved).toMatchObject({ itemsAdded: 1, fired: false })
})

/**
 * Comes to 2 × 11 + 9 + 0.20 + 2.50 = 33.70. The fee of 0 is left out, and Special carries no
 * article id, so its rate has to come from somewhere else.
 */
const order = (rest: Partial<DeliveryOrder> = {}): DeliveryOrder =>
  deliveryOrder({
    id: 'd1',
    display_id: '42',
    platform: 'deliveroo',
    status: 'confirmed',
    asap: true,
    lines: [
      {
        name: 'Pizza',
        qty: 2,
        unit_price: 11,
        pos_item_id: 'pizza',
        modifiers: [{ name: 'Olives', qty: 2 }],
      },
      { name: 'Special', qty: 1, unit_price: 9 },
    ],
    fees: [
      { code: 'deposit', amount: 0.2 },
      { code: 'delivery', amount: 2.5 },
      { code: 'other', amount: 0 },
    ],
    ...rest,
  })

test('fees take the rate of the dearest dish, a deposit none where the country allows it', () => {
  const catalogue = {
    products: [{ id: 'pizza', name: 'Pizza', vat_rate: 12 }],
    combos: [],
    defaultVat: null,
    vatRates: [0, 12],
  }
  // Special matches no article, nobody confirmed a rate for it, and there is no default: the whole
  // mapping fails rather than guess.
  expect(() => mapDeliveryLines(order(), catalogue)).toThrow('vat_unknown')
  // The pizzas make 22 and Special 9, so the fees follow the pizzas' 12 and not the higher rate of
  // 21.
  const items = mapDeliveryLines(order(), catalogue, { Special: 21 })
  expect(items).toMatchObject([
    { product_id: 'pizza', vat_rate: 12, note: '+ 2× Olives' },
    { product_id: '', vat_rate: 21 },
  ])
  const fees = (vatRates: number[]) =>
    buildDeliveryFeeLines(order(), items, { ...catalogue, vatRates }, (code) => code).map(
      ({ name, vat_rate }) => [name, vat_rate],
    )
  expect(fees([0, 12])).toEqual([
    ['deposit', 0],
    ['delivery', 12],
  ])
  // Where 0 is not among the rates, the deposit is treated like any other fee.
  expect(fees([12])[0]).toEqual(['deposit', 12])
})

test('fees that failed half-way are added once each, and never cooked', async () => {
  const add = shell.answers['db:order-items:add'] as (line: { product_name: string }) => unknown
  let broken = true
  shell.answers['db:order-items:add'] = (line: { product_name: string }) => {
    // Fails before the line reaches the database. By then the kitchen has the order and the
    // deposit is on the bill, hence `feesDone: 1`.
    if (broken && line.product_name === 'Delivery fee') throw new Error('line')
    return add(line)
  }
  const catalogue = await loadIntakeCatalog()
  await expect(injectDeliveryOnce(order(), catalogue)).rejects.toThrow('line')
  expect(journal()['delivery:d1']).toMatchObject({ fired: true, feesDone: 1 })
  broken = false
  // Two calls at the same moment, as when a tap meets a pass of the list: together they must add
  // the missing fee once.
  await Promise.all([injectDeliveryOnce(order(), catalogue), injectDeliveryOnce(order(), catalogue)])
  expect(lines()).toEqual([
    '2 Pizza sent (+ 2× Olives)',
    '1 Special sent',
    '1 Deposit served',
    '1 Delivery fee served',
  ])
  expect(journal()['delivery:d1']?.feesAdded).toBe(true)
})

// All goods and fees make 33.70. A total that is 3 lower leaves 30.70 to the platform, and cash of
// 33.70 at the door leaves it nothing.
test.each([
  [{}, 33.7],
  [{ total_mismatch: -3 }, 30.7],
  [{ cash_due: 33.7 }, 0],
])('a delivery with %o is paid by the platform up to %d', async (rest, paid) => {
  await injectDeliveryOnce(order(rest), await loadIntakeCatalog())
  expect(shop.row('SELECT platform, platform_pays FROM orders')).toEqual({
    platform: 'Deliveroo',
    platform_pays: paid,
  })
})

test('an order that the platform dropped is cancelled here, and one that was paid here is told', async () => {
  await injectDeliveryOnce(order(), await loadIntakeCatalog())
  const receipts = { n: 0 }
  // Read at each call, so the test can change the count between two passes.
  shell.answers['db:receipts:count-for-order'] = () => receipts.n
  const here = { handled_here: true }
  receipts.n = 1
  expect(await reconcileDeliveryOrders([order(here)])).toEqual(new Set(['d1']))
  expect(shell.called('delivery:resolve').at(-1)?.slice(0, 2)).toEqual(['d1', 'paid'])
  receipts.n = 0
  await reconcileDeliveryOrders([order({ ...here, status: 'canceled' })])
  // Without a receipt the order is cancelled in the database, and its entry has no further use.
  expect([shop.row('SELECT status FROM orders'), journal()]).toEqual([{ status: 'cancelled' }, {}])
  expect(useDialogStore.getState().dialog?.message).toContain('#42')
})

/**
 * Leaves out the order's id and shows the reason, or the extra data where no reason was given.
 */
const told = () =>
  shell.called('delivery:resolve').map(([, action, reason, extra]) => [action, reason ?? extra])

test.each([
  ['cancelled', 'reject'],
  ['ready', 'ready'],
] as const)("the guest of a web order that is %s here hears '%s', once", async (status, news) => {
  const { id } = shop.orders['db:orders:create']({ type: 'takeaway', customer_name: 'Emma' })
  const web = onlineOrder({ id: `w-${status}`, status: 'confirmed', items: [], total: 20 })
  const entry = newIntakeEntry({ ...web, source: 'online', items: [], note: '', resolveAction: 'confirm' })
  // Put in as if taken earlier, with all steps done, so the passes below have only the order's
  // later fate to tell.
  const taken = { ...entry, localOrderId: id, itemsAdded: 1, fired: true, resolved: true }
  await useInjectedOrdersStore.getState().put(`online:${web.id}`, taken)
  // The first answer is a no and the second a yes.
  const answers = [{ ok: false }, { ok: true }]
  shell.answers['online:resolve'] = () => answers.shift()
  await settleOnlineOrders([web])
  await shop.orders['db:orders:update'](id, { status })
  // Three passes make two calls: the refused one is repeated, the accepted one isn't. The pass
  // before the change made none.
  for (const _ of [1, 2, 3]) await settleOnlineOrders([web])
  const heard = [web.id, news, undefined]
  expect(shell.called('online:resolve')).toEqual([heard, heard])
})

test('a web order that stuck before its first line, and whose empty order is gone, can still be taken in', async () => {
  const { id } = shop.orders['db:orders:create']({ type: 'takeaway', customer_name: 'Emma' })
  const web = onlineOrder({ id: 'stuck', status: 'pending', items: [], total: 20 })
  const entry = newIntakeEntry({ ...web, source: 'online', items: [], note: '', resolveAction: 'confirm' })
  await useInjectedOrdersStore.getState().put('online:stuck', { ...entry, localOrderId: id })
  await shop.orders['db:orders:delete'](id)
  await settleOnlineOrders([web])
  // The guest must not be turned away because an empty order is gone: no answer of any kind has
  // been sent.
  expect(shell.called('online:resolve')).toEqual([])
})

test('a delivery that is cancelled here is called off at its platform; who refuses that is told once', async () => {
  // The first no comes without a reason and counts as not heard, so it is asked again. The second
  // has one and is final.
  const answers = [{ ok: false }, { ok: false, reason: 'order_changed' }]
  shell.answers['delivery:resolve'] = (_: string, action: string) =>
    action === 'reject' ? (answers.shift() ?? { ok: true }) : { ok: true }
  await injectDeliveryOnce(order(), await loadIntakeCatalog())
  // The order's id is made of the source and the platform's id, `delivery` and `d1`.
  await shop.orders['db:orders:delete']('delivery-d1')
  const here = order({ handled_here: true })
  await reconcileDeliveryOrders([here])
  // After the answer without a reason the cashier is not troubled yet.
  expect(useDialogStore.getState().dialog).toBeNull()
  for (const _ of [1, 2]) await reconcileDeliveryOrders([here])
  expect(useDialogStore.getState().dialog?.message).toContain('#42 was cancelled here')
  // The first call, left out here, told the platform that the kitchen had the order. Of the three
  // passes the last asks nothing, because the cashier has been told.
  expect(told().slice(1)).toEqual([
    ['reject', 'other'],
    ['reject', 'other'],
  ])
  // Nobody cooks it a second time.
  await dispatchDeliveryOrders([here])
  expect(orders()).toBe(1)
})

test('a platform calls off what a guest has paid in part: the cashier reads it once, and the money keeps the order', async () => {
  const platform = order({ handled_here: true, status: 'canceled' })
  await injectDeliveryOnce(order(), await loadIntakeCatalog())
  // A payment in part has no receipt yet. With a count of 0 the pass does try to cancel, and it is
  // the order itself that refuses, because of the 5.00.
  shell.answers['db:receipts:count-for-order'] = () => 0
  const line = { id: 'card', media: 'card', amount: 5 } as const
  await shop.orders['db:orders:add-payment']('delivery-d1', line)
  await reconcileDeliveryOrders([platform])
  expect(useDialogStore.getState().dialog?.message).toMatch(/#42 was cancelled by the platform.+5\.00/s)
  useDialogStore.getState().cancel()
  // The dialog was closed, so one that opened now would be a second notice. The order is refused
  // again, silently.
  await reconcileDeliveryOrders([platform])
  expect([useDialogStore.getState().dialog, shop.row('SELECT status FROM orders')]).toEqual([
    null,
    { status: 'in-progress' },
  ])
  // With the money handed back, the next pass can cancel the order and drop the entry.
  await shop.orders['db:orders:give-back']('delivery-d1', { all: true })
  await reconcileDeliveryOrders([platform])
  expect([shop.row('SELECT status FROM orders'), journal()]).toEqual([{ status: 'cancelled' }, {}])
})

test('a delivery that was rung up before it was cooked is still told as ready', async () => {
  shell.answers['delivery:resolve'] = () => ({ ok: true })
  await injectDeliveryOnce(order(), await loadIntakeCatalog())
  shell.answers['db:receipts:count-for-order'] = () => 1
  shop.run("UPDATE orders SET status = 'closed'")
  const here = { handled_here: true }
  await reconcileDeliveryOrders([order(here)])
  // The platform's list now shows the payment, so `paid` isn't sent again. The dishes are still
  // `sent`, so there is no word of ready either.
  await reconcileDeliveryOrders([order({ ...here, paid: true })])
  expect(told()).toEqual([
    ['prep_stage', { stage: 'in_kitchen' }],
    ['paid', undefined],
  ])
  // The order stays closed; the state of its lines alone brings the last message.
  shop.run("UPDATE order_items SET status = 'ready' WHERE status = 'sent'")
  await reconcileDeliveryOrders([order({ ...here, paid: true })])
  expect(told().at(-1)).toEqual(['prep_stage', { stage: 'ready_for_collection' }])
})

test('what was accepted on the platform tablet is claimed, cooked and reported', async () => {
  // The claim needs an `ok`; without it the till would stop before cooking.
  shell.answers['delivery:resolve'] = () => ({ ok: true })
  await dispatchDeliveryOrders([
    order(),
    order({ id: 'd2', handled_elsewhere: true }),
    order({ id: 'd3', paid: true }),
  ])
  const told = shell.called('delivery:resolve').map(([id, action, , extra]) => [id, action, extra])
  // d2 belongs to another till and d3 is paid: both are passed over before any call. For d1 the
  // order matters: claim, kitchen, report.
  expect(told).toEqual([
    ['d1', 'claim', undefined],
    ['d1', 'prep_stage', { stage: 'in_kitchen' }],
    ['d1', 'sync', { result: 'succeeded' }],
  ])
  expect(orders()).toBe(1)
})

test('a delivery that another till cooks is no fault of the kitchen', async () => {
  shell.answers['delivery:resolve'] = () => ({ ok: true })
  shell.answers['db:orders:take-in'] = () => ({ ok: false, reason: 'taken_elsewhere' })
  await dispatchDeliveryOrders([order()])
  expect(useDialogStore.getState().dialog?.message).toBe(translator.t('tables.taken_elsewhere'))
  // The entry was saved before the till asked whether it may take the order; the refusal removes
  // it again, so there is nothing to resume here.
  expect([orders(), journal()]).toEqual([0, {}])
})
