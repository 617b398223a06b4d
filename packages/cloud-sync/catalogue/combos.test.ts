/*
 * Runs the combo sync against a test back office and looks at both ends, the till's tables and the
 * shop of that back office. Each test starts from a till that has synced once, so a combo is there
 * already and counts as agreed.
 */
import type { TestTill } from '@zoltpos/till/testing'
import { beforeEach, expect, test } from 'vitest'
import type { BackOffice } from '../../../tools/back-office/back-office'
import { startConnected } from '../../../tools/back-office/testing'
import { combosSync, localComboChanges, pushLocalCombos } from './combos'

let office: BackOffice
let till: TestTill
beforeEach(async () => {
  ;({ office, till } = await startConnected())
  await combosSync(till)
})

const edit = (sql: string) => till.db.write((tx) => tx.prepare(sql).run())
const combos = () => till.db.prepare('SELECT name, price FROM combos WHERE active = 1').all()

// The fingerprint is taken from the row as stored, after the unknown article became null, so the
// lost id doesn't look like a local edit.
test('a combo whose articles are unknown here is sold all the same and counts as agreed', () => {
  expect(combos()).toEqual([{ name: 'Menu pranzo', price: 11 }])
  expect(till.db.prepare('SELECT product_id, product_name FROM combo_items ORDER BY rowid').get()).toEqual({
    product_id: null,
    product_name: 'Margherita',
  })
  expect(localComboChanges(till.db).total).toBe(0)
})

test('a price changed here goes up before anything comes down', async () => {
  edit('UPDATE combos SET price = 12')
  // Only the first POST fails. The second sync sends the price of 12, then fetches again, so the
  // old 11 never replaces it.
  office.fault({ method: 'POST', path: '/api/pos/combos', status: 500, times: 1 })
  expect(await combosSync(till)).toEqual({ ok: false, reason: 'push_failed' })
  expect(combos()).toMatchObject([{ price: 12 }])
  expect(await combosSync(till)).toEqual({ ok: true })
  expect(office.shop.combos[0]?.price).toBe(12)
})

test('a combo ends on both sides, wherever it was taken off', async () => {
  office.change((shop) => void shop.combos.push({ id: 'b', name: 'Bambini', price: 8, items: [] }))
  await combosSync(till)
  expect(combos()).toHaveLength(2)
  office.change((shop) => void shop.combos.splice(0, 1))
  await combosSync(till)
  expect(combos()).toEqual([{ name: 'Bambini', price: 8 }])
  // An inactive combo that still has an agreed fingerprint counts as deleted here.
  edit('UPDATE combos SET active = 0')
  await pushLocalCombos(till)
  expect(office.shop.combos).toEqual([])
})
