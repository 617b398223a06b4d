/*
 * Tests the till's kitchen page and the kitchen display at the level of their stores, without
 * drawing anything. The shell's calls are answered by the real order handlers on a test shop, so a
 * tap can be followed down to the order's row in the database. Single answers are replaced where a
 * test needs a refusal, a delay or tickets from elsewhere. The stores are shared by the whole
 * module, and the kitchen store is reset before each test.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { openShop } from '../../backend/orders/testing'
import { translator } from '../shell/i18n/translator'
import { shell } from '../shell/testing'
import { useDialogStore } from '../state/dialogs'
import { followKitchen, isOffline, moveTicket, stationTabs, undoMove, useKdsBoard } from './board'
import {
  lineReady,
  loadKitchen,
  longestFirst,
  moveShared,
  orderReady,
  showStation,
  undoReady,
  useKitchenStore,
} from './kitchen'

let shop: ReturnType<typeof openShop>
/**
 * One array for each card and one text for each line, such as [['pizza sent']], so an expectation
 * shows grouping and status at once.
 */
const own = () =>
  useKitchenStore
    .getState()
    .own.map(({ items }) => items.map((line) => `${line.product_name} ${line.status}`))
/**
 * Reads without a condition, so it suits tests with a single order.
 */
const orderStatus = () => shop.row('SELECT status FROM orders')?.status

// The shell is reset before the answers are put in, or the reset could take them away again. The
// cashier code is a text, which keeps its leading zero.
beforeEach(async () => {
  await translator.changeLanguage('en')
  shell.reset()
  shop = openShop()
  Object.assign(shell.answers, shop.orders)
  shell.answers['db:staff:list'] = () => [{ id: 'ada', cashier_code: '012' }]
  useKitchenStore.setState(useKitchenStore.getInitialState())
})

/**
 * Takes an order for table t4 from creation to the kitchen: one line for each product, then fired,
 * then loaded into the store. The product's id doubles as its name, which is what `own` shows.
 */
async function fire(...products: string[]) {
  const { id } = shop.orders['db:orders:create']({ type: 'dine-in', table_id: 't4', staff_id: 'ada' })
  for (const product_id of products)
    shop.orders['db:order-items:add']({
      order_id: id,
      product_id,
      product_name: product_id,
      qty: 1,
      unit_price: 1,
    })
  await shop.orders['db:orders:fire-all'](id)
  await loadKitchen()
  return id
}

/**
 * Checks the guard against hasty taps and then takes the step back. An undo 0 ms old must survive
 * the tap, one 600 ms old must be carried out and cleared. There has to be an undo in the store
 * beforehand.
 */
async function takeBack() {
  const undo = useKitchenStore.getState().undo!
  const after = async (ms: number) => {
    // Shifts the start of the undo into the past, so the test need not wait.
    useKitchenStore.setState({ undo: { ...undo, since: Date.now() - ms } })
    await undoReady()
    return useKitchenStore.getState().undo
  }
  // Whoever taps at once means another ticket.
  expect([await after(0), await after(600)]).toEqual([expect.anything(), null])
}

test('the dishes are there while the list of staff still waits for the back office', async () => {
  // A promise that never settles stands for a back office that does not answer.
  shell.answers['db:staff:list'] = () => new Promise(() => {})
  // Not awaited, because loading may hang on the list of staff; the next line waits for the dishes
  // alone.
  void fire('pizza')
  await vi.waitFor(() => expect(own()).toEqual([['pizza sent']]))
})

test('an order is ready once kitchen and bar are, and taking it back cooks nothing twice', async () => {
  await fire('pizza', 'beer')
  const { own: entries } = useKitchenStore.getState()
  expect(own()).toEqual([['pizza sent']])
  expect(entries[0]).toMatchObject({ cashier: '012', waitMinutes: 0 })
  await lineReady(entries[0]!.items[0]!)
  // The pizza has left the kitchen's list, but the beer is still open at the bar, so the order as
  // a whole is not ready.
  expect([own(), orderStatus()]).toEqual([[], 'in-progress'])

  showStation('bar')
  // `showStation` is not awaited, so the bar's list is polled for.
  await vi.waitFor(() => expect(own()).toEqual([['beer sent']]))
  await orderReady(useKitchenStore.getState().own[0]!)
  expect(orderStatus()).toBe('ready')
  expect(useKitchenStore.getState().undo?.label).toBe('4')
  await takeBack()
  // The beer comes back as 'preparing' and not as 'sent', and the pizza does not return at all.
  expect([own(), orderStatus()]).toEqual([[['beer preparing']], 'in-progress'])
})

test('what came to an order since its card was read is not ready with it', async () => {
  const id = await fire('pizza')
  // Kept from before the soup was added, as a card on screen would be.
  const [card] = useKitchenStore.getState().own
  await shop.add({ order_id: id, product_name: 'soup', unit_price: 1 })
  await shop.orders['db:orders:fire-all'](id)
  // Just the pizza on the old card is marked; the soup stays and holds the order at 'in-progress'.
  await orderReady(card!)
  expect([own(), orderStatus()]).toEqual([[['soup sent']], 'in-progress'])
})

test('what waits longest is cooked first, and a new order moves none of the others', () => {
  // As the till lists them: the newest first.
  const waiting = [0, 0, 25, 12].map((waitMinutes, at) => ({ waitMinutes, order: { id: `o${4 - at}` } }))
  // The list is o4 and o3 with 0 minutes, o2 with 25 and o1 with 12. The longest wait comes first,
  // and of the two with 0 minutes the older o3 stands before o4, so a new order joins at the end.
  const shown = longestFirst(waiting as never).map(({ order }) => order.id)
  expect(shown).toEqual(['o2', 'o1', 'o3', 'o4'])
})

test('what could not be marked stays on screen and is named', async () => {
  await fire('pizza')
  // The backend refuses the change; the line must then stay 'sent', and there must be nothing to
  // undo.
  shell.answers['db:order-items:update'] = () => ({ ok: false, reason: 'order ended' })
  await lineReady(useKitchenStore.getState().own[0]!.items[0]!)
  expect(useDialogStore.getState().dialog?.message).toContain('Not marked ready: pizza')
  expect([own(), useKitchenStore.getState().undo]).toEqual([[['pizza sent']], null])
})

test("other tills' tickets show once, and never an order of this till", async () => {
  const id = await fire('pizza')
  const cloud = (orderId: string, rest = {}) => ({
    id: `c-${orderId}`,
    local_ref: `${orderId}:kitchen`,
    ...rest,
  })
  // Of these four just `far` may show: the first belongs to the order fired above, the next is
  // flagged as this till's own, and the last is for the bar.
  shell.answers['db:kds:list'] = () => [
    cloud(id),
    cloud('far'),
    cloud('own', { mine: true }),
    cloud('b', { station: 'bar' }),
  ]
  // p1 is the same order as c-far and must not show twice, while p2 is known from its till alone.
  // p3 names no order, only table 4, and is left out.
  shell.answers['peer:kds'] = () => [
    { id: 'p1', local_ref: 'far:kitchen', _peerUrl: 'x', item_ids: ['soup'] },
    { id: 'p2', local_ref: 'near:kitchen', _peerUrl: 'x' },
    { id: 'p3', table_name: '4', _peerUrl: 'x' },
  ]
  await loadKitchen()
  const { shared } = useKitchenStore.getState()
  expect(shared.map((ticket) => ticket.id)).toEqual(['c-far', 'p2'])
  // When the first call is refused, the other till must not be told anything.
  shell.answers['db:kds:status'] = () => ({ ok: false, reason: 'changed' })
  await moveShared(shared[0]!, 'served')
  expect(useDialogStore.getState().dialog?.message).toContain('changed in the meantime')
  expect(shell.called('peer:kds-bump')).toEqual([])
  shell.answers['db:kds:status'] = () => ({ ok: true })
  // Empties the record in place, so the checks below see the accepted move alone.
  shell.calls.length = 0
  await moveShared(shared[0]!, 'served')
  expect(shell.called('db:kds:status')).toMatchObject([['c-far', 'served', { id: 'c-far' }]])
  // The other till hears about p1, which was hidden behind c-far: its item ids arrive with
  // 'ready', although the ticket itself was moved to 'served'.
  expect(shell.called('peer:kds-bump')).toEqual([['x', ['soup'], 'ready', undefined]])
})

test('what was added to an order is a ticket too; its till hears when nothing else of it is left', async () => {
  let listed = [
    { id: 'soup', local_ref: 'far:kitchen' },
    { id: 'cake', local_ref: 'far:kitchen#2' },
  ]
  // Returns the current list on each call, so a ticket that has been served is gone at the next
  // load.
  shell.answers['db:kds:list'] = () => listed
  // Answers with nothing, and the move still has to count as done.
  shell.answers['db:kds:status'] = (id: unknown) => {
    listed = listed.filter((ticket) => ticket.id !== id)
  }
  // The till knows one ticket with both dishes, where the list above has two for the same order:
  // `far:kitchen` and the addition `far:kitchen#2`.
  shell.answers['peer:kds'] = () => [
    { id: 'p', local_ref: 'far', _peerUrl: 'x', item_ids: ['soup-1', 'cake-1'] },
  ]
  await loadKitchen()
  const shared = () => useKitchenStore.getState().shared
  expect(shared().map(({ id }) => id)).toEqual(['soup', 'cake'])
  await moveShared(shared()[0]!, 'served')
  // The cake is still open, so its till hears nothing yet; after the second move it gets both item
  // ids in one call.
  expect(shell.called('peer:kds-bump')).toEqual([])
  await moveShared(shared()[0]!, 'served')
  expect(shell.called('peer:kds-bump')).toEqual([['x', ['soup-1', 'cake-1'], 'ready', undefined]])
})

test('the display sounds for what arrives while it is open, says when it is cut off, and takes a step back', async () => {
  const beeps = vi.fn()
  // Creating an AudioContext is counted as a beep, so no sound is needed.
  vi.stubGlobal('AudioContext', beeps)
  const now = Date.now()
  const ticket = { id: 'a', table_name: '7', status: 'ready', source: 'dine_in' }
  // Each state names 'a' as an arrival; what differs between them is the sequence number and the
  // time of the last contact.
  const state = (arrivalSeq: number, lastOkAt = now) => ({
    tickets: [ticket],
    arrivalSeq,
    arrivals: ['a'],
    lastOkAt,
    config: { stations: ['kitchen'], sound: { enabled: true, volume: 50 } },
  })
  const leave = followKitchen()
  // The first state sets the starting point: what is already there makes no sound and is not
  // highlighted.
  shell.emit('kds:state', state(4))
  expect([beeps.mock.calls.length, useKdsBoard.getState().highlights]).toEqual([0, {}])
  // The number rises from 4 to 5, which gives one beep and one highlight.
  shell.emit('kds:state', state(5))
  expect([beeps.mock.calls.length, Object.keys(useKdsBoard.getState().highlights)]).toEqual([1, ['a']])
  // Same number but a last contact a minute ago, which counts as cut off.
  shell.emit('kds:state', state(5, now - 60_000))
  expect(isOffline(useKdsBoard.getState())).toBe(true)

  shell.answers['kds:set-status'] = () => ({ ok: true })
  await moveTicket(ticket as never, 'served')
  // Another cook's tap has just replaced the one that was meant.
  await undoMove()
  expect(shell.called('kds:set-status')).toHaveLength(1)
  // Sets the clock 600 ms ahead and holds it there, so the same undo is now old enough to be
  // accepted.
  vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 600)
  await undoMove()
  // The step back restores 'ready' and passes along 'served' as the status it expects to find.
  expect(shell.called('kds:set-status')).toEqual([
    ['a', 'served', ticket],
    ['a', 'ready', { status: 'served' }],
  ])
  shell.answers['kds:set-status'] = () => ({ ok: false, reason: 'offline' })
  // A refused move leaves no undo, frees the ticket again and puts up a message.
  await moveTicket(ticket as never, 'served')
  expect(useKdsBoard.getState()).toMatchObject({ undo: null, busyId: null, message: { ok: false } })

  shell.answers['kds:set-status'] = () => ({ ok: true })
  await moveTicket(ticket as never, 'preparing')
  shell.emit('kds:state', state(5))
  expect(useKdsBoard.getState().undo).toMatchObject({ ticketId: 'a' })
  // An undo lasts while its ticket is on the board; once the ticket is gone there is nothing left
  // to take back.
  shell.emit('kds:state', { ...state(5), tickets: [] })
  expect(useKdsBoard.getState().undo).toBeNull()
  leave()
  expect(stationTabs(['kitchen', 'bar'], false)).toEqual(['kitchen', 'bar'])
})

test('what was paid at the counter still has to be cooked, and leaves the page once it is ready', async () => {
  const { id } = shop.orders['db:orders:create']({ type: 'counter', staff_id: 'ada' })
  await shop.add({ order_id: id, product_id: 'pizza', product_name: 'pizza', qty: 1, unit_price: 1 })
  await shop.orders['db:orders:fire-all'](id)
  // Closes the order directly in the table, which stands for payment at the counter while the
  // pizza is still open.
  shop.run("UPDATE orders SET status = 'closed' WHERE id = ?", id)
  await loadKitchen()
  expect(own()).toEqual([['pizza sent']])
  await orderReady(useKitchenStore.getState().own[0]!)
  // Marking it ready clears the card but must not turn a closed order back to 'ready'.
  expect([own(), shop.row('SELECT status FROM orders WHERE id = ?', id)?.status]).toEqual([[], 'closed'])
  await takeBack()
  expect(own()).toEqual([['pizza preparing']])
})
