/*
 * Tests what becomes of a record that is edited at the till and at the back office at about the
 * same time. Before each test a connected pair of `office` and `till` is made and the till pulls
 * once, so both begin with the same records. A test then edits through the till's channels
 * (`call`), changes the shop's own data with `changeThere`, uploads with `sendAll` and looks at
 * what the shop holds. Faults put on the office hold, refuse or lose requests, to bring about the
 * awkward orders of events.
 */
import { retryCatalogOutbox } from '@zoltpos/cloud-sync/catalogue/catalog-outbox'
import { pushLocalCustomers } from '@zoltpos/cloud-sync/people/customers'
import { syncMasterOnce } from '@zoltpos/cloud-sync/pull/master'
import { syncOnce } from '@zoltpos/cloud-sync/pull/pull'
import { fieldsOf } from '@zoltpos/pos-core/fields'
import type { TestTill } from '@zoltpos/till/testing'
import { beforeEach, expect, test, vi } from 'vitest'
import type { BackOffice } from '../../tools/back-office/back-office'
import type { Item } from '../../tools/back-office/shop'
import { startConnected } from '../../tools/back-office/testing'
import { catalogueChannels } from '../catalogue/channels'
import { customerChannels } from '../customers/channels'

// The owner changes at home what somebody edits at the till, before the till has heard of it.

let office: BackOffice
let till: TestTill
let call: ReturnType<typeof catalogueChannels> & ReturnType<typeof customerChannels>
beforeEach(async () => {
  ;({ office, till } = await startConnected())
  // Both sets of handlers work on the same till, so one `call` can edit articles, categories and
  // customers alike.
  call = { ...catalogueChannels(till), ...customerChannels(till) }
  // Without these pulls the till would not yet have the shop's records that the tests edit by id.
  await syncOnce(till)
  await syncMasterOnce(till)
})

/**
 * The names serve twice: as keys of `office.shop` and as the last part of the path to which the
 * till posts.
 */
type List = 'categories' | 'products' | 'customers'
/**
 * An id that isn't in the list gives undefined despite the `!`, and the test then fails where the
 * item is used.
 */
const there = (list: List, id: string): Item => office.shop[list].find((item) => item.id === id)!
/**
 * `there` gives the shop's own object, so the merge changes it in place and leaves the fields
 * alone that `change` doesn't name.
 */
const changeThere = (list: List, id: string, change: object) =>
  office.change(() => Object.assign(there(list, id), change))

/**
 * Runs both upload queues one after the other, the catalogue first. An upload that fails doesn't
 * end the test, so it can be called during a fault and again after it.
 */
async function sendAll() {
  await retryCatalogOutbox(till, { immediate: true })
  await pushLocalCustomers(till)
}

test.each<[List, string, object, () => unknown, object]>([
  [
    'products',
    'spritz',
    { price: 9.5, vat_rate: 22, sort_order: 7, notes: 'cold', category_id: 'new at home', barcode: null },
    () => call['db:products:update']('spritz', { name: 'Spritz!' }),
    { name: 'Spritz!' },
  ],
  [
    'categories',
    'pizze',
    { name: 'Pizze al taglio', color: '#123456' },
    () => call['db:categories:update']('pizze', { printer_target: 'bar' }),
    { printer_target: 'bar' },
  ],
  [
    'customers',
    'customer-1',
    { full_name: 'Anna Rossi', city: 'Bologna', loyalty_points: 500 },
    () => call['db:customers:update']('customer-1', { phone: '1' }),
    { phone: '1' },
  ],
])('%s: what was changed at the till goes up, and nothing else', async (list, id, home, edit, own) => {
  // The same edit is made twice: once with a working line, and once while the office answers 503,
  // so that the first `sendAll` gets nowhere and the second has to deliver.
  for (const line of ['well', 'cut'] as const) {
    const mend = line === 'cut' ? office.fault({ status: 503 }) : () => {}
    edit()
    changeThere(list, id, home)
    await sendAll()
    mend()
    await sendAll()
    expect(there(list, id)).toMatchObject({ ...home, ...own })
    const sent = office.requests.findLast(
      ({ method, path }) => method === 'POST' && path.endsWith(`/${list}`),
    )
    // The last upload itself must already hold the values from home. That shows that the till
    // merged them in before it sent, and that the shop didn't merely ignore stale fields.
    expect(sent?.body).toMatchObject({ ...home, ...own })
  }
})

test('an article keeps the notes of which only a pull tells', async () => {
  changeThere('products', 'spritz', { notes: 'cold' })
  await syncOnce(till)
  await syncMasterOnce(till)
  // The notes reached the till by the pulls alone and were never edited here, so an upload with
  // the new price must not blank them.
  call['db:products:update']('spritz', { price: 7 })
  await sendAll()
  expect(there('products', 'spritz')).toMatchObject({ price: 7, notes: 'cold' })
})

test('an article that is renamed at the till keeps the translation that it got at home meanwhile', async () => {
  changeThere('products', 'spritz', { name_translations: { it: 'Spritz', nl: 'Aperitief' } })
  call['db:products:update']('spritz', { name: 'Spritz!' })
  await sendAll()
  // The translations are expected back as a JSON string. The new name replaces only the Italian
  // text, while the Dutch one that the till had not heard of stays.
  expect(JSON.parse(String(there('products', 'spritz').name_translations))).toEqual({
    it: 'Spritz!',
    nl: 'Aperitief',
  })
})

test('an article that was taken off at home doesn’t come back with a price from the till', async () => {
  changeThere('products', 'spritz', { active: 0 })
  call['db:products:update']('spritz', { price: 7 })
  await sendAll()
  expect(there('products', 'spritz')).toMatchObject({ price: 7, active: 0 })
  // The till must learn of the removal too: after the pull its own row is inactive, though its
  // edit of the price was accepted.
  await syncOnce(till)
  expect(till.db.prepare("SELECT active FROM products WHERE id = 'spritz'").get()).toEqual({ active: 0 })
})

test('whoever was erased at home is told to nobody any more', async () => {
  call['db:customers:update']('customer-1', { phone: '1' })
  // Erasing empties the contact fields and sets `active` to 0. The phone number typed at the till
  // just before must not fill them again.
  changeThere('customers', 'customer-1', { phone: null, email: null, loyalty_card: null, active: 0 })
  await sendAll()
  expect(there('customers', 'customer-1').phone).toBeNull()
})

/**
 * Counts the questions about changes so far; tests compare it with an earlier count, as the pulls
 * made at the start are in it too.
 */
const pulls = () => office.requests.filter(({ path }) => path === '/api/sync/pull').length

test('what waits after a day without a line asks once what has changed at home', async () => {
  const mend = office.fault({ status: 503 })
  const ids = office.shop.products.slice(0, 30).map(({ id }) => id)
  // These edits all pile up while the office answers 503, so they wait together once the line is
  // mended.
  for (const id of ids) call['db:products:update'](id, { name: `${id}!` })
  await sendAll()
  mend()
  office.change(({ products }) => {
    for (const product of products) product.price = 33
  })
  const before = pulls()
  await sendAll()
  for (const id of ids) expect(there('products', id)).toMatchObject({ name: `${id}!`, price: 33 })
  // One question has to serve for the whole pile. Asking for each article would add up to 30 pulls
  // instead of 1.
  expect(pulls()).toBe(before + 1)
})

test('articles that are put into another order ask together what has changed at home', async () => {
  let answer = () => {}
  // The function given to a Promise runs at once, so `answer` is already the real resolver when
  // the fault is set up.
  const until = new Promise<void>((done) => {
    answer = done
  })
  office.fault({ path: '/api/sync/pull', times: 1, until })
  const before = pulls()
  const ids = office.shop.products.slice(0, 30).map(({ id }) => id)
  for (const [place, id] of ids.entries()) {
    call['db:products:update'](id, { sort_order: place + 50 })
    // Only the first round truly waits, until its question has gone out. From then on the
    // condition holds, so the other edits are made while that question is still unanswered.
    await vi.waitUntil(() => pulls() > before)
  }
  answer()
  await sendAll()
  expect(ids.map((id) => there('products', id).sort_order)).toEqual(ids.map((_, place) => place + 50))
  // Two pulls in all: the one held for the first edit, and one shared by the edits made while it
  // was open. Those can't rely on the first, which was asked before they existed.
  expect(pulls()).toBe(before + 2)
})

test('an article that is deleted by mistake and restored keeps the price that it got here', async () => {
  const mend = office.fault({ status: 503 })
  call['db:products:update']('spritz', { price: 7 })
  // Deleting and restoring queue up behind the unsent price. Neither may replace it, so 7 must
  // still arrive, next to the notes from home.
  call['db:products:delete']('spritz')
  call['db:products:restore']('spritz')
  changeThere('products', 'spritz', { notes: 'cold' })
  await sendAll()
  mend()
  await sendAll()
  expect(there('products', 'spritz')).toMatchObject({ price: 7, notes: 'cold', active: 1 })
})

test.each<[List, string, () => unknown, () => unknown, object, object]>([
  [
    'products',
    'spritz',
    () => call['db:products:update']('spritz', { name: 'Spritz!' }),
    () => call['db:products:update']('spritz', { price: 7 }),
    { name: 'Spritz grande' },
    { name: 'Spritz grande', price: 7 },
  ],
  [
    'customers',
    'customer-1',
    () => call['db:customers:update']('customer-1', { phone: '1' }),
    () => call['db:customers:update']('customer-1', { notes: 'window' }),
    { phone: '2' },
    { phone: '2', notes: 'window' },
  ],
])(
  '%s: what has gone up is the owner’s to change, while a later edit waits',
  async (list, id, first, later, home, all) => {
    let answer = () => {}
    const until = new Promise<void>((done) => {
      answer = done
    })
    // Holds back the answer to the first upload, which leaves time for a second edit and a change
    // at home while the till doesn't know yet that the first edit arrived.
    office.fault({ method: 'POST', path: `/api/pos/${list}`, times: 1, until })
    first()
    // Not awaited, since it can't finish before `answer` is called further down.
    const sent = sendAll()
    const isThere = () =>
      office.requests.some(({ method, path }) => method === 'POST' && path.endsWith(`/${list}`))
    await vi.waitUntil(isThere)
    later()
    changeThere(list, id, home)
    answer()
    await sent
    await sendAll()
    // The first row traced: the name 'Spritz!' goes up, the owner makes it 'Spritz grande', and
    // the price 7 follows. Were the name sent again with the price, the owner's would be lost.
    expect(there(list, id)).toMatchObject(all)
  },
)

test('an article keeps its new price from home, though another one was edited a moment ago', async () => {
  call['db:products:update']('espresso', { name: 'Caffè' })
  // No `sendAll` is called here: the edit goes up by itself. What the till learnt from home for
  // this upload is out of date for the article edited next.
  await vi.waitUntil(() => there('products', 'espresso').name === 'Caffè')
  changeThere('products', 'spritz', { price: 9 })
  call['db:products:update']('spritz', { name: 'Spritz!' })
  await sendAll()
  expect(there('products', 'spritz')).toMatchObject({ name: 'Spritz!', price: 9 })
})

test('an edit that was on its way stays, though the back office was asked for others before it came', async () => {
  const { request } = till.cloud
  let send = () => {}
  const held = new Promise<void>((done) => {
    send = done
  })
  till.cloud.request = async (asked) => {
    // Uploads whose body has the id 'spritz' stop here until `send` is called; everything else
    // passes. Once released, later ones no longer wait.
    if (fieldsOf(asked.body).id === 'spritz') await held
    return request(asked)
  }
  changeThere('products', 'spritz', { notes: 'cold' })
  const named = (name: string) => vi.waitUntil(() => there('products', 'espresso').name === name)
  call['db:products:update']('spritz', { price: 7 })
  // Two uploads of another article overtake the held one, so the till hears from the office twice
  // while the price of 7 isn't there yet. It must not take the old price in those answers for a
  // newer one from home.
  for (const name of ['Caffè', 'Caffè!']) {
    call['db:products:update']('espresso', { name })
    await named(name)
  }
  call['db:products:update']('spritz', { name: 'Spritz!' })
  send()
  await sendAll()
  expect(there('products', 'spritz')).toMatchObject({ name: 'Spritz!', price: 7 })
})

test('what was made here is the owner’s to change as soon as it is there, though the answer was lost', async () => {
  const mend = office.fault({ method: 'POST', line: 'drop' })
  const { id: article } = call['db:products:create']({ name: 'Soup', price: 5, category_id: 'dolci' })
  const { id: guest } = call['db:customers:create']({ name: 'Ada' })
  // The creations reach the shop although their answers are dropped: `changeThere` below would
  // throw on a record that isn't there.
  await sendAll()
  mend()
  call['db:products:update'](article, { barcode: '123' })
  changeThere('products', article, { price: 6 })
  changeThere('customers', guest, { phone: '1' })
  await sendAll()
  // The price of 5 has arrived once and may not go up again with the barcode, or the owner's 6
  // would be lost.
  expect(there('products', article)).toMatchObject({ name: 'Soup', price: 6, barcode: '123' })
  expect(there('customers', guest)).toMatchObject({ full_name: 'Ada', phone: '1' })
})

test('an edit waits for a back office that doesn’t say what has changed there', async () => {
  const mend = office.fault({ path: '/api/sync/pull', status: 200, json: {} })
  changeThere('products', 'spritz', { price: 9 })
  call['db:products:update']('spritz', { name: 'Spritz!' })
  await sendAll()
  // The pull succeeds with status 200 but says nothing about changes, which must not be read as
  // "nothing has changed". The name therefore stays back until a proper answer comes.
  expect(there('products', 'spritz')).toMatchObject({ name: 'Spritz', price: 9 })
  mend()
  await sendAll()
  expect(there('products', 'spritz')).toMatchObject({ name: 'Spritz!', price: 9 })
})

test('a customer’s city that was emptied at home doesn’t come back from the till', async () => {
  changeThere('customers', 'customer-4', { city: '', province: '' })
  await syncOnce(till)
  call['db:customers:update']('customer-4', { phone: '1' })
  await sendAll()
  // What was emptied to '' ends as null once the till has uploaded; the point is that the old city
  // isn't sent back.
  expect(there('customers', 'customer-4')).toMatchObject({ phone: '1', city: null, province: null })
})
