/*
 * Lets the till's data change while an answer of the back office is on its way, and checks what of
 * that answer may still be written. The test cloud composes the answer from `office`, then runs
 * `meanwhile` before handing it over, so the answer is older than the change. Before a test the
 * till has taken the answers once and mostly reads 'Old'; the test then sets `meanwhile`, asks
 * again and reads the database.
 */
import { openTestStore } from '@zoltpos/local-db/testing'
import type { Fields } from '@zoltpos/pos-core/fields'
import { type TestTill, testTill } from '@zoltpos/till/testing'
import { beforeEach, expect, test } from 'vitest'
import { combosSync } from '../catalogue/combos'
import { asking, beginAnew, heldBack, writeAnswer } from '../line/question'
import { accepted, type TestCloud, testCloud } from '../line/testing'
import { pullCustomers } from '../people/customers'
import { syncEmployees } from '../people/employees'
import { floorSync } from '../shop/floor-sync'
import { pullPrinterConfig } from '../shop/printer-config'
import { syncPosSettings } from '../shop/shared-settings'
import { syncMasterOnce } from './master'
import { startPulls, syncOnce } from './pull'

// What the back office last knew of the shop, and what is changed at the till while that is on its way.
const shop = (): Record<string, Fields> => ({
  '/api/sync/pull': {
    server_time: '2027-01-04 09:00:00',
    categories: [{ id: 'c', name: 'Old' }],
    products: [{ id: 'p', name: 'Old', price: 10, category_id: 'c' }],
    variants: [{ id: 'v', product_id: 'p', label: 'Old', price: 12 }],
    stock: [{ product_id: 'p', qty: 10 }],
    customers: [{ id: 'k', name: 'Old', loyalty_points: 500 }],
    settings: { 'suite.courses': 'old' },
  },
  '/api/pos/sync/master': {
    rev: 'r1',
    categories: [{ id: 'c', name: 'Old' }],
    products: [{ id: 'p', name: 'Old', price: 10, category_id: 'c' }],
  },
  '/api/pos/customers': { customers: [{ id: 'k', name: 'Old', loyalty_points: 500 }] },
  '/api/pos/employees': { employees: [{ id: 's', name: 'Old', pin_hash: '$2b$old' }] },
  '/api/pos/combos': { combos: [{ id: 'm', name: 'Old', price: 10, items: [] }] },
  '/api/pos/tables': {
    rooms: [{ id: 'r', name: 'Old' }],
    tables: [{ id: 't', room_id: 'r', name: 'Old' }],
    updated_at: '2027-01-04 09:00:00',
  },
  '/api/pos/printer-config': { config: { host: 'old' } },
  '/api/pos/settings/sync': { enforced: { 'printer.copies': '1' } },
})

/**
 * The path is both the key into `office` and what `meanwhile` is compared with. With a wrong one
 * the change would never happen and the test would prove nothing.
 */
const ASKS = {
  pull: { ask: syncOnce, path: '/api/sync/pull' },
  master: { ask: syncMasterOnce, path: '/api/pos/sync/master' },
  customers: { ask: pullCustomers, path: '/api/pos/customers' },
  employees: { ask: syncEmployees, path: '/api/pos/employees' },
  floor: { ask: floorSync, path: '/api/pos/tables' },
  menus: { ask: combosSync, path: '/api/pos/combos' },
  printer: { ask: pullPrinterConfig, path: '/api/pos/printer-config' },
  devices: { ask: syncPosSettings, path: '/api/pos/settings/sync' },
}

let till: TestTill
let cloud: TestCloud
let office: ReturnType<typeof shop>
/** Happens while the answer to this path is on its way. */
let meanwhile: { path: string; happens: () => unknown } | null
beforeEach(async () => {
  meanwhile = null
  office = shop()
  // The answer is put together before `meanwhile` runs: what happens() puts into `office` reaches
  // later questions, not the one under way. A path that `office` doesn't know gets a bare `ok:
  // true`.
  cloud = testCloud(async ({ path }) => {
    const [name = ''] = path.split('?')
    const answer = accepted({ ok: true, ...office[name] })
    if (name === meanwhile?.path) await meanwhile.happens()
    return answer
  })
  till = testTill(openTestStore(), { cloud })
  till.settings.set('cloud.catalog_full_pushed', '1')
  for (const { ask } of Object.values(ASKS)) await ask(till)
})

const run = (...statements: string[]) =>
  till.db.write((tx) => {
    for (const sql of statements) tx.prepare(sql).run()
  })
/**
 * The first row as text: a count of 0 reads '0', and no row at all gives an empty string.
 */
const read = (sql: string) => Object.values(till.db.prepare(sql).get() ?? {}).join()

const REDEEM = 'UPDATE customers SET loyalty_points = 0, pending_push ='
const POINTS = 'SELECT loyalty_points FROM customers'
const nameOf = (table: string, id: string) => `SELECT name FROM ${table} WHERE id = '${id}'`
const setting = (key: string) => `SELECT value FROM settings WHERE key = '${key}'`
const choose = (key: string) => `UPDATE settings SET value = 'new' WHERE key = '${key}'`
const rename = (table: string, id: string) => `UPDATE ${table} SET name = 'New' WHERE id = '${id}'`

// A row holds the name, the pull, the statements run while its answer is under way, the query and
// what it must read then. For the points that is 500 before, 0 after the disturbed pull and 500
// again after the next, because the office still says 500.
test.each<[string, keyof typeof ASKS, string[], string, string]>([
  ['points that are redeemed and sent', 'pull', [`${REDEEM} 1`, `${REDEEM} 0`], POINTS, '0'],
  ['points, in a list', 'customers', [`${REDEEM} 0`], POINTS, '0'],
  ['an erased customer', 'pull', ['DELETE FROM customers'], 'SELECT COUNT(*) FROM customers', '0'],
  ['a product', 'pull', [rename('products', 'p')], nameOf('products', 'p'), 'New'],
  ['a product, in the master', 'master', [rename('products', 'p')], nameOf('products', 'p'), 'New'],
  ['a size', 'pull', [rename('product_variants', 'v')], nameOf('product_variants', 'v'), 'New'],
  ['a category', 'pull', [rename('categories', 'c')], nameOf('categories', 'c'), 'New'],
  ['stock', 'pull', ['UPDATE inventory SET qty = 9'], 'SELECT qty FROM inventory', '9'],
  ['a member of staff', 'employees', [rename('staff', 's')], nameOf('staff', 's'), 'New'],
  ['a table', 'floor', [rename('tables', 't')], nameOf('tables', 't'), 'New'],
  ['a menu', 'menus', [rename('combos', 'm')], nameOf('combos', 'm'), 'New'],
  ['the printer', 'printer', [choose('printer.config')], setting('printer.config'), 'new'],
  ['a device', 'devices', [choose('printer.copies')], setting('printer.copies'), 'new'],
])(
  '%s: what changes while the answer is on its way stays; the next one counts',
  async (_, from, changes, sql, here) => {
    const { ask, path } = ASKS[from]
    const before = read(sql)
    run("DELETE FROM settings WHERE key = 'cloud.master_rev'")
    meanwhile = { path, happens: () => run(...changes) }
    await ask(till)
    expect(read(sql)).toBe(here)
    meanwhile = null
    // The office never heard of the change, so an undisturbed answer brings the first value back:
    // a row is kept from one answer, not for good.
    await ask(till)
    expect(read(sql)).toBe(before)
  },
)

test('a price that reaches the back office after it has answered stays', async () => {
  // The price changes before the question is asked, while its outbox row still waits. During the
  // answer just that row goes, and the answer still says 10, so the vanished outbox row must be
  // enough to keep the 9.
  run(
    'UPDATE products SET price = 9',
    "INSERT INTO catalog_outbox VALUES ('product:p', 'product', 'p', '{}', 0, '')",
  )
  meanwhile = { path: ASKS.pull.path, happens: () => run('DELETE FROM catalog_outbox') }
  await syncOnce(till)
  expect(read('SELECT price FROM products')).toBe('9')
})

test('what a newer answer has written stays, and need not come again', async () => {
  run("UPDATE customers SET name = 'Other'")
  meanwhile = {
    path: ASKS.pull.path,
    async happens() {
      office[ASKS.customers.path] = { customers: [{ id: 'k', name: 'Newer' }] }
      await pullCustomers(till)
    },
  }
  office[ASKS.pull.path]!.server_time = '2027-01-04 10:00:00'
  await syncOnce(till)
  // The pull still says 'Old' for a customer that the list has just written. That doesn't count as
  // held back, so the time may move on from the 09:00 of the first fill to 10:00.
  expect([read(nameOf('customers', 'k')), heldBack(till)]).toEqual(['Newer', 0])
  expect(till.settings.get('cloud.last_sync_at')).toBe('2027-01-04 10:00:00')
})

test('the places of the articles, which only the master tells, arrive although a pull came between', async () => {
  run('DELETE FROM products', "DELETE FROM settings WHERE key = 'cloud.master_rev'")
  const master = office[ASKS.master.path]!
  master.products = [{ id: 'p', name: 'Old', price: 10, category_id: 'c', sort_order: 7 }]
  // The inner pull brings p back without a sort_order. The 7 stands in the master's list alone,
  // whose revision is r1 both times, so a first call that left something out mustn't make the
  // second look needless.
  meanwhile = { path: ASKS.master.path, happens: () => syncOnce(till) }
  await syncMasterOnce(till)
  meanwhile = null
  await syncMasterOnce(till)
  expect(read('SELECT sort_order FROM products')).toBe('7')
})

test('of a plan that is older than the last one nothing is taken', async () => {
  const plan = office[ASKS.floor.path]!
  office[ASKS.floor.path] = { ...plan, tables: [{ id: 'gone', room_id: 'r', name: 'Gone' }] }
  meanwhile = {
    path: ASKS.floor.path,
    async happens() {
      // Must come before floorSync, which asks the same path and would otherwise start happens()
      // again without end.
      meanwhile = null
      office[ASKS.floor.path] = plan
      await floorSync(till)
    },
  }
  await floorSync(till)
  // The late plan neither adds `gone` nor switches off t, which it doesn't list.
  expect(till.db.prepare('SELECT id, active FROM tables').all()).toEqual([{ id: 't', active: 1 }])
})

test('a pull that left something out is made again within a minute, from the same time', async () => {
  till.settings.set('pos.sync_cadence', 'nightly')
  const asked = () => cloud.asked.flatMap(({ path }) => /pull.*since=(.*)/.exec(path)?.[1] ?? [])
  const stop = startPulls(till)
  await till.clock.advance(4 * 60_000)
  const before = asked().length
  meanwhile = { path: ASKS.pull.path, happens: () => run(`${REDEEM} 0`) }
  await syncOnce(till)
  meanwhile = null
  await till.clock.advance(4 * 60_000)
  stop()
  // Two pulls: the disturbed one and a single one by the minute loop, whose later rounds find
  // nothing new held back. Both ask from 09:00:00 less 90 seconds, which is 08:58:30 in URL
  // encoding.
  expect(asked().slice(before)).toEqual(Array(2).fill('2027-01-04%2008%3A58%3A30'))
})

test.each([
  ['was emptied', () => run('DELETE FROM questions')],
  ['got another token', () => beginAnew(till)],
])('a till that %s since it asked writes nothing of the answer', async (_, happens) => {
  // With no customer left, a row found afterwards can only come from the answer.
  run('DELETE FROM customers')
  for (const { ask, path } of [ASKS.pull, ASKS.customers]) {
    meanwhile = { path, happens }
    await ask(till)
    expect(read('SELECT COUNT(*) FROM customers')).toBe('0')
  }
})

test('an answer can write no table that nobody watches', async () => {
  // Although a question is open, the write is refused, with an error that names the table.
  const write = asking(till, async (question) =>
    writeAnswer(till, question, (tx) => tx.prepare('DELETE FROM orders').run()),
  )
  await expect(write).rejects.toThrow('orders')
})

test('a device that has got the back office’s address takes nothing from the shop', async () => {
  const stored = () =>
    ['combos', 'tables', 'products', 'customers', 'staff'].map((table) =>
      till.db.prepare(`SELECT * FROM ${table}`).all(),
    )
  const before = stored()
  // An accepted reply with neither `ok` nor lists must not be read as a shop that has nothing.
  cloud.reply = ({ method }) => accepted(method === 'POST' ? { ok: true } : { status: 'up' })
  cloud.asked.length = 0
  for (const { ask } of Object.values(ASKS)) await ask(till)
  expect(stored()).toEqual(before)
  expect(cloud.asked.filter(({ path }) => path === '/api/pos/floor')).toEqual([])
})
