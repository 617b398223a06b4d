import { expect, test } from 'vitest'
import { insertRow } from './insert'
import { openTestStore } from './testing'

test('a row is written by name: what is left out gets its default, and a name that somebody sent stays a name', () => {
  const db = openTestStore()
  const written = () =>
    db.prepare("SELECT id, name, sort_order, zoltbook_floor_id FROM rooms WHERE id IN ('r1', 'r2')").all()
  db.write((tx) => insertRow(tx, 'rooms', { name: 'Terrace', id: 'r1', zoltbook_floor_id: undefined }))
  expect(written()).toEqual([{ id: 'r1', name: 'Terrace', sort_order: 0, zoltbook_floor_id: null }])
  const sent = { id: 'r2', 'name") VALUES (?, 2) --': 1 }
  expect(() => db.write((tx) => insertRow(tx, 'rooms', sent))).toThrow()
  expect(written()).toHaveLength(1)
})
