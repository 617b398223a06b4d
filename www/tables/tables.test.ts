/*
 * Drives the floor's functions directly, without rendering the page, against a till that openShop
 * provides. The shell's channels are answered by that till's order, table and fiscal handlers, so
 * an action such as openFreeTable ends in real rows that the tests read back with SQL. The other
 * half of each result lies in shared stores for cart, dialog, peers, floor and bookings, which
 * outlive a single test. A store shows a change in the database only after loadFloor, or while
 * followFloor is running, and several tests rely on that gap.
 */
import { closePeerEndedOrders } from '@zoltpos/pos-services/orders/peers/end-copies'
import { endedOrdersFromEvents } from '@zoltpos/pos-services/orders/peers/ended-order'
import { noteTablesElsewhere } from '@zoltpos/pos-services/tables/elsewhere'
import type { ListedTable } from '@zoltpos/pos-services/tables/tables'
import { beforeEach, expect, test, vi } from 'vitest'
import { fiscalChannels } from '../../backend/fiscal/channels'
import { openShop } from '../../backend/orders/testing'
import { tableChannels } from '../../backend/tables/channels'
import { useCartStore } from '../register/cart/cart'
import { translator } from '../shell/i18n/translator'
import { shell } from '../shell/testing'
import { useAuthStore } from '../state/auth'
import { useConfigStore } from '../state/config'
import { useDialogStore } from '../state/dialogs'
import { usePeerTablesStore } from '../state/peer-tables'
import { markOf, syncBookingMarks, useBookingStore } from './booking-link'
import { followFloor, loadFloor, openDialog, tableNow, toggleEditing, useFloorStore } from './floor'
import { openFreeTable, tapTable } from './opening'
import { changeTable, deleteTable } from './plan-edits'

let shop: ReturnType<typeof openShop>
let visited: string[]
const go = (path: string) => void visited.push(path)
/**
 * Looks the table up afresh at each call, so a test sees the state after the latest load. The
 * assertion means that the id has to be on the loaded plan.
 */
const table = (id: string): ListedTable => tableNow(id)!
const message = () => useDialogStore.getState().dialog?.message
/**
 * Reads the items of every order in the till, not of one bill, so a length of 1 also proves that a
 * second order added nothing.
 */
const lines = () =>
  shop.till.db.prepare('SELECT product_name, qty, unit_price, vat_rate FROM order_items').all()

// The answers are bound to the newly opened shop, so loadFloor has to come last: it fills the
// floor store from this shop and not from the one before.
beforeEach(async () => {
  await translator.changeLanguage('en')
  shell.reset()
  shop = openShop()
  visited = []
  Object.assign(shell.answers, shop.orders, tableChannels(shop.till), fiscalChannels(shop.till))
  usePeerTablesStore.setState(usePeerTablesStore.getInitialState())
  useDialogStore.getState().cancel()
  useCartStore.getState().clearOrder()
  await loadFloor()
})

// The price is typed with a decimal comma: '2,50' becomes 2.5, and three guests give one line with
// quantity 3. With null as the count no cover is charged, yet the order for t5 still stores 4
// guests.
test('guests who were counted pay their cover, whoever was skipped does not', async () => {
  shell.settings.coperto_price = '2,50'
  await openFreeTable(go, table('t4'), 3)
  expect(lines()).toEqual([{ product_name: 'Cover', qty: 3, unit_price: 2.5, vat_rate: expect.any(Number) }])
  await openFreeTable(go, table('t5'), null)
  expect(lines()).toHaveLength(1)
  expect(shop.row('SELECT guests FROM orders WHERE table_id = ?', 't5')).toEqual({ guests: 4 })
  expect(visited).toEqual(['/pos', '/pos'])
  expect(useCartStore.getState()).toMatchObject({ tableId: 't5', tableName: '5' })
})

// The order is made through the channel and the floor isn't loaded again, so the table handed over
// still looks free. Opening has to find the existing bill instead of trusting that copy.
test('a table that was opened meanwhile gets no second bill', async () => {
  const { id } = shop.orders['db:orders:create']({ type: 'dine-in', table_id: 't4' })
  await openFreeTable(go, table('t4'), 2)
  expect(useCartStore.getState().orderId).toBe(id)
  expect(shop.row('SELECT COUNT(*) AS n FROM orders')).toEqual({ n: 1 })
})

test('a table that another till has taken gets no second bill, though the page hasn’t heard of it', async () => {
  const payload = { order_id: 'far', items: [{ id: 'l1', product_name: 'Soup', qty: 1, unit_price: 5 }] }
  noteTablesElsewhere(shop.till, {
    events: [],
    states: [{ entity_type: 'table', entity_id: 't4', payload }],
  })
  await openFreeTable(go, table('t4'), 2)
  expect(useCartStore.getState().orderId).toBe('far')
  expect(shop.row('SELECT COUNT(*) AS n FROM orders')).toEqual({ n: 1 })
})

// The floor store catches up asynchronously, hence the waiting on both sides. The bill is ended in
// the database before the page's peer store hears of the same events; the other way round, a
// reload could still read the open bill.
test('a table is free at once when another till has cashed its bill', async () => {
  const { id } = shop.orders['db:orders:create']({ type: 'dine-in', table_id: 't4' })
  await shop.orders['db:order-items:add']({ order_id: id, product_name: 'Soup', unit_price: 5 })
  const stop = followFloor(false)
  await vi.waitFor(() => expect(table('t4').order).not.toBeNull())
  const events = [{ event_type: 'order.ended', payload: { order_id: id, status: 'closed' } }]
  closePeerEndedOrders(shop.till, endedOrdersFromEvents(events))
  usePeerTablesStore.getState().applyFromPeer({ events })
  await vi.waitFor(() => expect(table('t4').order).toBeNull())
  stop()
})

// The name is changed by plain SQL, which tells nobody, so only the emitted event can make the
// follower load the plan again.
test('whoever hears that the plan was replaced looks at the new one', async () => {
  const stop = followFloor(false)
  shop.run("UPDATE tables SET name = 'There' WHERE id = 't4'")
  shell.emit('floor:replaced')
  await vi.waitFor(() => expect(table('t4').name).toBe('There'))
  stop()
})

test('whoever opens one of two bills that a table has here is told where the other one is', async () => {
  for (const product_name of ['Soup', 'Steak']) {
    const { id } = shop.orders['db:orders:create']({ type: 'dine-in', table_id: 't4' })
    await shop.orders['db:order-items:add']({ order_id: id, product_name, unit_price: 5 })
  }
  await loadFloor()
  // Not awaited yet: tapTable finishes only once the dialog is answered, so awaiting it here would
  // hang. The message is read straight after the call, which means the dialog must open without
  // waiting for anything first.
  const opening = tapTable(go, table('t4'))
  expect(message()).toContain('the others are in the register under “Open orders”')
  useDialogStore.getState().submit()
  await opening
})

// First t4 has only the peer's bill 'far', which is taken over together with its Soup line. After
// that 'far' is our own, so a peer reporting 'third' for the same table makes two bills and brings
// the warning. The third argument asks for payment, which shows in the path '/pos?pay=1'.
test("another till's table is taken over with its bill; with a second bill of our own somebody is warned", async () => {
  const item = { id: 'l1', product_name: 'Soup', qty: 1, unit_price: 5 }
  const peer = { occupied: true, order_id: 'far', by: 'Bar', items: [item] }
  usePeerTablesStore.setState({ tables: new Map([['t4', peer]]) })
  await tapTable(go, table('t4'))
  expect(useCartStore.getState().orderId).toBe('far')
  expect(lines()).toMatchObject([{ product_name: 'Soup' }])

  await loadFloor()
  usePeerTablesStore.setState({ tables: new Map([['t4', { ...peer, order_id: 'third' }]]) })
  const opening = tapTable(go, table('t4'), true)
  expect(message()).toContain('several open bills')
  useDialogStore.getState().submit()
  await opening
  expect(visited).toEqual(['/pos', '/pos?pay=1'])
})

// Nothing is awaited after the role changes, so editing and the open dialog have to end within the
// store's own synchronous notification.
test('whoever loses the right to change the plan stops doing so', () => {
  useAuthStore.setState({ currentStaff: { id: 'ada', name: 'Ada', role: 'manager' } })
  const leave = followFloor(false)
  toggleEditing()
  openDialog({ kind: 'rooms' })
  useAuthStore.setState({ currentStaff: { id: 'ada', name: 'Ada', role: 'waiter' } })
  expect(useFloorStore.getState()).toMatchObject({ editing: false, dialog: null })
  leave()
})

// The two tables are held in different ways: t4 by an order in this till's database, t5 only by an
// entry in the peer store. Each gets its own message, and both are still on the plan afterwards.
test('a table on which somebody sits stays', async () => {
  shop.orders['db:orders:create']({ type: 'dine-in', table_id: 't4' })
  await deleteTable(table('t4'))
  expect(message()).toBe('Cannot delete: the table has an open order.')
  usePeerTablesStore.setState({ tables: new Map([['t5', { occupied: true }]]) })
  await deleteTable(table('t5'))
  expect(message()).toContain('another till')
  expect(useFloorStore.getState().tables).toHaveLength(2)
})

test('a reserved table stays reserved when the back office answers without its reservations', async () => {
  const { getState } = useBookingStore
  const reservation = { id: 'r', slotTime: '00:00', status: 'seated', partySize: 2, assignedTableId: 'b4' }
  const day = { ok: true, tables: [{ id: 'b4', label: '4' }], reservations: [reservation] }
  shell.answers['zoltbook:sync'] = () => day
  await syncBookingMarks()
  expect([markOf(table('t4'), getState())?.slotTime, getState().isStale]).toEqual(['00:00', false])
  // An empty list with reservations_ok false means that the reservations are unknown, not that
  // there are none. The mark from the first sync therefore stays, and isStale turns true.
  shell.answers['zoltbook:sync'] = () => ({ ...day, reservations: [], reservations_ok: false })
  await syncBookingMarks()
  expect([markOf(table('t4'), getState())?.slotTime, getState().isStale]).toEqual(['00:00', true])
})

// With no id set here, t4 is matched to b4 through the label 4. For t5 the stored id b5 wins,
// although another entry carries the label 5.
test('the booking service hears of every edit of a table that it knows, by its id before its name', async () => {
  useConfigStore.setState({ flags: new Set(['module.zoltbook']) })
  shop.run("UPDATE tables SET zoltbook_table_id = 'b5' WHERE id = 't5'")
  await loadFloor()
  const reservation = { id: 'r', slotTime: '00:00', status: 'seated', partySize: 2, assignedTableId: 'b4' }
  shell.answers['zoltbook:sync'] = () => ({
    ok: true,
    tables: [
      { id: 'b4', label: '4' },
      { id: 'other', label: '5' },
    ],
    reservations: [reservation],
  })
  await syncBookingMarks()
  expect(useBookingStore.getState().marks.get('b4')).toEqual({
    guestName: '—',
    partySize: 2,
    slotTime: '00:00',
  })
  // The booking service gets its own terms: name becomes label, circle becomes round, and x 20.4
  // is sent as posX 20. Only the changed fields are sent.
  await changeTable('t4', { name: 'Garden', x: 20.4 })
  await changeTable('t5', { shape: 'circle', seats: 2 })
  expect(shell.called('zoltbook:patch-table')).toEqual([
    ['b4', { label: 'Garden', posX: 20 }],
    ['b5', { shape: 'round', seats: 2 }],
  ])
  // Rounding is for the booking service alone; the till keeps 20.4.
  expect(shop.row("SELECT name, x FROM tables WHERE id = 't4'")).toEqual({ name: 'Garden', x: 20.4 })
})
