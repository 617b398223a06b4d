/*
 * Works the screens of a real till with simulated fingers, while a simulated back office changes
 * articles, prices and orders underneath. Changes go into the office's shop and reach the till
 * with cloud:sync-now; the page then shows them, and the tests compare what was touched with what
 * the cart or the till's database holds. Many taps go to coordinates measured beforehand, because
 * a finger hits a place and not a button. Office and till serve all tests: open orders are deleted
 * in between, but changed articles and prices stay.
 */
import { localDateISO } from '@zoltpos/pos-core/time'
import type { Locator } from 'playwright-core'
import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test } from 'vitest'
import { type BackOffice, startBackOffice } from '../tools/back-office/back-office'
import { placeOrder } from '../tools/back-office/guests'
import { handOn, middleOf } from './hand'
import { openTillScreen } from './screen'
import { startTill, type TillProcess } from './till'

let office: BackOffice
let till: TillProcess

beforeAll(async () => {
  office = await startBackOffice()
  till = await startTill(undefined, { ZOLTPOS_API_URL: office.url })
  await till.call('db:settings:set', 'pos_token', office.token)
  await till.call('db:settings:set', 'onboarding_completed', '1')
  await till.call('db:settings:set', 'pos.idle_enabled', '0')
  // Brings the shop's articles and staff into the till before the first test needs them.
  await till.call('cloud:sync-now')
})
afterAll(async () => {
  await till.kill()
  await office.close()
})

beforeEach(async () => {
  for (const { id } of await till.call('db:orders:list', { active: true }))
    await till.call('db:orders:delete', id)
})

/** An order with one of each article. */
async function order(articles: string[], fields: object = {}) {
  // The fields come last, so a caller can replace the type, as the kitchen test does with
  // "takeaway".
  const { id } = await till.call('db:orders:create', { type: 'counter', ...fields })
  const products = await till.call('db:products:list')
  for (const name of articles) {
    const { id: product_id, price } = products.find((product) => product.name === name)!
    await till.call('db:order-items:add', { order_id: id, product_id, product_name: name, unit_price: price })
  }
  return id
}

/**
 * What the till has stored, as "2 Espresso", whatever the page shows at that moment.
 */
const ordered = async (id: string) =>
  (await till.call('db:orders:get', id)).items.map(({ qty, product_name }) => `${qty} ${product_name}`)

/** Until the end of the test. */
async function switchModule(name: string, enabled: boolean) {
  // Afterwards the opposite is set, not the value from before, so call it only with a change from
  // the usual state.
  const flag = (enabled: boolean) => till.call('flags:set-bulk', [{ key: `module.${name}`, enabled }])
  await flag(enabled)
  onTestFinished(async () => void (await flag(!enabled)))
}

/** The demo shop's till under the fingers of its cashier. */
async function touchTill(route: string, { width = 1280, height = 800, code = '102' } = {}) {
  const staff = await till.call('db:staff:find-by-code', code)
  // Put into the page's storage as a finished login, so that the screen opens without the code
  // being typed.
  const login = { state: { currentStaff: staff, isAuthenticated: true, stayLoggedIn: true }, version: 0 }
  const { page, faults, close } = await openTillScreen(till, {
    route,
    stored: { 'zoltpos-auth': JSON.stringify(login) },
    browser: { hasTouch: true, viewport: { width, height } },
  })
  onTestFinished(close)
  // Vitest runs these hooks in reverse order, so the faults are looked at before the page closes.
  onTestFinished(() => expect(faults).toEqual([]))
  return { page, hand: await handOn(page) }
}

/**
 * Name, status and price may stand on separate rows. Joined by single spaces, they compare as one
 * text.
 */
const textOf = async (lines: Locator) =>
  (await lines.allInnerTexts()).map((text) => text.replace(/\s+/g, ' ').trim())

test('a slow press sells, and so do two thumbs at once and a finger beside a sleeve that rests', async () => {
  const { page, hand } = await touchTill('/pos', { width: 800, height: 1280 })
  await page.getByRole('button', { name: 'Caffetteria' }).tap()
  const article = (name: string) => page.getByRole('button', { name: new RegExp(`^${name}`) })
  const cart = () => textOf(page.locator('[data-line] > button'))
  await hand.tap(article('Espresso'), { holdMs: 700 })
  await expect.poll(cart).toEqual(['1× Espresso Pending €1.30'])

  // The first thumb lifts last.
  await hand.press(1, article('Macchiato'))
  // The second finger comes down while the first is still on its article, and lifts before it. The
  // cart is expected in the order in which the fingers came down.
  await hand.press(2, article('Cappuccino'))
  await hand.lift(2)
  await hand.lift(1)
  await expect
    .poll(async () => (await cart()).slice(1))
    .toEqual(['1× Macchiato Pending €1.40', '1× Cappuccino Pending €1.80'])

  await hand.press(1, article('Black coffee'))
  // Long enough for the first finger to count as resting. It sells no Black coffee, while three
  // taps of the other make four Espresso: 4 × 1.30 = 5.20.
  await page.waitForTimeout(750)
  await hand.tap(article('Espresso'), { finger: 2, times: 3 })
  await hand.lift(1)
  await expect.poll(async () => (await cart())[0]).toBe('4× Espresso Pending €5.20')
  expect(await cart()).toHaveLength(3)
})

test('menus that are read slowly push no article away from under the first finger', async () => {
  const { page, hand } = await touchTill('/pos', { width: 800, height: 1280 })
  await page.route('**/invoke', async (route) => {
    // Holds back only the requests for the menus, so that the articles are there well before them.
    if (route.request().postData()?.includes('db:combos:list')) await page.waitForTimeout(1500)
    await route.continue()
  })
  await page.reload()
  await page.getByRole('button', { name: 'Caffetteria' }).tap()
  // The finger is down when the menus arrive and lifts after that. The article under it at the
  // start is the one to be sold.
  await hand.press(1, page.getByRole('button', { name: /^Macchiato/ }))
  await page.getByText('Quick menus').waitFor()
  await hand.lift(1)
  await expect
    .poll(() => textOf(page.locator('[data-line] > button')))
    .toEqual(['1× Macchiato Pending €1.40'])
})

test('new prices come in a rush, too, in which nobody ever pauses, and move no article', async () => {
  const { page, hand } = await touchTill('/pos')
  await page.getByRole('button', { name: 'Caffetteria' }).tap()
  await page.getByRole('button', { name: 'Sort' }).tap()
  await page.getByText('Price, lowest first').tap()
  const chocolate = page.getByRole('button', { name: /^Hot chocolate/ })
  const place = await middleOf(chocolate)
  const beside = await middleOf(page.getByRole('button', { name: /^Macchiato/ }))
  // The hand is already at work when the news comes.
  await hand.tap(beside)
  office.change(({ products }) => {
    products.find(({ id }) => id === 'cioccolata')!.price = 0.9
  })
  // Not awaited, because the taps have to go on during the pull.
  const news = till.call('cloud:sync-now')
  // Taps without a pause until the new price shows. How many Macchiato that sells depends on the
  // speed, so only the last line of the cart is checked.
  while (!(await chocolate.innerText()).includes('0.90')) await hand.tap(beside)
  // By sorting, the cheaper article would now belong elsewhere. A tap on its old place still has
  // to sell it.
  await hand.tap(place)
  await news
  await expect
    .poll(async () => (await textOf(page.locator('[data-line] > button'))).at(-1))
    .toBe('1× Hot chocolate Pending €0.90')
})

test('goods that lie on the scale while their price changes cost the new one', async () => {
  await switchModule('weighing', true)
  // Changes the article at the office and returns once the till has pulled it.
  const priceAtHome = async (price: number) => {
    office.change(({ products }) => {
      Object.assign(products.find(({ id }) => id === 'cioccolata')!, { price, sold_by_weight: 1 })
    })
    await till.call('cloud:sync-now')
  }
  await priceAtHome(20)
  const { page, hand } = await touchTill('/pos')
  await page.getByRole('button', { name: 'Caffetteria' }).tap()
  await hand.tap(page.getByRole('button', { name: /^Hot chocolate/ }))
  const scale = page.getByRole('dialog')
  // 500 grams at 30.00 a kilo cost 15.00; the price from before the change would give 10.00.
  for (const key of ['5', '0', '0']) await hand.tap(scale.getByRole('button', { name: key, exact: true }))
  await priceAtHome(30)
  await hand.tap(scale.getByRole('button', { name: 'Add · €15.00' }))
  await expect
    .poll(() => textOf(page.locator('[data-line] > button')))
    .toEqual([expect.stringMatching(/^0.5× Hot chocolate .*€15.00$/)])
})

test('a size whose price changes while somebody chooses costs the new one', async () => {
  const { page, hand } = await touchTill('/pos')
  await hand.tap(page.getByRole('button', { name: /^Marinara/ }))
  // The choice has to be open with the old price first, or the change would come too early to test
  // anything.
  await page.getByRole('button', { name: 'Maxi €10.50' }).waitFor()
  office.change(({ variants }) => {
    variants.find(({ id }) => id === 'pizza-marinara-2')!.price = 12
  })
  await till.call('cloud:sync-now')
  // The open dialog shows the new price by itself, and the line in the cart has to agree with it.
  await hand.tap(page.getByRole('button', { name: 'Maxi €12.00' }))
  await expect
    .poll(() => textOf(page.locator('[data-line] > button')))
    .toEqual(['1× Marinara · Maxi Pending €12.00'])
})

test('in a shop the second tap of a double tap means what lay there at the first', async () => {
  await switchModule('retail_ui', true)
  const sale = await order(['Espresso', 'Cappuccino', 'Chinotto', 'Aranciata'])
  const { page, hand } = await touchTill('/pos')
  const button = (name: RegExp) => page.getByRole('button', { name })
  // Eight taps within 840 ms on one place. The first deletes the line and others may move up under
  // the finger, yet only Espresso may go.
  await hand.tap(button(/^Delete: Espresso/), { times: 8, everyMs: 120 })
  await expect.poll(() => ordered(sale)).toEqual(['1 Cappuccino', '1 Chinotto', '1 Aranciata'])
  // The page has to catch up with the till before the next button is aimed at.
  await button(/^Delete: Espresso/).waitFor({ state: 'detached' })
  // Less than one takes the line away, so this place, too, changes its meaning under the taps.
  await hand.tap(button(/^− Cappuccino/), { times: 8, everyMs: 90 })
  await expect.poll(() => ordered(sale)).toEqual(['1 Chinotto', '1 Aranciata'])
  // The first tap leads to a list with articles in it. The remaining ones must not sell what
  // appears under the finger.
  await hand.tap(button(/PLU 3/), { times: 5, everyMs: 130 })
  await button(/Caprese/).waitFor()
  expect(await ordered(sale)).toEqual(['1 Chinotto', '1 Aranciata'])
})

test('a double tap on "Continue" leaves no question of the first set-up out', async () => {
  await till.call('db:settings:set', 'onboarding_completed', '0')
  onTestFinished(async () => void (await till.call('db:settings:set', 'onboarding_completed', '1')))
  const { page, hand } = await touchTill('/pos')
  // If both taps counted, the set-up would already be past its second step.
  await hand.tap(page.getByRole('button', { name: 'Continue' }), { times: 2, everyMs: 300 })
  await page.getByText('Step 2 of 4').waitFor()
})

test('what comes while a hand works takes no place that it taps, and what has ended keeps its own', async () => {
  const { page, hand } = await touchTill('/pos')
  await page.getByRole('button', { name: 'Caffetteria' }).tap()
  const espresso = await middleOf(page.getByRole('button', { name: /^Espresso/ }))
  await hand.tap(espresso)
  // An order from a guest's own device arrives while the hand is working and brings the list of
  // open orders onto the screen.
  await order(['Cola'], { origin: { source: 'self' } })
  // With the first tap these make 25, and 25 × 1.30 is 32.50. One tap on anything else would
  // change the count.
  await hand.tap(espresso, { times: 24, everyMs: 450 })
  await page.getByRole('region', { name: 'Open orders' }).waitFor()
  await expect.poll(() => textOf(page.locator('[data-line]'))).toEqual(['25× Espresso Pending €32.50'])
})

test('each tap counts, and sells what lies there, while the back office sends news', async () => {
  const sale = await order(['Espresso'])
  const { page, hand } = await touchTill('/pos')
  await page.getByRole('button', { name: 'Bibite' }).tap()
  const chinotto = page.getByRole('button', { name: /^Chinotto/ })
  const place = await middleOf(chinotto)
  // Not awaited: 25 taps take at least 3.6 seconds, and the three pulls are meant to fall among
  // them.
  const tapping = hand.tap(place, { times: 25, everyMs: 150 })
  for (const name of ['Acqua tonica', 'Bitter', 'Cedrata']) {
    await page.waitForTimeout(700)
    office.change(({ products }) => {
      // A copy with sort order 0 belongs before Chinotto and would push it away. It gets no
      // barcode, or two articles would share one.
      const chinotto = products.find((product) => product.name === 'Chinotto')!
      products.push({ ...chinotto, id: name, name, name_translations: null, sort_order: 0, barcode: null })
    })
    await till.call('cloud:sync-now')
  }
  await tapping
  // The master puts new articles before it, a moment after the pull has brought them.
  await expect.poll(() => middleOf(chinotto)).not.toEqual(place)
  await page.locator('[data-line]', { hasText: 'Espresso' }).tap()
  // The same for a button in the cart: one Espresso and 20 more make 21, whatever the pulls bring.
  const more = hand.tap(page.getByRole('button', { name: '+ Espresso' }), { times: 20, everyMs: 150 })
  for (let pull = 0; pull < 3; pull++) {
    await page.waitForTimeout(700)
    await till.call('cloud:sync-now')
  }
  await more
  expect(await page.locator('[data-line]').count()).toBe(2)
  await expect.poll(() => ordered(sale)).toEqual(['21 Espresso', '25 Chinotto'])
})

test('no article moves while a finger looks through the list', async () => {
  const { page, hand } = await touchTill('/pos')
  await page.getByRole('button', { name: 'Vini' }).tap()
  const first = page.getByRole('button', { name: /€/ }).nth(1)
  const name = await first.innerText()
  const place = await middleOf(first)
  // The finger is down before the office has anything new.
  await hand.press(1, place)
  office.change(({ products }) => {
    const wine = products.find(({ category_id }) => category_id === 'vini')!
    products.push({ ...wine, id: 'novello', name: 'Novello', name_translations: null, sort_order: 0 })
  })
  const news = till.call('cloud:sync-now')
  for (let step = 1; step <= 40; step++) {
    // Moves between 20 and 24 pixels below the start, for at least four seconds, so that the
    // finger never rests for long and never lifts.
    await hand.slide(1, { x: place.x, y: place.y + 20 + (step % 5) })
    await page.waitForTimeout(100)
  }
  await news
  // The pull is complete, and still the list is as it was. The new wine may take its place only
  // after the finger has lifted.
  expect(await first.innerText()).toBe(name)
  await hand.lift(1)
  await expect.poll(() => first.innerText()).toContain('Novello')
})

test('whoever has sent an order, or taps beside a dialog, goes on at once', async () => {
  await switchModule('suite_service', false)
  const sale = await order(['Espresso'])
  const { page, hand } = await touchTill('/pos')
  await page.getByRole('button', { name: 'Caffetteria' }).tap()
  // Measured once, since the taps have to follow the sending without any search for the button.
  const article = await middleOf(page.getByRole('button', { name: /^Cappuccino/ }))
  const send = page.getByRole('button', { name: 'Send to kitchen' })
  const dialog = page.getByRole('dialog', { name: 'What do you want to resend?' })
  await hand.tap(send)
  // All ten have to count, although the order is being sent at the same time.
  await hand.tap(article, { times: 10, everyMs: 120 })
  await expect.poll(() => ordered(sale)).toEqual(['1 Espresso', '10 Cappuccino'])

  await hand.tap(send)
  // Once this line is sent as well, nothing new is left, and the next press on the button opens
  // the question about resending.
  await expect.poll(async () => (await till.call('db:orders:get', sale)).items[1]!.status).toBe('sent')
  await page.waitForTimeout(500)
  await hand.tap(send)
  // The words beside a box are its own.
  await hand.tap(dialog.locator('label > span').first())
  // The tap on the words has to untick the box and leave the dialog open.
  await expect.poll(() => dialog.getByRole('checkbox').isChecked()).toBe(false)
  const beside = await middleOf(page.getByRole('button', { name: /^Espresso/ }))
  // The place lies under the dialog's surroundings: the first tap closes it, and those after it
  // sell. More than five of the eight have to arrive.
  await hand.tap(beside, { times: 8, everyMs: 120 })
  // Reads the number at the start of the third line. While there is no such line the result is
  // NaN, which is not greater than five, so the poll goes on.
  await expect.poll(async () => Number.parseInt((await ordered(sale))[2] ?? '', 10)).toBeGreaterThan(5)
})

test('a quick cook marks the orders that he means', async () => {
  const dishes: string[] = []
  for (const customer_name of ['Anna', 'Ben', 'Cleo', 'Dora']) {
    const id = await order(['Margherita', 'Napoli'], { type: 'takeaway', customer_name })
    // Marked as sent directly in the till, so that the kitchen has them without a counter screen.
    for (const line of await till.call('db:order-items:list', id))
      await till.call('db:order-items:update', line.id, { status: 'sent' })
    dishes.push(id)
  }
  const { page, hand } = await touchTill('/kitchen', { code: '105' })
  const ready = page.getByRole('button', { name: 'All ready' })
  await expect.poll(() => ready.count()).toBe(4)
  // Both places are taken before the first tap. If the finished order left at once, the next would
  // move up, and the tap on the third place would hit the fourth.
  const [second, third] = [await middleOf(ready.nth(1)), await middleOf(ready.nth(2))]
  await hand.tap(second)
  await expect.poll(async () => (await till.call('db:orders:get', dishes[1]!)).items[0]!.status).toBe('ready')
  await page.waitForTimeout(200)
  await hand.tap(third)
  // Both finished orders do leave the screen in the end.
  await expect.poll(() => ready.count()).toBe(2)
  const bar = page.getByRole('radio', { name: 'Bar' })
  await hand.tap(bar)
  await expect.poll(() => bar.getAttribute('aria-checked')).toBe('true')
  // The first dish stands for its order. Only the second and third may be ready; the outer two
  // show that no tap went astray.
  const stages = dishes.map(async (id) => (await till.call('db:orders:get', id)).items[0]!.status)
  expect(await Promise.all(stages)).toEqual(['sent', 'ready', 'ready', 'sent'])
})

test('with slow answers, whoever taps on refuses one order and not the next table’s', async () => {
  office.change((shop) => {
    for (let table = 0; table < 3; table++) placeOrder(shop, 'selforder')
  })
  const { page, hand } = await touchTill('/self-orders')
  const refuse = page.getByRole('button', { name: 'Reject' })
  await expect.poll(() => refuse.count()).toBe(3)
  // Slowed down only after the list has loaded. What fault returns ends the delay after the test.
  onTestFinished(office.fault({ delayMs: 400 }))
  // The taps span 1.5 seconds and an answer takes 0.4, so some come when the first order is
  // already gone and another may lie there.
  await hand.tap(refuse.first(), { times: 6, everyMs: 300 })
  await expect.poll(() => refuse.count()).toBe(2)
  // The office has to agree with the screen: one refused, two left.
  expect(office.shop.orders.selforder).toHaveLength(2)
})

test('a second finger on the floor plan leaves the table to the first', async () => {
  const { page, hand } = await touchTill('/tables', { code: '101' })
  await page.getByText('Map', { exact: true }).tap()
  await page.getByRole('button', { name: 'Edit layout' }).tap()
  const table = page.getByRole('button', { name: /^1,/ })
  const start = await middleOf(table)
  await hand.press(1, start)
  await hand.slide(1, { x: start.x + 40, y: start.y })
  // Far away from the first finger, so that a table which followed the second would end up well
  // outside the tolerance below.
  await hand.press(2, { x: start.x + 400, y: start.y + 300 })
  await hand.slide(2, { x: start.x + 410, y: start.y + 310 })
  await hand.lift(2)
  await hand.slide(1, { x: start.x + 60, y: start.y })
  await hand.lift(1)
  await page.getByText('Moved', { exact: true }).waitFor()
  const moved = await middleOf(table)
  // The first finger went 60 pixels to the right and none down. Ten pixels either way are allowed.
  expect([Math.abs(moved.x - start.x - 60) <= 10, Math.abs(moved.y - start.y) <= 10]).toEqual([true, true])
})

test('two taps on a table of the floor plan open it: the first moves nothing', async () => {
  const { page, hand } = await touchTill('/tables', { width: 800, height: 1280, code: '101' })
  await page.getByText('Map', { exact: true }).tap()
  await page.getByRole('button', { name: 'Edit layout' }).tap()
  // Had the first tap moved the table or counted as a drag, the second would not open its
  // settings.
  await hand.tap(page.getByRole('button', { name: /^6,/ }), { times: 2, everyMs: 250 })
  await page.getByRole('dialog').getByText('Shape').waitFor()
})

test('a sleeve that rests beside a dialog leaves what is typed in it; a short tap there closes it', async () => {
  await order(['Espresso'])
  const { page, hand } = await touchTill('/pos', { width: 800, height: 1280 })
  await page
    .getByRole('button', { name: /Espresso/ })
    .last()
    .tap()
  await page.getByTitle('Edit notes / course').tap()
  const dialog = page.getByRole('dialog', { name: 'Edit item' })
  const note = dialog.locator('textarea')
  await note.fill('ALLERGIA NOCI')
  const beside = { x: 8, y: 300 }
  // A long touch beside the dialog, which must not close it and lose the note.
  await hand.tap(beside, { holdMs: 900 })
  await hand.press(1, beside)
  await page.waitForTimeout(750)
  // The other hand works on while the sleeve rests: the button adds its word to the text already
  // there.
  await hand.tap(dialog.getByRole('button', { name: 'Vegan' }), { finger: 2 })
  await hand.lift(1)
  await expect.poll(() => note.inputValue()).toBe('ALLERGIA NOCI • Vegan')
  // The same place, touched briefly, does close it.
  await hand.tap(beside)
  await dialog.waitFor({ state: 'detached' })
})

test('ten open sales leave the articles their place on a low screen, and are told apart', async () => {
  const tomorrow = localDateISO(new Date(Date.now() + 24 * 60 * 60_000))
  // A pickup on another day, so its button has to show the date as well as the time.
  await order(['Cola'], { customer_name: 'Bianchi', pickup_time: `${tomorrow} 12:30` })
  for (const name of ['Espresso', 'Chinotto', 'Aranciata', 'Napoli', 'Diavola']) {
    // Two sales begin with the same article, so that its name alone cannot tell them apart. Five
    // such pairs and the pickup make eleven less one that shares nothing: the count below is what
    // the screen shows as open besides the current sale.
    await order([name])
    await order([name, 'Cola'])
  }
  const { page } = await touchTill('/pos', { width: 1024, height: 600 })
  const open = page.getByRole('region', { name: 'Open orders' })
  // The last one is on the screen.
  await expect.poll(() => open.getByRole('button').count()).toBe(10)
  const names = await textOf(open.getByRole('button'))
  expect(new Set(names).size).toBe(10)
  expect(names[0]).toMatch(/^Bianchi €3.00 \w{3} \d+ 12:30$/)
  expect((await open.boundingBox())!.height).toBeLessThan(100)
  expect((await page.getByRole('button', { name: /^Marinara/ }).boundingBox())!.y).toBeLessThan(300)
})
