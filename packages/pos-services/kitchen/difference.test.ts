/*
 * Checks difference with rows of short texts: the lines before, the lines now, and what cooks are
 * to be told. read turns each text into a Dish, and said puts the dishes in the answer back into
 * nearly the same notation, so a row can be read without knowing the objects.
 */
import { expect, test } from 'vitest'
import type { LineStatus } from '../orders/bill/order'
import { type Dish, difference } from './difference'

/** "a: 2 Pizza / no onion + Olives @2 ready": line a, with a note, an add-on, in the second course. */
function read(text: string): Dish {
  // The parts have to come in this order, and a text that doesn't fit throws here, before anything
  // is compared. The name is matched lazily, so that a final "ready" or "served" becomes the
  // status and not part of the name. A weight in brackets stays in the name.
  const [, line, qty, name, note, addOn, course, status] =
    /^(\w+): ([\d.]+) ([^/+@]+?)(?: \/ ([^+@]+?))?(?: \+ ([^@]+?))?(?: @(\d))?(?: (ready|served))?$/.exec(
      text,
    )!
  // Without a mark, a dish is in course 1 and sent, so not made yet. A row can give it one add-on
  // at most, once per unit.
  return {
    line: line!,
    qty: Number(qty),
    name: name!,
    note: note ?? null,
    addOns: addOn ? [{ name: addOn, qty: 1 }] : [],
    course: Number(course ?? 1),
    status: (status as LineStatus) ?? 'sent',
  }
}

/**
 * Line and status are left out: a row can't tell from which line a told dish came. Course 1 goes
 * unsaid, as in the input.
 */
const said = ({ qty, name, note, addOns, course }: Dish) =>
  [`${qty} ${name}`, note && `/ ${note}`, ...addOns.map((one) => `+ ${one.name}`), course > 1 && `@${course}`]
    .filter(Boolean)
    .join(' ')

// In "a unit with a note", line a keeps two of its three pizzas. The third is left over and goes
// to line b as the same dish with other words, hence one change and nothing more or fewer. In "a
// quarter of the bill given back", 2.25 rounds up to 3 units, so there is nothing to tell.
test.each<[string, string[], string[], string[]]>([
  ['sent for the first time', [], ['a: 2 Pizza', 'b: 1 Soup'], ['more 2 Pizza', 'more 1 Soup']],
  ['one taken off, one rung up', ['a: 1 Pizza'], ['b: 1 Pizza'], []],
  ['one more on a line of its own', ['a: 1 Pizza'], ['a: 1 Pizza', 'b: 1 Pizza'], ['more 1 Pizza']],
  ['one less', ['a: 2 Pizza'], ['a: 1 Pizza'], ['fewer 1 Pizza']],
  ['a unit on a line of its own', ['a: 3 Pizza'], ['a: 2 Pizza', 'b: 1 Pizza'], []],
  [
    'a unit with a note',
    ['a: 3 Pizza'],
    ['a: 2 Pizza', 'b: 1 Pizza / hot'],
    ['change 1 Pizza / hot, was 1 Pizza'],
  ],
  ['the end of a note', ['a: 1 Pizza / hot'], ['a: 1 Pizza'], ['change 1 Pizza, was 1 Pizza / hot']],
  [
    'a note on one of two kinds',
    ['a: 2 Pizza', 'b: 1 Pizza / no onion'],
    ['a: 2 Pizza', 'b: 1 Pizza / nuts'],
    ['change 1 Pizza / nuts, was that 1 Pizza / no onion'],
  ],
  [
    'two lines that swap their notes',
    ['a: 1 Pizza / hot', 'b: 1 Pizza'],
    ['a: 1 Pizza', 'b: 1 Pizza / hot'],
    [],
  ],
  ['an add-on', ['a: 1 Pizza'], ['a: 1 Pizza + Olives'], ['change 1 Pizza + Olives, was 1 Pizza']],
  ['another course', ['a: 1 Pizza'], ['a: 1 Pizza @2'], ['change 1 Pizza @2, was 1 Pizza']],
  ['another size', ['a: 1 Pizza'], ['a: 1 Pizza maxi'], ['change 1 Pizza maxi, was 1 Pizza']],
  ['another dish', ['a: 1 Pizza', 'b: 1 Soup'], ['b: 1 Soup', 'c: 1 Fish'], ['more 1 Fish', 'fewer 1 Pizza']],
  ['a piece that is weighed again', ['a: 1 Ham (1.000 kg)'], ['a: 1 Ham (1.200 kg)'], []],
  [
    'one of two pieces that is weighed again',
    ['a: 1 Steak (0.350 kg)', 'b: 1 Steak (0.500 kg)'],
    ['a: 1 Steak (0.350 kg)', 'b: 1 Steak (0.550 kg)'],
    ['change 1 Steak (0.550 kg), was 1 Steak (0.500 kg)'],
  ],
  ['weighed goods given back', ['a: 1 Ham (1.200 kg)'], [], ['fewer 1 Ham (1.200 kg)']],
  [
    'another piece of the same meat',
    ['a: 1 Steak (0.350 kg)'],
    ['a: 1 Steak (0.350 kg) + Feta', 'b: 1 Steak (0.500 kg)'],
    ['more 1 Steak (0.500 kg)', 'change 1 Steak (0.350 kg) + Feta, was 1 Steak (0.350 kg)'],
  ],
  ['a quarter of the bill given back', ['a: 3 Pizza'], ['a: 2.25 Pizza'], []],
  ['what is made is taken off', ['a: 2 Pizza ready'], ['a: 1 Pizza ready'], []],
  ['a served dish, and the same again', ['a: 1 Pizza served'], ['b: 1 Pizza'], ['more 1 Pizza']],
  ['a word about what is served', ['a: 1 Pizza served'], ['a: 1 Pizza / hot served'], []],
  ['a served dish is wanted again', ['a: 1 Pizza served'], ['a: 1 Pizza'], []],
])('%s', (_, before, now, told) => {
  const { more, changed, fewer } = difference(before.map(read), now.map(read))
  // Expected texts stand in this order: more, changed, fewer. "that" marks a change where the
  // order had the dish in another way, too.
  expect([
    ...more.map((dish) => `more ${said(dish)}`),
    ...changed.map(
      ({ dish, was, isOneOfMany }) => `change ${said(dish)}, was ${isOneOfMany ? 'that ' : ''}${said(was)}`,
    ),
    ...fewer.map((dish) => `fewer ${said(dish)}`),
  ]).toEqual(told)
})
