/*
 * Follows a parked cart from the code it gets, through lookup and listing, to being used up, at
 * its own till and at others. Each test opens its own shop, and lookups that the till can't answer
 * itself go to a test cloud with a fixed answer. Parking and using up a cart are also told to
 * other tills as states, where a null payload means that the cart is gone.
 */
import { accepted, testCloud, unreachable } from '@zoltpos/cloud-sync/line/testing'
import { noPeers } from '@zoltpos/till/peers'
import { expect, test } from 'vitest'
import { openShop } from './testing'

const items = [{ product_name: 'Soup', qty: 2, unit_price: 5 }]

test('a parked cart comes back by its code, once', async () => {
  const { orders, told } = openShop()
  const hold = await orders['hold:create']({ items, total: 10, staffName: 'Ada' })
  const code = hold.ok ? hold.code : ''
  // Eight characters without 0, 1, I, L and O, which are easily misread.
  expect(code).toMatch(/^HOLD[2-9A-HJKMNP-Z]{8}$/)
  expect(told.at(-1)).toMatchObject({
    event: undefined,
    state: { entity_type: 'hold', entity_id: code, payload: { items, total: 10, staff_name: 'Ada' } },
  })
  // A typed code may have blanks around it and be in lower case.
  expect(await orders['hold:lookup'](` ${code.toLowerCase()} `)).toMatchObject({
    ok: true,
    source: 'local',
    items,
    total: 10,
  })
  // One line of two soups counts as one item: lines are counted, not pieces.
  expect(orders['hold:list']()).toMatchObject([{ code, item_count: 1, staff_name: 'Ada' }])
  await orders['hold:consume'](code)
  expect(told.at(-1)?.state).toEqual({ entity_type: 'hold', entity_id: code, payload: null })
  expect(await orders['hold:lookup'](code)).toEqual({ ok: false, reason: 'already_used' })
  expect(orders['hold:list']()).toEqual([])
  expect(await orders['hold:create']({ items: [] })).toEqual({ ok: false, reason: 'empty_cart' })
})

test('bottles that 1.1 parked come back as bottles', async () => {
  const { orders } = openShop()
  // A negative price under this name is how the old cart shows returned bottles; lookup adds the
  // mark.
  const items = [{ product_name: 'VIDANGE Cola', qty: 2, unit_price: -0.3 }]
  const hold = await orders['hold:create']({ items })
  expect(await orders['hold:lookup'](hold.ok ? hold.code : '')).toMatchObject({
    items: [{ bottles: 'returned' }],
  })
})

test('a back office that never answers does not keep the cashier from parking a cart', async () => {
  // This broadcast stays pending for good, so parking has to stop waiting by itself.
  const { orders, till } = openShop({
    peers: { ...noPeers, broadcast: () => new Promise(() => {}) },
  })
  // Not awaited yet: the clock must first move on, or the test would hang here.
  const parked = orders['hold:create']({ items })
  await till.clock.advance(1000)
  expect(await parked).toMatchObject({ ok: true })
})

/**
 * The total in the second state is text, and lookup must answer with the number 10.
 */
const states = [
  { entity_type: 'table', entity_id: 'HOLDX', payload: { occupied: true } },
  { entity_type: 'hold', entity_id: 'HOLDX', payload: { items, total: '10' } },
  { entity_type: 'hold', entity_id: 'HOLDGONE', payload: null },
]
const answered = accepted({ states })

// A cart that is known to be gone differs from an unreachable or unreadable back office, which
// counts as offline.
test.each([
  ['found on another till', answered, 'HOLDX', { ok: true, source: 'peer', id: null, items, total: 10 }],
  ['taken up there', answered, 'HOLDGONE', { ok: false, reason: 'not_found' }],
  ['the back office is away', unreachable, 'HOLDX', { reason: 'offline' }],
  ['an answer that is no JSON', accepted(null), 'HOLDX', { reason: 'offline' }],
  ['no code at all', answered, '  ', { reason: 'empty' }],
])('a code that is not here: %s', async (_case, answer, code, found) => {
  const cloud = testCloud(() => answer)
  expect(await openShop({ cloud }).orders['hold:lookup'](code)).toMatchObject(found)
})

test('a till that was never connected looks only at its own carts', async () => {
  expect(await openShop().orders['hold:lookup']('HOLDX')).toEqual({ ok: false, reason: 'not_found' })
})

test('an article that only the other till knows can be rung up here', async () => {
  const items = [{ product_id: 'new', variant_id: 'new-l', product_name: 'Soup', qty: 1, unit_price: 5 }]
  const state = { entity_type: 'hold', entity_id: 'HOLDX', payload: { items } }
  const { orders, add } = openShop({ cloud: testCloud(() => accepted({ states: [state] })) })
  const found = await orders['hold:lookup']('HOLDX')
  const [line] = found.ok ? found.items : []
  // The line names a product and a variant that this shop doesn't have, and adding it must still
  // work.
  const order_id = orders['db:orders:create']({}).id
  expect(await add({ order_id, ...line } as never)).toMatchObject({ id: expect.any(String) })
})
