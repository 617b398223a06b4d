/*
 * Checks against a test store which columns a write really touches, and that column names can't
 * smuggle in SQL.
 */
import { expect, test } from 'vitest'
import { insertRow, isKnownRow, writeNews } from './insert'
import { openTestStore } from './testing'

test('a row is written by name: what is left out gets its default, and a name that somebody sent stays a name', () => {
  const db = openTestStore()
  const written = () =>
    db.prepare("SELECT id, name, sort_order, zoltbook_floor_id FROM rooms WHERE id IN ('r1', 'r2')").all()
  // `sort_order` is not named and gets its default 0; `zoltbook_floor_id` is named but undefined,
  // and ends up null.
  db.write((tx) => insertRow(tx, 'rooms', { name: 'Terrace', id: 'r1', zoltbook_floor_id: undefined }))
  expect(written()).toEqual([{ id: 'r1', name: 'Terrace', sort_order: 0, zoltbook_floor_id: null }])
  const sent = { id: 'r2', 'name") VALUES (?, 2) --': 1 }
  expect(() => db.write((tx) => insertRow(tx, 'rooms', sent))).toThrow()
  expect(written()).toHaveLength(1)
})

test('over a row that is there only what differs is written', () => {
  const db = openTestStore()
  const room = () => db.prepare("SELECT * FROM rooms WHERE id = 'r1'").get()
  const write = (row: { id: string; name: string; sort_order?: number }) =>
    db.write((tx) => writeNews(tx, 'rooms', row, room()))
  write({ id: 'r1', name: 'Terrace', sort_order: 3 })
  // SQLite fires this whenever an UPDATE names the column, even with an equal value, so it catches
  // a needless write.
  db.write((tx) =>
    tx
      .prepare(
        "CREATE TEMP TRIGGER named AFTER UPDATE OF name ON rooms BEGIN SELECT RAISE(ABORT, 'name written'); END",
      )
      .run(),
  )
  write({ id: 'r1', name: 'Terrace', sort_order: 4 })
  expect(room()).toMatchObject({ name: 'Terrace', sort_order: 4 })
  // Only the columns given are compared; the missing `sort_order` doesn't count as a difference.
  expect(isKnownRow({ id: 'r1', name: 'Terrace' }, room())).toBe(true)
  expect(() => write({ id: 'r1', name: 'Garden' })).toThrow('name written')
})
