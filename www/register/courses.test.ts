/*
 * Checks the names of courses, the reading of stored definitions and the progress of a cart
 * through its courses.
 */
import '../shell/testing'
import { afterEach, expect, test } from 'vitest'
import { translator } from '../shell/i18n/translator'
import type { CartLine } from './cart/cart'
import { courseLabel, courseProgress, defaultCourseDefs, parseCourseDefs, setCourseDefs } from './courses'

// The expected labels are French, so the language has to be set before any test runs. The
// installed courses are shared by the whole module, hence the reset after each test.
await translator.changeLanguage('fr')
afterEach(() => setCourseDefs(defaultCourseDefs(), false))

test('a shop names its courses, and the rest keep their names', () => {
  expect([0, 1, 7].map(courseLabel)).toEqual(['Couvert', 'Entrées', 'Service 7'])
  // The course "2" becomes a number and the label loses its spaces. Course 3 is not in the list
  // and falls back to its translation.
  setCourseDefs(parseCourseDefs('[{"course":"2","label":" Pizza ","auto_fire":1}]'))
  expect([2, 3].map(courseLabel)).toEqual(['Pizza', 'Plats'])
})

test.each([null, 'nonsense', '{}', '[{"course":0,"label":"X"},{"course":2,"label":" "},null]'])(
  'unusable courses %s are the usual five',
  (stored) => expect(parseCourseDefs(stored).map(({ course }) => course)).toEqual([1, 2, 3, 4, 5]),
)

test('the first services count as one, and the next is the first that waits', () => {
  const line = (course: number | undefined, qty: number, status: CartLine['status']) => ({
    course,
    qty,
    status,
    product_name: 'Steak',
    db_id: 'x',
  })
  // Two covers and one line without a course make three in course 1. Course 3 is next although
  // course 4 has already gone, and its 1.347 kg count as one item.
  expect(
    courseProgress([
      line(0, 2, 'sent'),
      line(undefined, 1, 'ready'),
      // A fish of 1.347 kg.
      line(3, 1.347, 'pending'),
      line(4, 1, 'sent'),
    ]),
  ).toEqual({
    courses: [
      { course: 1, qty: 3, sent: true },
      { course: 3, qty: 1, sent: false },
      { course: 4, qty: 1, sent: true },
    ],
    sent: 2,
    total: 3,
    next: 3,
  })
})
