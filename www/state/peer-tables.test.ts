/*
 * Checks how the shared tables follow messages from other tills, by emitting `peer:events` and
 * reading the store afterwards. The merge itself isn't exported, so the tests reach it through the
 * subscription and `applyFromPeer`. The store and the subscription outlive a single test, which is
 * why the state is put back before each one.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { shell } from '../shell/testing'
import { startTableSharing, subscribePeerEvents, usePeerTablesStore } from './peer-tables'
import { useUnreadStore } from './unread'

const store = usePeerTablesStore
const table = (id: string, payload?: object) => ({ entity_type: 'table', entity_id: id, payload })
const held = () => Object.fromEntries([...store.getState().tables].map(([id, entry]) => [id, entry.order_id]))

beforeEach(() => {
  vi.useFakeTimers()
  store.setState(store.getInitialState())
  // Subscribes only if no subscription stands. An older one still works after the reset, since
  // `applyFromPeer` reads the state anew with each message.
  subscribePeerEvents()
})

test('the local network names what changed; the cloud names everything', () => {
  shell.emit('peer:events', { states: [table('t1', { occupied: true, order_id: 'o1' })] })
  shell.emit('peer:events', {
    complete: true,
    states: [table('t2', { occupied: true, order_id: 'o2', revision: 7 })],
  })
  expect(held()).toEqual({ t1: 'o1', t2: 'o2' })
  // Without a revision this counts as 0, below 7, and it comes from the other source, so the entry
  // stays. It still renews the time at which the local network saw t2.
  shell.emit('peer:events', { states: [table('t2', { occupied: true, order_id: 'o2' })] })
  expect(store.getState().tables.get('t2')?.revision).toBe(7)
  // Exactly the limit: an age of 12,000 ms already counts as stale, so the empty complete list
  // removes both tables.
  vi.advanceTimersByTime(12_000)
  shell.emit('peer:events', { complete: true, states: [] })
  expect(held()).toEqual({})
})

test('a table whose till isn’t heard any more stands as the back office knows it, and goes when that says so', () => {
  const taken = table('t1', { occupied: true, order_id: 'o1' })
  shell.emit('peer:events', { states: [taken] })
  // `silent` deletes the time of the last local sighting. The empty list can then remove t1 at
  // once, without the clock moving.
  shell.emit('peer:events', { states: [taken], silent: true })
  expect(held()).toEqual({ t1: 'o1' })
  shell.emit('peer:events', { complete: true, states: [] })
  expect(held()).toEqual({})
})

test('of what two sources say about an order, the later change counts', () => {
  const entry = (revision: number, total: number) => [
    table('t1', { occupied: true, order_id: 'o1', revision, total }),
  ]
  shell.emit('peer:events', { complete: true, states: entry(9, 12) })
  shell.emit('peer:events', { states: entry(10, 30) })
  // Revision 9 is below 10 and comes from the other source, so it is skipped. From the same source
  // it would be taken.
  shell.emit('peer:events', { complete: true, states: entry(9, 12) })
  expect(store.getState().tables.get('t1')?.total).toBe(30)
})

test('a freed table gives a notice and goes, unless the same message still holds it', () => {
  const freed = {
    event_type: 'table.changed',
    payload: { table_id: 't1', occupied: false, by: 'Bar', ended_order_id: 'o1' },
  }
  shell.emit('peer:events', { states: [table('t1', { occupied: true, order_id: 'o1' })] })
  shell.emit('peer:events', { events: [freed], states: [table('t1', { occupied: true, order_id: 'o3' })] })
  expect(held()).toEqual({ t1: 'o3' })
  shell.emit('peer:events', { events: [freed], states: [] })
  expect(held()).toEqual({})
  expect(store.getState()).toMatchObject({
    endedOrders: ['o1'],
    pulse: 3,
    lastNotice: expect.stringContaining('Bar'),
  })
})

test('switched off, the till knows nothing of the others until the next message', () => {
  shell.emit('peer:events', { states: [table('t1', { occupied: true, order_id: 'o1' })] })
  store.getState().setSyncEnabled(false)
  shell.emit('peer:events', { states: [table('t2', { occupied: true, order_id: 'o2' })] })
  expect([held(), store.getState().pulse]).toEqual([{}, 1])
})

test('what has to go back to guests is said also where tables aren’t shared', () => {
  store.getState().setSyncEnabled(false)
  shell.emit('peer:events', { events: [], states: [], moneyLeft: 10, moneyLeftAt: '5' })
  expect(useUnreadStore.getState().news).toMatchObject([{ message: expect.stringContaining('10,00') }])
})

test('what the back office says while a page opens is newer than what the till knew', async () => {
  // Ends the standing subscription, leaving the temporary listener of `startTableSharing` to
  // collect the message. It is applied after the empty answer; the reverse order would remove t1.
  subscribePeerEvents()()
  shell.answers['peer:tables'] = () => {
    shell.emit('peer:events', { complete: true, states: [table('t1', { occupied: true, order_id: 'o1' })] })
    return [{ events: [], states: [], complete: true }]
  }
  await startTableSharing()
  expect(held()).toEqual({ t1: 'o1' })
})
