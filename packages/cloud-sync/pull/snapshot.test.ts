/*
 * Applies snapshots to a till with a fresh store and checks what ends up in its tables, settings
 * and events. Many tests apply one snapshot, change the store by hand as the till would, and apply
 * another, to see which side wins. They share the variable till, which is made anew before each
 * test, and the helpers apply and row.
 */
import { openTestStore } from '@zoltpos/local-db/testing'
import type { Fields } from '@zoltpos/pos-core/fields'
import { type TestTill, testTill } from '@zoltpos/till/testing'
import { beforeEach, expect, test } from 'vitest'
import { pushProductUpsert } from '../catalogue/catalog-outbox'
import { testCloud, unreachable } from '../line/testing'
import { applyCloudSnapshot } from './snapshot'

let till: TestTill
beforeEach(() => {
  // No request gets through, so a change that is queued for the back office stays queued until a
  // test removes it.
  till = testTill(openTestStore(), { cloud: testCloud(() => unreachable) })
})

/**
 * The mark ok is added here because a snapshot without it is ignored. What is left after the call
 * is only the count of applied items.
 */
const apply = async (snapshot: Fields, fromPeer = false) =>
  (await applyCloudSnapshot(till, { ok: true, ...snapshot }, { fromPeer })).applied
/**
 * Gives undefined when there is no such row, which several tests rely on to show that an item was
 * left out. The table name goes straight into the SQL, so it must be a fixed word.
 */
const row = (table: string, id: string) =>
  till.db.prepare<Fields>(`SELECT * FROM ${table} WHERE id = ?`).get(id)
const pizza = { id: 'p', name: 'Pizza', price: 10 }

test('an edit that waits to be sent survives the pull; once sent, the back office counts', async () => {
  await apply({ products: [pizza] })
  // Leaves an entry in the outbox, and that entry is what protects the product. The price in the
  // table is set separately in the next step.
  await pushProductUpsert(till, { ...pizza, price: 12 })
  till.db.write((tx) => tx.prepare('UPDATE products SET price = 12').run())
  await apply({ products: [{ ...pizza, price: 11 }] })
  expect(row('products', 'p')?.price).toBe(12)
  // Emptying the outbox stands for the edit having been sent. The same snapshot that was held back
  // before now writes 11.
  till.db.write((tx) => tx.prepare('DELETE FROM catalog_outbox').run())
  await apply({ products: [{ ...pizza, price: 11 }] })
  expect(row('products', 'p')?.price).toBe(11)
})

// Each case names the rule, then what is sent on top of the plain pizza, then what the stored row
// must contain.
test.each([
  ['a price of its own list counts before the common one', { price_tarif: 4.5, price: 5 }, { price: 4.5 }],
  ['an unknown category is none', { category_id: 'gone' }, { category_id: null }],
  ['a left-out takeaway rate stays', {}, { vat_rate_takeaway: 6 }],
  ['an empty one is taken off', { vat_rate_takeaway: null }, { vat_rate_takeaway: null }],
  ['goods outside VAT have no rate unless one is sent', { vat_out_of_scope: 1 }, { vat_rate: 0 }],
  ['one that is sent stays beside the mark', { vat_out_of_scope: 1, vat_rate: 22 }, { vat_rate: 22 }],
  ['what is off stays off when nothing is said', {}, { active: 0, sort_order: 7 }],
  ['and comes back when it is', { active: 1 }, { active: 1 }],
])('products: %s', async (_, sent, stored) => {
  await apply({ products: [pizza] })
  // These values differ from what a new product would get, so a field that was kept can be told
  // from one that was reset.
  till.db.write((tx) =>
    tx.prepare('UPDATE products SET vat_rate_takeaway = 6, active = 0, sort_order = 7').run(),
  )
  await apply({ products: [{ ...pizza, ...sent }] })
  expect(row('products', 'p')).toMatchObject(stored)
})

test('an article of a category that has ended stands where the register shows it', async () => {
  // The same category twice, once active and once ended, each in a list as a snapshot carries it.
  const [open, ended] = [1, 0].map((active) => [{ id: 'c', name: 'Pizze', active }])
  const products = [{ ...pizza, category_id: 'c' }]
  for (const categories of [open, ended]) await apply({ categories, products })
  expect(row('products', 'p')?.category_id).toBeNull()
  // No categories are sent this time, so the ended one that is stored has to decide; the id sent
  // with the product must not bring the link back.
  await apply({ products })
  expect(row('products', 'p')?.category_id).toBeNull()
  await apply({ categories: open, products })
  expect(row('products', 'p')?.category_id).toBe('c')
})

test('a new article stands behind the others until the master tells its place', async () => {
  await apply({ products: [pizza] })
  // Moves the first product away from the start. A new one that simply got place 0 would then be
  // listed before it, and the order below would fail.
  till.db.write((tx) => tx.prepare('UPDATE products SET sort_order = 7').run())
  await apply({ products: [{ ...pizza, id: 'new' }] })
  const listed = till.db.prepare<{ id: string }>('SELECT id FROM products ORDER BY sort_order').all()
  expect(listed.map(({ id }) => id)).toEqual(['p', 'new'])
})

test('a price that can not be read makes nothing free: the known one stays, and what has none is not sold', async () => {
  const large = { id: 'l', product_id: 'p', label: 'Large', price: 12 }
  await apply({ products: [pizza], variants: [large] })
  // The decimal comma makes this text unreadable as a number. It is used for products, sizes and
  // the takeaway price alike.
  const sent = { price: '6,50' }
  await apply({
    products: [
      { ...pizza, ...sent, name: 'Margherita' },
      { id: 'new', ...sent },
    ],
    variants: [
      { ...large, ...sent },
      { ...large, id: 'new', ...sent },
    ],
    product_prices: [{ product_id: 'p', service_type: 'takeaway', value: '6,50' }],
  })
  // Only the price is refused: the new name is taken, the price stays 10, and the second price
  // list ends at 10 as well.
  expect(row('products', 'p')).toMatchObject({ name: 'Margherita', price: 10, price_list2: 10 })
  expect(row('product_variants', 'l')).toMatchObject({ price: 12, price_modifier: 2 })
  // Neither new row has an older price to fall back on, so neither is created.
  expect([row('products', 'new'), row('product_variants', 'new')]).toEqual([undefined, undefined])
})

test('a size costs its own price, and one that is no longer sent is not sold', async () => {
  const large = { id: 'l', product_id: 'p', label: 'Large', price: 12 }
  // A price sent as text with a decimal point is read. The modifier is the distance to the
  // product's price: 12 - 10 = 2 for the large one, 8.5 - 10 = -1.5 for the small one.
  await apply({ products: [pizza], variants: [large, { ...large, id: 's', label: 'Small', price: '8.5' }] })
  // The small size is missing from a list that has other sizes of the product, and that switches
  // it off.
  await apply({ variants: [large] })
  // An empty list ends nothing: the large size is still active afterwards. For promotions an empty
  // list does end them.
  await apply({ variants: [] })
  expect(row('product_variants', 'l')).toMatchObject({ price: 12, price_modifier: 2, active: 1 })
  expect(row('product_variants', 's')).toMatchObject({ price: 8.5, price_modifier: -1.5, active: 0 })
})

test('what open bills and carts have taken of a size stays off its stock when the back office counts', async () => {
  const large = { id: 'l', product_id: 'p', label: 'Large', price: 12, stock_qty: 5 }
  await apply({ products: [pizza], variants: [large] })
  till.db.write((tx) => {
    const line = `INSERT INTO order_items (id, order_id, product_name, unit_price, qty, variant_id, variant_stock_taken)`
    // Both orders took 2 of the size, but only the open one may count. The status serves as the id
    // of the order too.
    for (const status of ['open', 'closed']) {
      tx.prepare('INSERT INTO orders (id, status) VALUES (?, ?)').run(status, status)
      tx.prepare(`${line} VALUES (?, ?, 'Pizza', 12, 2, 'l', 2)`).run(`of ${status}`, status)
    }
    tx.prepare("INSERT INTO variant_stock_holds (variant_id, qty) VALUES ('l', 1)").run()
  })
  await apply({ variants: [large] })
  // The back office counts 5; the open order takes 2 and the hold takes 1, so 5 - 2 - 1 = 2. If
  // the closed order counted as well, 0 would be left.
  expect(row('product_variants', 'l')?.stock_qty).toBe(2)
})

test('a promotion that ended is off, one of an unknown kind is left out', async () => {
  const promotion = {
    id: 'a',
    name: 'Happy hour',
    type: 'percent',
    value: 20,
    name_translations: { fr: 'Ciao' },
  }
  await apply({ promotions: [promotion, { id: 'b', name: 'Bundle', type: 'bundle' }] })
  expect(row('promotions', 'a')).toMatchObject({ active: 1, name_translations: '{"fr":"Ciao"}' })
  expect(row('promotions', 'b')).toBeUndefined()
  // Here the empty list has a meaning: the promotion is no longer offered, so it is switched off
  // but its row stays.
  await apply({ promotions: [] })
  expect(row('promotions', 'a')?.active).toBe(0)
})

test('a customer who was changed here stays until that is sent; a card moves to whom it belongs', async () => {
  const anna = { id: 'anna', full_name: 'Anna', city: 'Bologna', loyalty_card: '29001', country: ' it ' }
  await apply({ customers: [anna, { id: 'bo', name: 'Bo', language: 'de' }] })
  // City and country are left out this time and must survive, while the new name is taken. The
  // country was sent with blanks and in small letters and is stored as IT.
  await apply({ customers: [{ id: 'anna', name: 'Anna M.' }] })
  expect(row('customers', 'anna')).toMatchObject({ name: 'Anna M.', city: 'Bologna', country: 'IT' })

  await apply({ customers: [anna] })
  // The mark of an unsent local change. While it is set, neither the new name nor the card is
  // taken for this customer.
  till.db.write((tx) => tx.prepare("UPDATE customers SET pending_push = 1 WHERE id = 'bo'").run())
  await apply({ customers: [{ id: 'bo', name: 'Bob', loyalty_card: '29001' }] })
  expect(row('customers', 'bo')).toMatchObject({ name: 'Bo', language: 'fr', loyalty_card: null })
  till.db.write((tx) => tx.prepare('UPDATE customers SET pending_push = 0').run())
  // With the mark gone the card goes to its new holder, and the one who had it before loses it, so
  // it never lies with both.
  await apply({ customers: [{ id: 'bo', name: 'Bob', loyalty_card: '29001' }] })
  expect([row('customers', 'anna')?.loyalty_card, row('customers', 'bo')?.loyalty_card]).toEqual([
    null,
    '29001',
  ])
})

test('a card that was given to somebody here stays with them until that is sent', async () => {
  await apply({ customers: [{ id: 'anna' }, { id: 'bo' }] })
  // The waiting change is now on the side of the one who holds the card, not of the one for whom
  // it is sent.
  till.db.write((tx) =>
    tx.prepare("UPDATE customers SET loyalty_card = '29001', pending_push = 1 WHERE id = 'anna'").run(),
  )
  await apply({ customers: [{ id: 'bo', name: 'Bo', loyalty_card: '29001' }] })
  // Only the card is held back: the name of the other customer is still taken from the same item.
  expect([row('customers', 'anna')?.loyalty_card, row('customers', 'bo')]).toMatchObject([
    '29001',
    { name: 'Bo', loyalty_card: null },
  ])
})

test('staff keep a PIN that is not sent again, and a code passes on to who is new', async () => {
  const old = {
    id: 'old',
    name: 'Old',
    cashier_code: '7',
    pin_hash: '$2b$hash',
    role: 'owner',
    insz: '85.07.30-033.28',
  }
  await apply({ pos_employees: [old] })
  // The first one is sent without PIN and code. The PIN stays, but the code is given up, so the
  // new colleague in the same list can have it.
  await apply({
    pos_employees: [
      { ...old, pin_hash: null, cashier_code: null },
      { id: 'new', role: 'manager', cashier_code: '7' },
    ],
  })
  // The role 'owner' is stored as 'cashier', and the number loses its dots and dashes:
  // 85.07.30-033.28 becomes 85073003328.
  expect(row('staff', 'old')).toMatchObject({ pin_hash: '$2b$hash', role: 'cashier', insz: '85073003328' })
  expect(row('staff', 'new')).toMatchObject({ cashier_code: '7', is_supervisor: 1 })
  // Somebody who left keeps no code either, though the back office doesn't list them any more.
  await apply({ pos_employees: [{ id: 'newer', name: 'Newer', cashier_code: '7' }] })
  expect(row('staff', 'newer')?.cashier_code).toBe('7')
  // Nor while they are listed after who has it now.
  const leaver = { id: 'new', name: 'New', cashier_code: '7', active: 0 }
  // The leaver comes second and still carries the code, but is not active, so the code must stay
  // with the one listed first.
  await apply({ pos_employees: [{ id: 'newest', name: 'Newest', cashier_code: '7' }, leaver] })
  expect([row('staff', 'newest')?.cashier_code, row('staff', 'new')?.cashier_code]).toEqual(['7', null])
})

test("the back office's settings lie beside the till's own; only what both share is written under its name", async () => {
  // One name that the till has for itself, one that both share, one that only the back office has,
  // and one without a value.
  const told = { receipt_footer: 'Ciao', 'suite.courses': ['1', '2'], address: 'Via Roma 1', empty: null }
  await apply({ settings: told })
  const { settings } = till
  // The till's own footer is untouched and the sent one lies under 'cloud.'. The shared list is
  // kept as JSON text under its plain name, and null becomes an empty text.
  expect(
    ['receipt_footer', 'cloud.receipt_footer', 'suite.courses', 'cloud.address', 'cloud.empty'].map(
      settings.get,
    ),
  ).toEqual(['Grazie per la visita!', 'Ciao', '["1","2"]', 'Via Roma 1', ''])
})

test('what the till itself notes under the same names is not taken from the back office', async () => {
  till.settings.set('cloud.company_id', 'mine')
  till.settings.set('cloud.master_rev', '7')
  // Under 'cloud.' these names would fall on notes that the till keeps for itself, such as the
  // company it belongs to and the master revision it has reached.
  const settings = { company_id: 'theirs', master_rev: '1', last_sync_at: '', 'zolttydle.require_clock': '1' }
  await apply({ settings })
  const names = ['company_id', 'master_rev', 'zolttydle.require_clock']
  expect(names.map((name) => till.settings.get(`cloud.${name}`))).toEqual(['mine', '7', null])
})

test('a pull that brings the same again is no change that the tills would hand on to each other', async () => {
  const pull = { ticket_template: 'new', idle_config: { media_type: 'image', media_src: 'a' } }
  await apply(pull)
  const past = '2020-01-01T00:00:00.000Z'
  // All rows get one old time, so any row that the second pull writes again shows by a newer one.
  // Names under 'cloud.' are left out of the check.
  till.db.write((tx) => tx.prepare('UPDATE settings SET updated_at = ?').run(past))
  await apply(pull)
  const changed = "SELECT key FROM settings WHERE updated_at <> ? AND key NOT LIKE 'cloud.%'"
  expect(till.db.prepare(changed).all(past)).toEqual([])
})

test('screens hear of new settings at once, and nothing when a pull brings them again', async () => {
  const told = () => till.events.sent.filter(({ name }) => name === 'settings:changed')
  const pull = { settings: { 'report.ask_card_type': '1' }, idle_config: { timeout_minutes: 5 } }
  await apply(pull)
  // One event has to name the keys of both sources, the plain settings and the idle screen, and
  // not one event for each.
  const changed = expect.arrayContaining(['report.ask_card_type', 'pos.inactivity_timeout_minutes'])
  expect(told()).toMatchObject([{ args: [changed] }])
  await apply(pull)
  expect(told()).toHaveLength(1)
})

test('a film that lies here already keeps its place', async () => {
  const film = { media_type: 'video', media_src: 'https://shop.test/a.mp4', media_version: 'v1' }
  const media = () => till.settings.get('pos.idle_media_base64')
  await apply({ idle_config: film })
  // Puts a local file where the link was, as if the film had been fetched. The same version must
  // not bring the link back.
  till.settings.set('pos.idle_media_base64', 'file:///idle-cache/v1.mp4')
  await apply({ idle_config: film })
  expect(media()).toBe('file:///idle-cache/v1.mp4')
  // A new version makes the local file out of date, so the link is stored again.
  await apply({ idle_config: { ...film, media_version: 'v2' } })
  expect(media()).toBe(film.media_src)
})

// A template that is left out or is no text leaves the till's own; blank text or null takes it
// off.
test.each([
  [{}, 'own'],
  [{ ticket_template: 'new' }, 'new'],
  [{ ticket_template: '   ' }, null],
  [{ ticket_template: null }, null],
  [{ ticket_template: 5 }, 'own'],
])('the ticket template after %j is %s', async (sent, kept) => {
  till.settings.set('ticket.template', 'own')
  await apply(sent)
  expect(till.settings.get('ticket.template')).toBe(kept)
})

test('exactly the modules of the back office are on, and the interface hears only of a change', async () => {
  const modules = ['module.tables', 'module.new']
  await apply({ modules })
  // The second call brings the same modules and must not send a second event, which the count of 1
  // below checks.
  await apply({ modules })
  const on = till.db
    .prepare<{ key: string }>('SELECT key FROM feature_flags WHERE enabled = 1 ORDER BY key')
    .all()
  expect(on.map(({ key }) => key)).toEqual(['module.new', 'module.tables'])
  expect(till.events.sent.filter(({ name }) => name === 'flags:changed')).toHaveLength(1)
})

test('a notice that was read here stays read', async () => {
  const notice = { id: 'n', pos_employee_id: 's', title: 'Shift', read_at: null }
  await apply({ employee_notifications: [notice] })
  till.db.write((tx) => tx.prepare("UPDATE cloud_notifications SET read_at = 'now'").run())
  // The notice still comes with an empty read time, which must not wipe the one that was noted
  // here.
  await apply({ employee_notifications: [notice] })
  expect(row('cloud_notifications', 'n')?.read_at).toBe('now')
})

test('from another till comes only what belongs to the whole shop', async () => {
  const company = { id: 'other', business_name: 'Mezzaluna' }
  // The last argument marks the snapshot as one from another till. The company's name is taken,
  // but its id, the time of the sync and the idle screen are not.
  await apply({ company, server_time: '2027-01-04 09:00:00', idle_config: { enabled: false } }, true)
  const own = ['cloud.company_id', 'cloud.last_sync_at', 'cloud.company_name', 'pos.idle_enabled']
  expect(own.map(till.settings.get)).toEqual([null, null, 'Mezzaluna', '1'])
})

test('a snapshot that says nothing good writes nothing', async () => {
  // Calls the function itself because the helper would add ok, and the missing ok is the point
  // here.
  expect(await applyCloudSnapshot(till, { products: [pizza] })).toEqual({ applied: 0 })
  expect(row('products', 'p')).toBeUndefined()
})
