import { expect, test } from 'vitest'
import { coverChargeLine, coverVatMissing } from './cover-charge'
import { type Drag, ended, moved, nudged, type Resize } from './layout-editing'
import { SIZE_CLASSES, sizeClassOf, TABLE_SIZES } from './sizes'
import { tableView } from './state'

const order = {
  id: 'o1',
  table_id: 't',
  status: 'open',
  total: 30.1,
  paid_amount: 10,
  guests: 2,
  created_at: '',
} as const
const peer = (order_id: string) => ({ occupied: true, order_id })
const mark = { guestName: 'Ada', partySize: 2, slotTime: '19:30' }

test.each([
  ['free', {}, undefined, undefined, { occupied: false, openBills: 0 }],
  ['reserved', {}, undefined, mark, { occupied: false }],
  ['elsewhere', {}, peer('o2'), mark, { occupied: true, openBills: 1 }],
  ['occupied', { order }, peer('o1'), undefined, { openBills: 1, due: 20.1, paid: 10 }],
  ['occupied', { order }, peer('o2'), undefined, { openBills: 2 }],
  ['occupied', { order, conflict_order_ids: ['o1', 'o3'] }, undefined, undefined, { openBills: 2 }],
  ['ready', { order: { ...order, status: 'ready', paid_amount: 40 } }, undefined, undefined, { due: 0 }],
] as const)('a table is %s', (kind, table, other, booked, rest) => {
  const view = tableView({ order: null, conflict_order_ids: [], ...table } as never, other, booked)
  expect(view).toMatchObject({ kind, ...rest })
})

const at = (x: number, y: number, exact = false) => ({ x, y, exact })
const drag: Drag = {
  kind: 'drag',
  tableId: 't',
  from: at(0, 0),
  snapping: true,
  x: 100,
  y: 100,
  start: { x: 100, y: 100 },
  size: { width: 120, height: 80 },
  canvas: { width: 1000, height: 700 },
}

test.each([
  [at(4, 4), { kind: 'select', tableId: 't' }],
  [at(5, 0), { kind: 'move', tableId: 't', x: 100, y: 100 }],
  [at(33, 7), { kind: 'move', tableId: 't', x: 140, y: 100 }],
  [at(33, 7, true), { kind: 'move', tableId: 't', x: 133, y: 107 }],
  [at(5000, -5000), { kind: 'move', tableId: 't', x: 880, y: 0 }],
])('a table dragged by %o ends as %o', (pointer, outcome) => {
  expect(ended(moved(drag, pointer), pointer)).toEqual(outcome)
})

test('a round table stays round, and no table gets too small or too large', () => {
  const resize: Resize = {
    ...drag,
    kind: 'resize',
    shape: 'circle',
    start: { width: 100, height: 100 },
    width: 100,
    height: 100,
  }
  const to = (pointer: ReturnType<typeof at>, shape: 'rect' | 'circle' = 'circle') =>
    ended(moved({ ...resize, shape }, pointer), pointer)
  expect(to(at(3, 28))).toMatchObject({ width: 130, height: 130 })
  expect(to(at(2, 3))).toBeNull()
  expect(to(at(-900, -900), 'rect')).toMatchObject({ width: 60, height: 50 })
  expect(to(at(900, 900), 'rect')).toMatchObject({ width: 400, height: 300 })
  expect(nudged({ x: 10, y: 10 }, 'ArrowLeft', false)).toEqual({ x: 0, y: 10 })
})

test('a table made from a size class opens in that class again', () => {
  for (const size of SIZE_CLASSES)
    for (const shape of ['rect', 'circle'] as const) expect(sizeClassOf(TABLE_SIZES[size][shape])).toBe(size)
})

test.each([
  ['2,50', 3, 10, { qty: 3, unit_price: 2.5, vat_rate: 10 }],
  [1.005, 2.9, 0, { qty: 2, unit_price: 1, vat_rate: 0 }],
  ['0', 3, 10, null],
  ['', 3, 10, null],
  ['-1', 3, 10, null],
  ['2', null, 10, null],
  ['2', 3, undefined, null],
])('a cover of %s for %s guests at %s %%', (price, guests, vatRate, line) => {
  expect(coverChargeLine({ price, guests, vatRate })).toEqual(line)
  expect(coverVatMissing({ price, guests, vatRate })).toBe(vatRate === undefined)
})
