/*
 * Feeds `endedOrderEvents` with reports of ended orders and checks which ids come out as events.
 * The `seen` set is handed in, so a test can carry it from one call to the next or fill it
 * beforehand.
 */
import { expect, test } from 'vitest'
import { endedOrderEvents } from './poll'

function told(
  ended: object[],
  seen: Set<string>,
  open: [id: string, reopened: boolean][] = [],
  cap?: number,
) {
  const orders = open.map(([id, reopened]) => [id, { version: 1, reopened: Number(reopened) }] as const)
  return endedOrderEvents(ended, seen, new Map(orders), cap).map(({ payload }) => payload.order_id)
}

test('an order that several tills report as paid is told once', () => {
  const seen = new Set<string>()
  // Only 'a' passes: 'b' is cancelled but not open here, and the third has no id.
  const ended = [
    { order_id: 'a', status: 'closed' },
    { order_id: 'b', status: 'cancelled' },
    { status: 'closed' },
  ]
  expect([told(ended, seen), told(ended, seen)]).toEqual([['a'], []])
  expect(
    told(
      [
        { order_id: 'c', status: 'closed' },
        { order_id: 'd', status: 'closed' },
      ],
      seen,
      [],
      2,
    ),
  ).toEqual(['c', 'd'])
  // With 'a' from before, the set grew to three; the cap of 2 drops the oldest.
  expect([...seen]).toEqual(['c', 'd'])
})

test('an order that was taken up again stays open until somebody takes its money anew', () => {
  // This till was started again since, and doesn't remember what it has heard.
  const seen = new Set<string>()
  const copy = { order_id: 'a', status: 'closed', paid_here: false }
  expect(told([copy], seen, [['a', true]])).toEqual([])
  expect(told([{ ...copy, paid_here: true }], seen, [['a', true]])).toEqual(['a'])
})

test('an order that is taken over a moment after its payment is closed all the same', () => {
  // 'a' is already in `seen`, yet `paid_here` on an open order overrides that.
  const paid = { order_id: 'a', status: 'closed', paid_here: true }
  expect(told([paid], new Set(['a']), [['a', false]])).toEqual(['a'])
})
