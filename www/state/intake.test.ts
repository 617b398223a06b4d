import { deliveryOrder } from '@zoltpos/cloud-sync/orders/incoming'
import type { IntakeEntry } from '@zoltpos/pos-core/intake'
import { expect, test } from 'vitest'
import { shell } from '../shell/testing'
import {
  deliveryNamesMismatch,
  deliveryOrderNote,
  dispatchDeliveryOrderOnce,
  matchDeliveryCombo,
  matchDeliveryProduct,
  modifierNotes,
  setDeliveryPrepStage,
  unmatchedDeliveryLines,
} from './delivery'
import { intakeEntryState, newIntakeEntry, staleIntakeKeys } from './intake'

const DAY = 24 * 3600_000
const item = { product_id: 'p', name: 'Soup', qty: 1, unit_price: 5, vat_rate: 10 }
/**
 * Entries are made at time 0, so the times in the journal test can be read as ages.
 */
const entry = (change: Partial<IntakeEntry> = {}): IntakeEntry => ({
  ...newIntakeEntry({ source: 'kiosk', id: '1', items: [item], note: '', resolveAction: 'ack', now: 0 }),
  ...change,
})

test('lines without a quantity are no lines', () =>
  expect(
    newIntakeEntry({
      source: 'kiosk',
      id: '1',
      items: [{ ...item, qty: 0 }, item],
      note: '',
      resolveAction: 'ack',
    }).items,
  ).toEqual([item]))

test('an order is new, stuck or in the kitchen', () =>
  expect([undefined, entry(), entry({ fired: true })].map(intakeEntryState)).toEqual([
    'show',
    'incomplete',
    'hide',
  ]))

// The limit of three days is exclusive. At 3 * DAY an entry from 0 is exactly that old and stays,
// while one from -1 is a millisecond past it. A finished entry stays as long as it is listed, an
// unfinished one stays without being listed, and entries of another source are left alone.
test('the journal forgets what is old, and what is finished and no longer listed', () => {
  const entries = {
    'kiosk:old': entry({ at: -1 }),
    'kiosk:listed': entry({ resolved: true }),
    'kiosk:gone': entry({ resolved: true }),
    'kiosk:stuck': entry(),
    'online:old': entry({ source: 'online', at: -1 }),
  }
  expect(staleIntakeKeys(entries, new Set(['kiosk:listed']), 'kiosk', 3 * DAY)).toEqual([
    'kiosk:old',
    'kiosk:gone',
  ])
})

/**
 * 'Salad' and 'salad ' count as the same name, since case and outer spaces are ignored.
 */
const products = [
  { id: 'p1', name: 'Margherita', sku: 'M-1' },
  { id: 'p2', name: 'Cola', barcode: '540' },
  { id: 'p3', name: 'Salad' },
  { id: 'p4', name: 'salad ' },
]
const combos = [{ id: 'c1', name: 'Lunch' }]

// The name 'Salad' alone fits two articles, so none is chosen; the id p4 settles it. A reference
// may also be an SKU in another case: 'm-1' finds 'M-1'. For a combo, a reference that is not its
// own id rules out the match by name.
test.each<[Parameters<typeof matchDeliveryProduct>[0], string | undefined]>([
  [{ name: ' margherita', pos_item_id: 'm-1' }, 'p1'],
  // The reference leads to another article: only the name counts.
  [{ name: 'Cola', pos_item_id: 'M-1' }, 'p2'],
  [{ name: 'Salad' }, undefined],
  [{ name: 'Salad', pos_item_id: 'p4' }, 'p4'],
  [{ name: 'Lunch' }, 'c1'],
  [{ name: 'Lunch', pos_item_id: 'c2' }, undefined],
])('the platform line %o is %s', (line, id) =>
  expect((matchDeliveryProduct(line, products) ?? matchDeliveryCombo(line, combos))?.id).toBe(id),
)

test('lines that match nothing are named once; a wrong reference is told', () => {
  // Cola points to p1, which is Margherita: the line still matches by its name, but counts as a
  // mismatch.
  const lines = [{ name: 'Soup' }, { name: 'Soup' }, { name: 'Lunch' }, { name: 'Cola', pos_item_id: 'p1' }]
  expect(unmatchedDeliveryLines({ lines }, products, combos)).toEqual(['Soup'])
  expect([
    deliveryNamesMismatch({ lines }, products),
    deliveryNamesMismatch({ lines: [] }, products),
  ]).toEqual([true, false])
})

test('what the kitchen reads about an order from a platform', () => {
  const order = { platform: 'ubereats', display_id: 'A12', note: '', cutlery_note: 'for 2' }
  expect(deliveryOrderNote(order, 'Cutlery')).toBe('Uber Eats #A12 · Cutlery : for 2')
  const cheese = { name: 'Cheese', qty: 2, modifiers: [{ name: 'melted', qty: 1 }] }
  const pizza = { name: 'Pizza', qty: 1, unit_price: 9, modifiers: [cheese] }
  // A count of 1 is left out, and a modifier's own modifiers follow it as lines of their own.
  expect(modifierNotes(deliveryOrder({ id: 'd', lines: [pizza] }).lines[0]!.modifiers)).toEqual([
    '+ 2× Cheese',
    '+ melted',
  ])
})

test('an order is taken in once at a time, and again after a failure', async () => {
  let runs = 0
  // Replaced by the promise's reject function once inject runs, so the test chooses the moment of
  // failure.
  let fail = (_error: Error) => {}
  const inject = () =>
    new Promise<void>((_done, failed) => {
      runs++
      fail = failed
    })
  // The second call comes while the first is still open and shares its outcome: one run, two
  // rejections.
  const both = [dispatchDeliveryOrderOnce('a', inject), dispatchDeliveryOrderOnce('a', inject)]
  fail(new Error('offline'))
  expect((await Promise.allSettled(both)).map(({ status }) => status)).toEqual(['rejected', 'rejected'])
  expect(runs).toBe(1)
  // The failure has freed the id, so inject runs again. This promise stays open, hence it is not
  // awaited.
  void dispatchDeliveryOrderOnce('a', inject).catch(() => {})
  expect(runs).toBe(2)
})

test('a stage that the platform did not take is not told as done', async () => {
  shell.answers['delivery:resolve'] = () => ({ ok: false })
  expect(await setDeliveryPrepStage('d1', 'in_kitchen')).toBe(false)
  expect(shell.called('delivery:resolve')).toEqual([['d1', 'prep_stage', undefined, { stage: 'in_kitchen' }]])
})
