/*
 * Runs the schema migrations on databases in memory and checks what becomes of the data in them.
 * Most tests stop the chain at an old version, insert rows as a till of that time might have had
 * them, and then run the rest. Others cover a step that fails or was half done, the completion at
 * each start through `completeSchema`, and the default settings, which must never replace what a
 * shop has set.
 */
import Database from 'better-sqlite3-multiple-ciphers'
import { expect, test } from 'vitest'
import { createStore } from '../store'
import { openTestStore } from '../testing'
import { reseedMigrationSettings, seedDemoData } from './defaults'
import { completeSchema, currentVersion, runMigrations } from './migrate'

/** A database as release `version` left it, filled by `sql`, then started with the release of today. */
function upgraded(version: number, sql: string, locale = 'fr') {
  // The same connection serves both runs, since a database in memory is gone once it closes.
  const database = new Database(':memory:')
  runMigrations(database, { upTo: version })
  database.exec(sql)
  runMigrations(database, { locale })
  // `raw` gives rows as arrays in the order of the columns, hence the nested arrays in the
  // expectations.
  return (query: string) => database.prepare(query).raw().all()
}

test('a new database ends at version 82, without 77 and without leftovers of a rebuild', () => {
  const db = openTestStore()
  // 81 rows up to version 82, because 77 is left out of the chain.
  expect(db.prepare('SELECT count(*) AS rows, max(version) AS last FROM schema_version').get()).toEqual({
    rows: 81,
    last: 82,
  })
  expect(
    db.prepare("SELECT name FROM sqlite_master WHERE name IN ('orders_new', 'products_v19')").all(),
  ).toEqual([])
  // An empty answer means that no rebuild left a row pointing at a missing parent.
  expect(db.prepare('PRAGMA foreign_key_check').all()).toEqual([])
})

test('the counter becomes an order type, and orders keep every value and their lines', () => {
  // Version 7 is the last before `orders` is rebuilt to allow the new type. The values differ from
  // the defaults so that a column forgotten in the copy would show.
  const rows = upgraded(
    7,
    `INSERT INTO orders (id, type, total, notes, created_at, suite_mode)
       VALUES ('o1', 'delivery', 12.5, 'ring twice', '2020-01-01 10:00:00', 1);
     INSERT INTO order_items (id, order_id, product_name, unit_price) VALUES ('i1', 'o1', 'Soup', 12.5)`,
  )
  expect(rows('SELECT id, type, total, notes, created_at, suite_mode FROM orders')).toEqual([
    ['o1', 'delivery', 12.5, 'ring twice', '2020-01-01 10:00:00', 1],
  ])
  // The line must outlive the removal of the old `orders` table that it refers to.
  expect(rows('SELECT order_id FROM order_items')).toEqual([['o1']])
  // Goes through only if the rebuilt table accepts 'counter'.
  expect(rows("INSERT INTO orders (id, type) VALUES ('o2', 'counter') RETURNING type")).toEqual([['counter']])
})

test('staff without a code get the next free one', () => {
  // NULL and '' both count as no code. Ada gets 001, Bo keeps 002, so Cy goes on with 003 and Di
  // with 004.
  const rows = upgraded(
    16,
    `INSERT INTO staff (id, name, pin_hash, role, cashier_code) VALUES
       ('a', 'Ada', '', 'admin', NULL), ('b', 'Bo', '', 'waiter', '002'),
       ('c', 'Cy', '', 'waiter', ''), ('d', 'Di', '', 'waiter', NULL)`,
  )
  expect(rows('SELECT name, cashier_code FROM staff ORDER BY id')).toEqual([
    ['Ada', '001'],
    ['Bo', '002'],
    ['Cy', '003'],
    ['Di', '004'],
  ])
})

test('the demonstration menu and staff retire; what the shop edited stays', () => {
  // Each kind has one row like the demonstration data and others that differ: 's2' has another
  // code, 'p2' another VAT rate, 'p3' another name.
  const rows = upgraded(
    17,
    `INSERT INTO staff (id, name, pin_hash, role, cashier_code) VALUES
       ('s1', 'Admin', '', 'admin', '001'), ('s2', 'Admin', '', 'admin', '007');
     INSERT INTO categories (id, name) VALUES ('c1', 'Pizze'), ('c2', 'Dolci');
     INSERT INTO products (id, category_id, name, vat_rate, price) VALUES
       ('p1', 'c1', 'Margherita', 10, 7), ('p2', 'c2', 'Tiramisù', 12, 5), ('p3', 'c2', 'Sorbetto', 10, 4);
     INSERT INTO orders (id) VALUES ('o1');
     INSERT INTO order_items (id, order_id, product_id, product_name, unit_price)
       VALUES ('i1', 'o1', 'p1', 'Margherita', 7)`,
  )
  expect(rows('SELECT id FROM staff WHERE active = 1')).toEqual([['s2']])
  expect(rows('SELECT id, price FROM products WHERE active = 1 ORDER BY id')).toEqual([
    ['p2', 5],
    ['p3', 4],
  ])
  // 'c1' held only the retired 'p1' and goes with it, while 'c2' still has active products.
  expect(rows('SELECT id FROM categories WHERE active = 1')).toEqual([['c2']])
  // Retired products are switched off, not deleted, so old order lines keep their reference.
  expect(rows('SELECT product_id FROM order_items')).toEqual([['p1']])
  // Deleting a category must succeed although products refer to it; they stay, with no category.
  expect(rows("DELETE FROM categories WHERE id = 'c2' RETURNING id")).toEqual([['c2']])
  expect(rows("SELECT category_id FROM products WHERE id = 'p3'")).toEqual([[null]])
})

/**
 * Puts both texts into the SQL as they are, so neither may contain a single quote. REPLACE is
 * needed where the chain has already written the key.
 */
const setting = (key: string, value: string) =>
  `INSERT OR REPLACE INTO settings (key, value) VALUES ('${key}', '${value}')`

// An undefined result means that the row is gone. The pairs show that only the untouched default
// is changed: '["Bar","Garden","Van"]' and 'Da Ada' come through as they were.
test.each([
  [40, 'price_list_names', '["Sala","Asporto","Delivery"]', '["Dine-in","Takeaway","Delivery"]'],
  [40, 'price_list_names', '["Bar","Garden","Van"]', '["Bar","Garden","Van"]'],
  [42, 'restaurant_name', 'Il Mio Ristorante', undefined],
  [42, 'restaurant_name', 'Da Ada', 'Da Ada'],
  [38, 'update.current_version', '1.0.0.1', ''],
  [81, 'cloud.master_rev', '17', undefined],
])('from version %i the setting %s %s becomes %s', (version, key, before, after) => {
  const rows = upgraded(version, setting(key, before), 'en-GB')
  expect(rows(`SELECT value FROM settings WHERE key = '${key}'`)).toEqual(
    after === undefined ? [] : [[after]],
  )
})

test.each([
  ['epson', 'production'],
  ['simulator', 'simulator'],
  ['', 'simulator'],
])('a till with the fiscal printer protocol "%s" prints in mode %s', (protocol, mode) => {
  // The mode starts as 'simulator' in every row, so the protocol alone decides the result.
  const rows = upgraded(60, `${setting('rt.mode', 'simulator')}; ${setting('rt.protocol', protocol)}`)
  expect(rows("SELECT value FROM settings WHERE key = 'rt.mode'")).toEqual([[mode]])
})

test('rooms get the size that their tables need', () => {
  // 't1' reaches 1114 + 120 = 1234 across, which gives a room of 1300, and 420 + 80 = 500 down,
  // which stays at the 700 that an empty room gets too. 't2' at 5000 is inactive and must not
  // stretch the room.
  const rows = upgraded(
    52,
    `INSERT INTO rooms (id, name) VALUES ('r1', 'Hall'), ('r2', 'Empty');
     INSERT INTO tables (id, room_id, name, x, width, y, height, shape, active) VALUES
       ('t1', 'r1', '1', 1114, 120, 420, 80, 'circle', 1), ('t2', 'r1', '2', 5000, 120, 0, 80, 'rect', 0)`,
  )
  expect(rows('SELECT width_cm, height_cm FROM rooms ORDER BY id')).toEqual([
    [1300, 700],
    [1000, 700],
  ])
  // The cloud has its own word for a shape: 'circle' becomes 'round', 'rect' stays.
  expect(rows('SELECT shape_cloud FROM tables ORDER BY id')).toEqual([['round'], ['rect']])
})

test('what was cashed, voided and sent before is known afterwards', () => {
  const rows = upgraded(
    54,
    `INSERT INTO orders (id) VALUES ('paid'), ('voided'), ('open');
     INSERT INTO receipts (id, order_id, receipt_number, payment_method, total, voided, cloud_status) VALUES
       ('r1', 'paid', 1, 'cash', 12.5, 0, 'uploaded'), ('r2', 'paid', 2, 'card', 7.5, 1, 'uploaded'),
       ('r3', 'voided', 3, 'cash', 4, 1, 'pending')`,
  )
  // Only receipts that aren't voided count: 'paid' has 12.5 and not 20, and 'voided' comes out
  // like an order never cashed.
  expect(rows('SELECT id, paid_amount, inventory_applied FROM orders ORDER BY id')).toEqual([
    ['open', 0, 0],
    ['paid', 12.5, 1],
    ['voided', 0, 0],
  ])
  // The cloud must hear of a void only if it has the receipt: 'r2' was uploaded and waits, 'r3'
  // never was. Both count as applied here.
  expect(rows('SELECT id, cloud_void_status, void_applied FROM receipts ORDER BY id')).toEqual([
    ['r1', null, 0],
    ['r2', 'pending', 1],
    ['r3', null, 1],
  ])
})

test('a version that an old release left half done is finished', () => {
  // The column exists already while the version that adds it isn't recorded, so that step must
  // cope with finding it.
  const rows = upgraded(47, 'ALTER TABLE invoices ADD COLUMN customer_cap TEXT')
  expect(rows("SELECT count(*) FROM pragma_table_info('invoices') WHERE name = 'customer_cap'")).toEqual([
    [1],
  ])
  expect(rows('SELECT max(version) FROM schema_version')).toEqual([[82]])
})

test('a version that fails leaves nothing of itself and runs again at the next start', () => {
  const database = new Database(':memory:')
  runMigrations(database, { upTo: 7 })
  // The stray table takes the name that the rebuild after version 7 needs, which makes that step
  // fail.
  database.exec("INSERT INTO orders (id) VALUES ('o1'); CREATE TABLE orders_new (id TEXT)")
  expect(() => runMigrations(database)).toThrow('orders_new')
  expect(currentVersion(database)).toBe(7)
  // An open transaction would block the next start on this connection.
  expect(database.inTransaction).toBe(false)

  database.exec('DROP TABLE orders_new')
  runMigrations(database)
  expect(currentVersion(database)).toBe(82)
  // The order was there during the failed attempt and must come through both runs.
  expect(database.prepare('SELECT id FROM orders').pluck().all()).toEqual(['o1'])
})

test('each start adds what an older till lacks and keeps what it has', () => {
  const database = new Database(':memory:')
  runMigrations(database)
  // Made by hand without `hardware_id`, as an older till would have it.
  database.exec(`CREATE TABLE phone_devices (id TEXT PRIMARY KEY, token TEXT, status TEXT);
    INSERT INTO phone_devices VALUES ('p1', 'secret', 'approved')`)
  // Called twice because it runs at each start: the second run must find nothing to do and not
  // fail on the column just added.
  completeSchema(database)
  completeSchema(database)
  expect(database.prepare('SELECT * FROM phone_devices').all()).toEqual([
    { id: 'p1', token: 'secret', status: 'approved', hardware_id: null },
  ])
})

test('what 1.1 left open of a practice stays practice', () => {
  const database = new Database(':memory:')
  runMigrations(database)
  const event = (id: string, order: string, training: 0 | 1) =>
    `INSERT INTO fdm_events (id, operation, event_label, pos_ticket_no, pos_id, terminal_id, pos_date_time, booking_date,
       booking_period_id, employee_id, fdm_id, fdm_date_time, event_counter, total_counter, input, result, order_id, training)
     VALUES ('${id}', 'ORDER', 'N', 1, 'p', 't', '', '', '', '', 'f', '', 1, 1, '{}', '{}', '${order}', ${training});`
  // 'practice' has only training events, 'guests' has one of each kind, and 'unsigned' has none at
  // all.
  database.exec(`INSERT INTO orders (id, status) VALUES ('practice', 'open'), ('guests', 'in-progress'), ('unsigned', 'open');
    ${event('a', 'practice', 1)} ${event('b', 'guests', 0)} ${event('c', 'guests', 1)}`)
  completeSchema(database)
  // One real event is enough to keep an order out, and so is having no event to go by.
  expect(database.prepare('SELECT id FROM orders WHERE training = 1').pluck().all()).toEqual(['practice'])
})

test('factory settings are older than any that a shop made, and never replace one', () => {
  const db = openTestStore()
  const setting = (key: string) => db.prepare('SELECT value, updated_at FROM settings WHERE key = ?').get(key)
  // Version 2 writes '1' before the first-start settings offer '0'; the row that is there first
  // wins.
  expect(setting('onboarding_completed')).toEqual({ value: '1', updated_at: '1970-01-01 00:00:00' })
  expect(setting('currency')).toEqual({ value: 'EUR', updated_at: '1970-01-01 00:00:00' })

  db.write((tx) => {
    tx.prepare("UPDATE settings SET value = 'CHF' WHERE key = 'currency'").run()
    // One key from each source: 'theme' is brought back by `seedDemoData`, 'update.window_start'
    // by `reseedMigrationSettings`.
    tx.prepare("DELETE FROM settings WHERE key IN ('theme', 'update.window_start')").run()
    seedDemoData(tx, 'fr')
    reseedMigrationSettings(tx)
  })
  expect(setting('currency')).toMatchObject({ value: 'CHF' })
  expect(setting('theme')).toMatchObject({ value: 'dark' })
  expect(setting('update.window_start')).toEqual({ value: '03:30', updated_at: '1970-01-01 00:00:00' })
})

test('a till with staff gets none of the first-start settings', () => {
  const db = openTestStore()
  db.write((tx) => {
    // A single staff row makes `seedDemoData` return before it writes, so the deleted 'theme'
    // stays away.
    tx.prepare("INSERT INTO staff (id, name, pin_hash, role) VALUES ('s', 'Ada', '', 'admin')").run()
    tx.prepare("DELETE FROM settings WHERE key = 'theme'").run()
    seedDemoData(tx)
  })
  expect(db.prepare("SELECT value FROM settings WHERE key = 'theme'").get()).toBeUndefined()
})

test('the default price lists follow the language', () => {
  const database = new Database(':memory:')
  runMigrations(database)
  // Seeding only fills in what is absent, so this also shows that the migrations alone don't write
  // the names.
  createStore(database).write((tx) => seedDemoData(tx, 'nl-BE'))
  expect(database.prepare("SELECT value FROM settings WHERE key = 'price_list_names'").pluck().get()).toBe(
    '["Zaal","Afhalen","Bezorging"]',
  )
})
