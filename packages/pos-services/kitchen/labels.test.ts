/*
 * Writes settings into a store of its own for each case, then checks the kitchen's language and
 * course names read back from it.
 */
import { writeSetting } from '@zoltpos/local-db/settings'
import { openTestStore } from '@zoltpos/local-db/testing'
import { expect, test } from 'vitest'
import { comandaLabels, courseNameFor } from './labels'

const openDb = (settings: Record<string, string>) => {
  const db = openTestStore()
  db.write((tx) => {
    for (const [key, value] of Object.entries(settings)) writeSetting(tx, key, value)
  })
  return db
}

// Region and capitals don't matter; German has no labels, so it gets the French ones.
test.each([
  ['nl-BE', 'KEUKEN'],
  ['de', 'CUISINE'],
  ['', 'CUISINE'],
  ['IT', 'CUCINA'],
])('a till that speaks "%s" calls the kitchen %s', (app_language, kitchen) => {
  expect(comandaLabels(openDb({ app_language })).kitchen).toBe(kitchen)
})

// "2.7" is cut to 2 and its label trimmed. Course 0 keeps the usual name, as the shop's list
// counts only from 1; blank labels, null entries and broken JSON fall back too.
test.each([
  ['[{"course":"2.7","label":" Pasta "}]', 2, 'Pasta'],
  ['[{"course":2,"label":"  "}]', 2, 'Premiers plats'],
  ['[{"course":0,"label":"Bread"}]', 0, 'Couvert'],
  ['[null]', 7, 'Service 7'],
  ['{broken', 1, 'Entrées'],
])('with the shop’s courses %s, course %i is "%s"', (courses, course, name) => {
  expect(courseNameFor(openDb({ 'suite.courses': courses }), course)).toBe(name)
})
