/*
 * Drives orders through the channels and checks what the cooks get to know: paper at each station,
 * tickets on the back office's kitchen list, and events about tickets that did not arrive. Most
 * tests create an order, add lines, fire them, and move the till's clock on before they read the
 * recorded papers or requests. That step is needed because changes are gathered and told after a
 * pause of 900 ms. The two groups share recorders among their tests, so their sent() helpers bring
 * these back to a known state. Restarts are played by opening a second till on the same database.
 */
import { accepted, refused, testCloud, unreachable } from '@zoltpos/cloud-sync/line/testing'
import { takePeerNews } from '@zoltpos/lan/peers/news'
import { peerRoutes } from '@zoltpos/lan/peers/routes'
import type { MissedTicket } from '@zoltpos/pos-core/events'
import type { KdsItem } from '@zoltpos/pos-core/kitchen-display'
import { resumeCooks } from '@zoltpos/pos-services/kitchen/cooks'
import { printInterrupted } from '@zoltpos/pos-services/kitchen/print'
import { closeServedTickets } from '@zoltpos/pos-services/kitchen/push'
import { resumeUnread } from '@zoltpos/pos-services/kitchen/unread'
import { transferTable } from '@zoltpos/pos-services/tables/move'
import { noFiscalDevices } from '@zoltpos/till/fiscal'
import { testTill } from '@zoltpos/till/testing'
import { describe, expect, test, vi } from 'vitest'
import { tableChannels } from '../tables/channels'
import { openPrinters, openShop } from './testing'

type Shop = ReturnType<typeof openShop>

/**
 * Adds a pizza of 10 unless data says otherwise, and gives back only the line's id. Without a
 * product_id the line is made in the kitchen, which several tests count on.
 */
const line = async (shop: Shop, order_id: string, data: object) =>
  (await shop.add({ order_id, product_name: 'Pizza', unit_price: 10, ...data })).id

const statuses = (shop: Shop, id: string) => shop.orders['db:order-items:list'](id).map((item) => item.status)

test('a course goes to the kitchen once; an order in service keeps its version', async () => {
  const shop = openShop()
  const { id } = shop.orders['db:orders:create']({ table_id: 't4' })
  for (const course of [1, 2, 3]) await line(shop, id, { course })
  // The version is what other tills compare, so the test counts from here how often it goes up.
  const before = shop.version(id) ?? 0
  // With upTo, course 2 takes course 1 along: two lines are fired and course 3 stays behind.
  expect(await shop.orders['db:orders:fire-course'](id, 2, { upTo: true, staffId: 'ada' })).toEqual({
    ok: true,
    fired: 2,
  })
  expect([shop.orders['db:orders:get'](id).status, shop.version(id)]).toEqual(['in-progress', before + 1])
  // Only course 3 is left to fire. The second call finds nothing, and says so with 0 instead of
  // failing.
  expect(await shop.orders['db:orders:fire-all'](id, 'ada')).toEqual({ ok: true, fired: 1 })
  expect(await shop.orders['db:orders:fire-all'](id, 'ada')).toEqual({ ok: true, fired: 0 })
  // The version went up when the order came into service; firing a further course does not raise
  // it again.
  expect([statuses(shop, id), shop.version(id)]).toEqual([['sent', 'sent', 'sent'], before + 1])
  // Sending again takes lines that were sent before, here all three since no course is given, and
  // it does raise the version.
  expect(await shop.orders['db:orders:resend'](id, null)).toEqual({ ok: true, resent: 3 })
  expect(shop.version(id)).toBe(before + 2)
  expect(shop.told.at(-1)?.state?.payload).toMatchObject({ items: Array(3).fill({ status: 'sent' }) })
})

test('the owner moves the kitchen’s dishes to the bar: what was sent stays, until it is sent again', async () => {
  const { printer, papers } = openPrinters('kitchen', 'bar')
  const shop = openShop({ printer })
  const { id } = shop.orders['db:orders:create']({ table_id: 't4' })
  const pizza = await line(shop, id, { product_id: 'pizza' })
  await shop.orders['db:orders:fire-all'](id)
  // Changes the printer of the whole category, while the line keeps the station that it was sent
  // to.
  shop.run("UPDATE categories SET printer_target = 'bar' WHERE id = 'food'")
  await shop.orders['db:order-items:update'](pizza, { notes: 'NO NUTS' })
  await shop.till.clock.advance(1000)
  // The first paper is the ticket and the second the new note. The note must follow the dish to
  // the cooks who have it, not to the category's new printer.
  expect(papers.map(({ target }) => target)).toEqual(['kitchen', 'kitchen'])
  await shop.orders['db:orders:resend'](id, null)
  await shop.till.clock.advance(1000)
  // Sending again is what moves the dish: the kitchen, which had it, gets a paper, and so does the
  // bar.
  expect(papers.slice(2).map(({ target }) => target)).toEqual(['kitchen', 'bar'])
  expect(shop.orders['db:order-items:list'](id)).toMatchObject([{ station: 'bar' }])
})

test('lines wait for the fiscal signature, and stay when it is refused', async () => {
  // Holds one function for each signature that is being waited for, so that the test decides when
  // and how it ends.
  const asked: ((signed: boolean) => void)[] = []
  // Waits until a request has come in, then settles the latest one. Without the wait it could run
  // before the till has asked.
  const answer = async (signed: boolean) => (await vi.waitUntil(() => asked.pop()))(signed)
  const syncOrder = () =>
    new Promise<null>((signed, refused) => {
      asked.push((ok) => (ok ? signed(null) : refused(new Error('FDM away'))))
    })
  // The spread keeps the other devices as they are and replaces a single call.
  const fiscal = { ...noFiscalDevices, belgian: { ...noFiscalDevices.belgian, syncOrder } }
  const { printer, papers } = openPrinters('kitchen')
  const shop = openShop({ fiscal, printer })
  const { id } = shop.orders['db:orders:create']({ table_id: 't4' })
  await line(shop, id, {})

  // Left unawaited on purpose: it can't finish before the next statement gives the answer.
  const refused = shop.orders['db:orders:fire-all'](id)
  await answer(false)
  expect(await refused).toMatchObject({ ok: false, fiscal_error: true, message: 'FDM away' })
  // After a refusal the line is as it was and no paper has come out, so the same order can be
  // fired again.
  expect([statuses(shop, id), papers]).toEqual([['pending'], []])

  const fired = shop.orders['db:orders:fire-all'](id)
  // Added while the signature for the first pizza is still awaited. It was not part of what is
  // signed, so it must not be sent along: one line is fired, and the late one stays pending.
  const late = line(shop, id, { product_name: 'Late pizza' })
  await answer(true)
  expect(await fired).toEqual({ ok: true, fired: 1 })
  await late
  expect(statuses(shop, id)).toEqual(['sent', 'pending'])
})

test('a till that ends while a station prints says after its start what may be missing there', async () => {
  const { printer, papers } = openPrinters('kitchen', 'bar')
  const answers: (() => void)[] = []
  // Lets the paper be recorded first and only then holds back the bar's answer, as if the till
  // ended between printing and hearing of it.
  const printAt: typeof printer.printAt = async (...paper) => {
    const answer = await printer.printAt(...paper)
    // The bar never answers.
    if (paper[0] === 'bar') await new Promise<void>((done) => answers.push(done))
    return answer
  }
  const shop = openShop({ printer: { ...printer, printAt } })
  const { id } = shop.orders['db:orders:create']({ table_id: 't4' })
  await line(shop, id, { product_id: 'pizza' })
  await line(shop, id, { product_id: 'beer', product_name: 'Beer' })
  await shop.orders['db:orders:fire-all'](id)
  // The kitchen's entry is gone once its printer has answered. The one that remains is the bar's,
  // and it is in the database, so it outlasts the till.
  await vi.waitFor(() => expect(shop.row('SELECT COUNT(*) AS n FROM kitchen_printing')).toEqual({ n: 1 }))

  papers.length = 0
  // Plays the next start: what was left over is printed again, with a warning that the cooks may
  // have it already.
  printInterrupted(shop.till)
  expect(papers).toMatchObject([{ target: 'bar' }])
  expect(papers[0]!.text.join()).toMatch(/>> PEUT-ÊTRE DÉJÀ REÇU <<.*Beer/)
})

test('each station prints its own lines: add-ons with their dish, menus with what they consist of', async () => {
  const { printer, papers } = openPrinters('kitchen', 'bar')
  const shop = openShop({ printer })
  const { id } = shop.orders['db:orders:create']({
    table_id: 't4',
    staff_id: 'ada',
    customer_name: 'Cem',
    notes: 'No nuts!',
  })
  // The bullet in a note divides it, so each remark gets a line of its own under the dish.
  const pizza = await line(shop, id, { product_id: 'pizza', notes: 'no onions • well done' })
  // By itself this product belongs to the bar. As an add-on it is printed under its pizza in the
  // kitchen.
  await line(shop, id, { product_id: 'beer', product_name: 'Beer sauce', parent_item_id: pizza })
  await line(shop, id, { product_id: 'beer', product_name: 'Beer', course: 0 })
  // This and the next two lines, a gift card and a credit note, are on neither paper, as there is
  // nothing to make.
  await line(shop, id, { product_id: 'bag', product_name: 'Bag' })
  await line(shop, id, { product_name: 'Gift card', gift_card_code: '123456' })
  await line(shop, id, { product_name: 'BON À AVOIR A1B2', credit_note: 'A1B2', unit_price: -5 })
  // A menu is printed whole at one station, beers included. Two menus make two of each part.
  await line(shop, id, { combo_id: 'lunch', product_name: 'Lunch', qty: 2, course: 2 })
  await shop.orders['db:orders:fire-all'](id)
  // Read from the till's clock and not the system's; the first five characters are hours and
  // minutes.
  const time = new Date(shop.till.clock.now()).toTimeString().slice(0, 5)
  const header = `Table 4 - Cem - Ada - ${time}`
  // Courses become headings: 0 is Couvert, 1 Entrées, the default here, and 2 Premiers plats. The
  // order's note closes the paper at both stations.
  expect(papers).toEqual([
    {
      target: 'kitchen',
      text: [
        '  CUISINE  ',
        header,
        '-- Entrées --',
        '1 x Pizza',
        ' - no onions',
        ' - well done',
        ' - Beer sauce',
        '-- Premiers plats --',
        '2 x Lunch',
        ' > 2 x Pizza',
        ' > 2 x Beer',
        'No nuts!',
      ],
    },
    { target: 'bar', text: ['  BAR  ', header, '-- Couvert --', '1 x Beer', 'No nuts!'] },
  ])

  // Fired later, an add-on still goes where its dish is made.
  papers.length = 0
  await line(shop, id, { product_id: 'beer', product_name: 'More sauce', parent_item_id: pizza })
  await shop.orders['db:orders:fire-all'](id)
  expect(papers).toMatchObject([{ target: 'kitchen' }])
})

test('a ticket that did not come out is told, and holds nothing up', async () => {
  const { printer } = openPrinters('kitchen')
  // Collects the printer's pending answers, so that the jam can come after the order was fired.
  const jam: ((answer: { ok: false; reason: string }) => void)[] = []
  const printAt = () => new Promise<{ ok: false; reason: string }>((done) => jam.push(done))
  const shop = openShop({ printer: { ...printer, printAt } })
  const { id } = shop.orders['db:orders:create']({ table_id: 't4' })
  await line(shop, id, {})
  // Firing succeeds while the printer is still silent, so a jam can't hold up the waiter.
  expect(await shop.orders['db:orders:fire-all'](id)).toEqual({ ok: true, fired: 1 })
  jam[0]!({ ok: false, reason: 'paper_end' })
  const told = { station: 'kitchen', about: expect.stringMatching(/^Table 4/), reason: 'paper_end' }
  // Polled, because the event follows the printer's answer a little later. It names station, order
  // and reason, so that somebody can tell the cooks.
  await expect.poll(() => shop.till.events.sent).toContainEqual({ name: 'printer:missed', args: [told] })
  expect(shop.till.log.lines.join()).toContain('paper_end')
})

test('a name that printers can not spell is printed in a language that they can', async () => {
  const { printer, papers } = openPrinters('kitchen')
  const shop = openShop({ printer })
  // The product has a Greek name and a French translation to fall back on.
  shop.run(
    `UPDATE products SET name = 'Μουσακάς', name_translations = '{"el":"Μουσακάς","fr":"Moussaka"}' WHERE id = 'pizza'`,
  )
  const { id } = shop.orders['db:orders:create']({})
  // The line's name is the product's name with a variant added, and only the first part has a
  // translation. The paper must swap that part and keep '(maxi)'.
  await line(shop, id, { product_id: 'pizza', product_name: 'Μουσακάς (maxi)' })
  await shop.orders['db:orders:fire-all'](id)
  expect(papers[0]?.text).toContain('1 x Moussaka (maxi)')
})

test('without a station nothing is printed, unless the shop wants it on the main printer', async () => {
  const { printer, papers } = openPrinters()
  const shop = openShop({ printer })
  const { id } = shop.orders['db:orders:create']({})
  await line(shop, id, { product_id: 'pizza' })
  await shop.orders['db:orders:fire-all'](id)
  expect(papers).toEqual([])
  // With this setting a shop without stations gets its tickets after all. The line was sent
  // before, so it takes a resend to see it.
  shop.till.settings.set('comanda_print', '1')
  await shop.orders['db:orders:resend'](id, 1)
  expect(papers).toMatchObject([{ target: 'kitchen' }])
})

test('a burst of changes becomes one ticket for each station on the shop’s kitchen list', async () => {
  const cloud = testCloud()
  const shop = openShop({ cloud })
  const heading = { type: 'dine-in', table_id: 't4', staff_id: 'ada', notes: 'No nuts!' } as const
  const { id } = shop.orders['db:orders:create'](heading)
  const pizza = await line(shop, id, { product_id: 'pizza', notes: 'hot', qty: 4 })
  await line(shop, id, { combo_id: 'lunch', product_name: 'Lunch' })
  await shop.orders['db:orders:fire-all'](id)
  await shop.till.clock.advance(500)
  // The change comes 500 ms after firing and starts the pause anew: at 1399 ms nothing has been
  // sent, and at 1400 ms one ticket goes out with the quantity 3 in place of 4.
  await shop.orders['db:order-items:update'](pizza, { qty: 3 })
  await shop.till.clock.advance(899)
  expect(cloud.asked).toEqual([])
  await shop.till.clock.advance(1)
  // The kitchen gets one ticket for both dishes. Here a menu is a single item with its parts in
  // brackets, unlike on paper, and local_ref joins order and station so that the ticket can be
  // found again.
  expect(cloud.asked.filter(({ method }) => method === 'POST')).toMatchObject([
    {
      method: 'POST',
      path: '/api/pos/kds/push',
      body: {
        source: 'dine_in',
        table_name: '4',
        customer_name: null,
        station: 'kitchen',
        cashier: '012',
        note: 'No nuts!',
        local_ref: `${id}:kitchen`,
        items: [
          { name: 'Pizza', qty: 3, note: 'hot', station: 'kitchen' },
          { name: 'Lunch (Pizza, Beer)', qty: 1, note: undefined, station: 'kitchen' },
        ],
      },
    },
  ])
})

// Printer, papers and cloud are shared by the tests of this group; sent() empties the records once
// the dishes are out, so what a test reads is only what came afterwards.
describe('of a dish that the kitchen has', () => {
  const { printer, papers } = openPrinters('kitchen', 'bar')
  const cloud = testCloud()
  // Turns each push to the kitchen into one row: its dishes as text such as '2 Pizza ALLERGY
  // nuts', and the order's note last.
  const listed = () =>
    cloud.asked.flatMap(({ body }) => {
      // Requests that only read have no body. The empty object then has no station and is skipped
      // before its items are touched.
      const { station, items, note } = (body ?? {}) as { station?: string; items: KdsItem[]; note?: string }
      if (station !== 'kitchen') return []
      // The extra brackets keep a push together as one row, since flatMap takes away one level.
      return [[...items.map((dish) => [dish.qty, dish.name, dish.note].filter(Boolean).join(' ')), note]]
    })
  const withoutHeading = (text: string[]) =>
    text.filter((line) => !/CUISINE|BAR|^Table/.test(line)).join(', ')
  const CHANGE = ['>> CHANGEMENT <<', 'Déjà commandé, rien en plus']
  /** What is on paper and on the shop's list since the dishes were sent. */
  async function told(shop: Shop) {
    // 900 ms is the pause after the last change, so by now the changes made before are out.
    await shop.till.clock.advance(900)
    // Takes out the fourth line, the heading with the time, which would differ from run to run. It
    // works on a copy and does not empty papers, so counts in a test add up over several calls.
    return { papers: papers.map(({ target, text }) => [target, ...text.toSpliced(3, 1)]), listed: listed() }
  }

  async function sent(): Promise<{ shop: Shop; id: string; pizza: string; beer: string }> {
    const shop = openShop({ printer, cloud })
    const { id } = shop.orders['db:orders:create']({ table_id: 't4' })
    const pizza = await line(shop, id, { product_id: 'pizza', qty: 2 })
    const beer = await line(shop, id, { product_id: 'beer', product_name: 'Beer' })
    await shop.orders['db:orders:fire-all'](id)
    await shop.till.clock.advance(900)
    // Emptied in place: the printer keeps adding to this very array.
    papers.length = 0
    cloud.asked.length = 0
    return { shop, id, pizza, beer }
  }

  test('one more is another line; a piece that is weighed again stays one piece', async () => {
    const { shop, id, pizza } = await sent()
    // The whole patch is refused, the note included, because more pieces of a sent dish have to be
    // a line of their own. The answer gives the quantity that still holds.
    expect(await shop.orders['db:order-items:update'](pizza, { qty: 3, notes: 'hot' })).toEqual({
      ok: false,
      reason: 'already_sent',
      qty: 2,
      status: 'sent',
    })
    expect(await told(shop)).toEqual({ papers: [], listed: [] })
    // Weighed goods are the exception: 1.2 is a new weight of the same piece and not more to cook,
    // so it is accepted after sending.
    const ham = await line(shop, id, { product_name: 'Ham (1.000 kg)' })
    await shop.orders['db:orders:fire-all'](id)
    expect(await shop.orders['db:order-items:update'](ham, { qty: 1.2 })).toEqual({ ok: true })
  })

  test('a note is told as a change, and so is the end of it', async () => {
    const { shop, pizza } = await sent()
    const note = (notes: string) => shop.orders['db:order-items:update'](pizza, { notes })
    const paper = (note: string) => [
      'kitchen',
      '  CUISINE  ',
      ...CHANGE,
      '-- Entrées --',
      '2 x Pizza',
      ` - ${note}`,
    ]
    // Two edits within one pause give one paper, with the last text only.
    await note('ALLERGY')
    await note('ALLERGY nuts')
    expect(await told(shop)).toEqual({
      papers: [paper('ALLERGY nuts')],
      listed: [['2 Pizza ALLERGY nuts', null]],
    })
    // Removing a note is news to a cook who has read it, so the paper says that there is none now
    // and what it was before.
    await note('')
    expect((await told(shop)).papers[1]).toEqual([...paper('Sans remarque'), '   Avant : ALLERGY nuts'])
    // A slip of the finger is no news.
    await note('hot')
    // A blank note counts as none. The note goes back to what the cooks know before the pause is
    // over, so there is no third paper.
    await note(' ')
    expect((await told(shop)).papers).toHaveLength(2)
    // Once the dish is served, a note on it no longer concerns the cooks.
    await shop.orders['db:order-items:update'](pizza, { status: 'served' })
    await note('hot')
    expect((await told(shop)).papers).toHaveLength(2)
  })

  test('one of two with a note stays one of two', async () => {
    const { shop, id, pizza } = await sent()
    // One pizza moves to a line of its own. Taken alone, this step would read as a cancellation,
    // but part_of on the next line shows that the pizza is still wanted.
    await shop.orders['db:order-items:update'](pizza, { qty: 1 })
    const part = { product_id: 'pizza', part_of: pizza }
    const other = await line(shop, id, { ...part, notes: 'No onion' })
    expect(await told(shop)).toEqual({
      papers: [['kitchen', '  CUISINE  ', ...CHANGE, '-- Entrées --', '1 x Pizza', ' - No onion']],
      listed: [['1 Pizza', '1 Pizza No onion', null]],
    })
    // Half the price is nothing to the cooks.
    await line(shop, id, { product_id: 'pizza', part_of: other, notes: 'No onion' })
    // A line split off from a sent one counts as sent, so there is nothing to fire and the papers
    // stay at one.
    expect([papers.length, await shop.orders['db:orders:fire-all'](id)]).toEqual([1, { ok: true, fired: 0 }])
  })

  test('what went with an add-on is told, also of two equal ones', async () => {
    const { shop, id, pizza } = await sent()
    const olives = { product_name: '+ Olives', parent_item_id: pizza, qty: 2 }
    // The two add-ons are equal in every respect, so the loss of one can't be seen by name and has
    // to be counted.
    const addOns = [await line(shop, id, olives), await line(shop, id, olives)]
    await shop.orders['db:orders:fire-all'](id)
    const read = async () => {
      await shop.till.clock.advance(900)
      // Reads the papers and empties them in one go, and keeps only what stands below the pizza.
      return papers.splice(0).map(({ text }) => text.slice(text.indexOf('2 x Pizza') + 1))
    }
    expect(await read()).toEqual([[' - 2 x + Olives', ' - 2 x + Olives']])
    await shop.orders['db:order-items:remove'](addOns[0]!)
    // What is left comes first, then all that there was, so the cook sees that two portions of
    // four are gone.
    expect(await read()).toEqual([[' - 2 x + Olives', '   Avant : 2 x + Olives, 2 x + Olives']])
    await shop.orders['db:order-items:remove'](addOns[1]!)
    expect(await read()).toEqual([['   Avant : 2 x + Olives']])
  })

  test('later tickets name their order as the first one did', async () => {
    const { printer, papers } = openPrinters('kitchen')
    const shop = openShop({ printer, cloud })
    const orders = []
    // Three orders without a table, a minute apart, so that their headings differ by time and the
    // one in the middle is not the latest.
    for (const _ of [1, 2, 3]) {
      const { id } = shop.orders['db:orders:create']({ staff_id: 'ada' })
      orders.push({ id, pizza: await line(shop, id, { product_id: 'pizza' }) })
      await shop.orders['db:orders:fire-all'](id)
      await shop.till.clock.advance(60_000)
    }
    const second = papers.splice(0)[1]!.text[1]
    await shop.orders['db:order-items:update'](orders[1]!.pizza, { notes: 'ALLERGY' })
    await shop.till.clock.advance(900)
    // The heading must be the very text of the first ticket, its time included, or cooks could not
    // match the papers.
    expect(papers.splice(0)[0]!.text).toContain(second)
    await shop.orders['db:orders:update'](orders[1]!.id, { customer_name: 'Cem' })
    await shop.orders['db:order-items:remove'](orders[1]!.pizza)
    await shop.till.clock.advance(900)
    // A customer name that is added later goes in front, and the rest of the heading stays as it
    // was.
    expect(papers.splice(0)[0]!.text).toContain(`Cem - ${second}`)
  })

  test('a table that has moved is also named as on its first ticket', async () => {
    const { shop, id, pizza } = await sent()
    const heading = async (notes: string) => {
      await shop.orders['db:order-items:update'](pizza, { notes })
      await shop.till.clock.advance(900)
      // The heading is the fourth line, after the station's name and the two lines that announce a
      // change.
      return papers.splice(0)[0]!.text[3]
    }
    await shop.orders['db:orders:update'](id, { customer_name: 'Cem' })
    expect(await heading('hot')).toMatch(/^Table 4 - Cem - \d\d:/)
    // Set straight in the table, so that the move itself prints nothing. The next change must name
    // the new table and, in brackets, the one on the cooks' first ticket.
    shop.run("UPDATE orders SET table_id = 't5'")
    expect(await heading('cold')).toMatch(/^Table 5 - Cem \(Table 4\) - \d\d:/)
  })

  test('a dish that has joined another table is found by the name on its own ticket', async () => {
    const { shop, pizza } = await sent()
    shop.orders['db:orders:create']({ table_id: 't5' })
    // Joins table 4 to the order at table 5, so the dish now belongs to another order than the one
    // it was sent with. The cancellation must still mention table 4.
    await tableChannels(shop.till)['tables:merge'](['t4'], 't5')
    await shop.orders['db:order-items:remove'](pizza)
    await shop.till.clock.advance(900)
    expect(papers.splice(0)[0]!.text[3]).toMatch(/^Table 5 \(Table 4\) - \d\d:/)
  })

  test('what was sent back is not cancelled, and another one is made', async () => {
    const { shop, id, pizza } = await sent()
    const order = async () => {
      await line(shop, id, { product_id: 'pizza' })
      await shop.orders['db:orders:fire-all'](id)
    }
    const comesBack = async () => {
      // Has to come before the quantity goes down: the units noted here were cooked and came back,
      // so taking them off must not tell the cooks to stop.
      shop.orders['db:order-items:returned'](pizza, 1)
      await shop.orders['db:order-items:update'](pizza, { qty: 1 })
    }
    await comesBack()
    await order()
    const read = async () => {
      await shop.till.clock.advance(900)
      return papers.splice(0).map(({ text }) => withoutHeading(text))
    }
    // Only the newly ordered pizza is on paper, with neither a cancellation nor a change next to
    // it.
    expect(await read()).toEqual(['-- Entrées --, 1 x Pizza'])
    await order()
    shop.orders['db:order-items:returned'](pizza, 1)
    // The same holds when the line goes altogether, after its last unit was noted as returned.
    await shop.orders['db:order-items:remove'](pizza)
    expect(await read()).toEqual(['-- Entrées --, 1 x Pizza'])
  })

  test('a note on the whole order reaches each station that makes something for it', async () => {
    const { shop, id, beer } = await sent()
    // With its only dish served, the bar has nothing left to make for this order, so it gets no
    // paper about the note.
    await shop.orders['db:order-items:update'](beer, { status: 'served' })
    await shop.orders['db:orders:update'](id, { notes: 'No nuts!' })
    // The note comes again unchanged with another field, which must not print it twice.
    await shop.orders['db:orders:update'](id, { guests: 3, notes: 'No nuts!' })
    expect(await told(shop)).toMatchObject({
      papers: [['kitchen', '  CUISINE  ', ...CHANGE, 'No nuts!']],
      listed: [['2 Pizza', 'No nuts!']],
    })
  })

  test('of a dish whose ticket never came out, no cook reads that it is gone', async () => {
    const shop = openShop({ printer, cloud })
    const { id } = shop.orders['db:orders:create']({ table_id: 't4' })
    const order = async () => {
      const lineId = await line(shop, id, { product_id: 'pizza' })
      await shop.orders['db:orders:fire-all'](id)
      await shop.till.clock.advance(900)
      return lineId
    }
    const read = async () => {
      await shop.till.clock.advance(900)
      return papers.splice(0).map(({ text }) => withoutHeading(text))
    }
    const first = await order()
    const withoutPaper = { ok: false, reason: 'paper_end' } as const
    // From here on the printer reports an end of paper, so the next two pizzas count as sent while
    // their tickets did not come out.
    shop.till.printer = { ...printer, printAt: async () => withoutPaper }
    const [second, third] = [await order(), await order()]
    // The rest of this one comes out with the next roll.
    shop.till.printer = { ...printer, printAt: async () => ({ ...withoutPaper, begun: true }) }
    // With begun set, part of the paper did come out, so the kitchen may have read this dish.
    const half = await order()
    shop.till.printer = printer
    await read()
    await shop.orders['db:order-items:remove'](half)
    // A ticket that was only begun still needs a cancellation.
    expect(await read()).toEqual([expect.stringMatching(/ANNULATION.*1 x Pizza$/)])
    await shop.orders['db:order-items:remove'](second)
    // For one that did not come out at all, a cancellation would only puzzle the cooks, so nothing
    // is printed.
    expect(await read()).toEqual([])
    await shop.orders['db:order-items:update'](third, { notes: 'hot' })
    // A change would refer to a ticket that the kitchen lacks. The dish is printed in full
    // instead, with the warning that it may be known.
    expect(await read()).toEqual(['>> PEUT-ÊTRE DÉJÀ REÇU <<, -- Entrées --, 1 x Pizza,  - hot'])
    await shop.orders['db:order-items:remove'](third)
    await shop.orders['db:order-items:remove'](first)
    // The third pizza has been on paper since then, so it is now cancelled like the first, both on
    // one paper.
    expect(await read()).toEqual([expect.stringMatching(/ANNULATION.*1 x Pizza, 1 x Pizza, {2}- hot$/)])
  })

  test('a change that did not come out is told in words', async () => {
    const { shop, pizza } = await sent()
    const printAt = async () => ({ ok: false, reason: 'paper_end' }) as const
    shop.till.printer = { ...printer, printAt }
    await shop.orders['db:order-items:update'](pizza, { notes: 'ALLERGY nuts' })
    await shop.till.clock.advance(900)
    // The paper that failed was a change, so the event carries its content in words that can be
    // passed on to the cook.
    await expect
      .poll(() => shop.till.events.sent.at(-1))
      .toMatchObject({ name: 'printer:missed', args: [{ change: '2 x Pizza: ALLERGY nuts' }] })
  })

  // Each case changes an order of two pizzas and a beer that were sent, and lists the papers that
  // follow, as station and text without headings. An empty list means that nobody is told.
  test.each<[string, (of: Awaited<ReturnType<typeof sent>>) => unknown, string[]]>([
    [
      'one is taken off',
      ({ shop, pizza }) => shop.orders['db:order-items:update'](pizza, { qty: 1 }),
      ['kitchen: >> ANNULATION <<, Ne plus préparer, -- Entrées --, 1 x Pizza'],
    ],
    [
      'the order is cancelled',
      ({ shop, id }) => shop.orders['db:orders:delete'](id),
      [
        'kitchen: >> ANNULATION <<, Ne plus préparer, -- Entrées --, 2 x Pizza',
        'bar: >> ANNULATION <<, Ne plus préparer, -- Entrées --, 1 x Beer',
      ],
    ],
    [
      'it comes later',
      ({ shop, beer }) => shop.orders['db:order-items:update'](beer, { course: 2 }),
      [
        'bar: >> CHANGEMENT <<, Déjà commandé, rien en plus, -- Premiers plats --, 1 x Beer,    Avant : Entrées',
      ],
    ],
    [
      'it gets an add-on',
      async ({ shop, id, beer }) => {
        // The add-on has no product of its own and goes where its beer is made. It is told as a
        // change of that beer and not as a new dish.
        await line(shop, id, { product_name: '+ Lemon', parent_item_id: beer })
        await shop.orders['db:orders:fire-all'](id)
      },
      ['bar: >> CHANGEMENT <<, Déjà commandé, rien en plus, -- Entrées --, 1 x Beer,  - + Lemon'],
    ],
    [
      'it is sent again',
      ({ shop, id }) => shop.orders['db:orders:resend'](id, null),
      [
        'kitchen: >> PEUT-ÊTRE DÉJÀ REÇU <<, -- Entrées --, 2 x Pizza',
        'bar: >> PEUT-ÊTRE DÉJÀ REÇU <<, -- Entrées --, 1 x Beer',
      ],
    ],
    [
      'one was marked as ready, and is taken off',
      async ({ shop, beer }) => {
        // A dish that is ready needs no more work, so taking it off afterwards prints nothing.
        await shop.orders['db:order-items:update'](beer, { status: 'ready' })
        await shop.orders['db:order-items:remove'](beer)
      },
      [],
    ],
  ])('cooks read that %s', async (_, change, expected) => {
    const order = await sent()
    await change(order)
    await order.shop.till.clock.advance(900)
    expect(papers.map(({ target, text }) => `${target}: ${withoutHeading(text)}`)).toEqual(expected)
  })

  test('where an order has a dish in two ways, a change says which one is meant', async () => {
    const { shop, id } = await sent()
    // The order now has two lines of pizza, one plain and one with a note, so the name alone would
    // not tell them apart.
    const plain = await line(shop, id, { product_id: 'pizza', notes: 'no onion' })
    await shop.orders['db:orders:fire-all'](id)
    papers.length = 0
    await shop.orders['db:order-items:update'](plain, { notes: 'ALLERGY nuts' })
    await shop.till.clock.advance(900)
    // The earlier note is what tells the cook which of the two is meant.
    expect(papers[0]?.text.slice(-3)).toEqual(['1 x Pizza', ' - ALLERGY nuts', '   Avant : no onion'])
  })

  // These changes matter on a display. The check looks at the last push, the bar's, which shows
  // that they reach more than one station.
  test.each<[string, (of: Awaited<ReturnType<typeof sent>>) => unknown, object]>([
    [
      'whose it is',
      ({ shop, id }) => shop.orders['db:orders:update'](id, { customer_name: 'Cem' }),
      { customer_name: 'Cem' },
    ],
    [
      'that it is taken away',
      ({ shop, id }) => shop.orders['db:orders:update'](id, { type: 'takeaway' }),
      { source: 'takeaway' },
    ],
    [
      'that the allergy was another table’s',
      async ({ shop, id }) => {
        await shop.orders['db:orders:update'](id, { notes: 'ALLERGY' })
        // Lets the note reach the list first. If it were taken back within the pause, there would
        // be no change left to tell.
        await shop.till.clock.advance(900)
        await shop.orders['db:orders:update'](id, { notes: null })
      },
      { note: null },
    ],
    ['where it goes', ({ shop }) => transferTable(shop.till, 't4', 't5'), { table_name: '5' }],
  ])('cooks at a display read %s', async (_, change, ticket) => {
    const order = await sent()
    await change(order)
    await order.shop.till.clock.advance(900)
    expect(cloud.asked.at(-1)?.body).toMatchObject({ station: 'bar', ...ticket })
  })

  test('what was changed when the till ended is told after its start', async () => {
    const { shop, pizza } = await sent()
    // The clock is not moved, so the cancellation is still waiting when the till ends.
    await shop.orders['db:order-items:remove'](pizza)
    // A new till on the same database knows of the change from there, and tells it at once,
    // without another pause.
    resumeCooks(testTill(shop.till.db, { printer }))
    expect(papers.map(({ text }) => text.at(-1))).toEqual(['2 x Pizza'])
  })

  test('a change that 1.2.0 was printing when it was replaced is no new dish after the update', async () => {
    const { shop, id, pizza } = await sent()
    // Plays a print that was interrupted and was marked as a change. The mark has to be kept:
    // without it, the paper would read as two more pizzas to make.
    shop.run(
      `INSERT INTO kitchen_printing (id, order_id, station, lines, is_change) VALUES ('p', ?, 'kitchen', ?, 1)`,
      id,
      JSON.stringify([pizza]),
    )
    printInterrupted(shop.till)
    expect(papers[0]?.text).toEqual(expect.arrayContaining([...CHANGE, '>> PEUT-ÊTRE DÉJÀ REÇU <<']))
  })
})

describe('a kitchen that reads a display, while the back office is away', () => {
  const cloud = testCloud()
  async function sent(stations: string[] = [], dishes = ['pizza']) {
    // Set at each start, because some cases below let the cloud answer again.
    cloud.reply = () => unreachable
    // Without station names there is no kitchen printer, so the list is the cooks' only source.
    const shop = openShop({ cloud, printer: openPrinters(...stations).printer })
    const order = async (table_id: string) => {
      const { id } = shop.orders['db:orders:create']({ table_id })
      const lines: string[] = []
      for (const product_id of dishes) lines.push(await line(shop, id, { product_id }))
      await shop.orders['db:orders:fire-all'](id)
      return { id, lines }
    }
    return { shop, order, ...(await order('t4')) }
  }
  const told = async ({ till }: Shop, ms: number) => {
    await till.clock.advance(ms)
    // Gives all such events since the shop was opened, not only those of this call, so the
    // expected lists below grow.
    return till.events.sent
      .filter(({ name }) => name === 'printer:missed')
      .map(({ args: [missed] }) => missed as MissedTicket)
  }

  test('each order is told once, with the dishes of all stations', async () => {
    const { shop, order, id } = await sent([], ['pizza', 'beer'])
    // Firing again with nothing new must neither start the wait anew nor cause a second message.
    await shop.orders['db:orders:fire-all'](id)
    // A ticket may stay unlisted for 30 seconds; one millisecond before that there is still no
    // message.
    expect(await told(shop, 29_999)).toEqual([])
    await order('t5')
    // Pizza and beer belong to two stations, yet the order is reported once. Table 5, fired just
    // now, has its own 30 seconds to go.
    expect(await told(shop, 1)).toMatchObject([
      { about: expect.stringMatching(/^Table 4/), reason: 'not_listed' },
    ])
    expect(await told(shop, 60_000)).toMatchObject([{}, { about: expect.stringMatching(/^Table 5/) }])
  })

  test('paper at the bar tells no cook', async () => {
    const { shop } = await sent(['bar'], ['pizza', 'beer'])
    // The bar has its beer on paper, so the message is about the kitchen alone.
    expect(await told(shop, 30_000)).toMatchObject([{ station: 'kitchen', reason: 'not_listed' }])
  })

  test('a till that ended meanwhile tells it after its start', async () => {
    const { shop } = await sent()
    // The wait is taken up from the database by a till that did not fire the order itself.
    const restarted = testTill(shop.till.db, { cloud })
    resumeUnread(restarted)
    expect(await told({ ...shop, till: restarted }, 30_000)).toHaveLength(1)
  })

  test('a note that came later is told in words', async () => {
    const { shop, lines } = await sent()
    await told(shop, 30_000)
    await shop.orders['db:order-items:update'](lines[0]!, { notes: 'ALLERGY nuts' })
    // 900 ms for gathering changes and then 30 seconds of waiting. The empty object is the message
    // about the ticket itself.
    expect(await told(shop, 30_900)).toMatchObject([{}, { change: '1 x Pizza: ALLERGY nuts' }])
  })

  // Each case brings one reason why no message is due; it happens 20 seconds after firing, before
  // the 30 are over. The optional list names stations that have a printer.
  test.each<[string, (of: Awaited<ReturnType<typeof sent>>) => unknown, string[]?]>([
    ['the line is back in time', () => (cloud.reply = () => accepted())],
    [
      'the dish was served',
      ({ shop, lines }) => shop.orders['db:order-items:update'](lines[0]!, { status: 'served' }),
    ],
    ['the order was cancelled', ({ shop, id }) => shop.orders['db:orders:delete'](id)],
    ['the kitchen has it on paper', () => {}, ['kitchen']],
    [
      'cooks read the till’s own list',
      ({ shop }) => shop.orders['db:orders:list']({ active: true, cooking: true }),
    ],
    [
      'cooks read it at another till',
      ({ shop }) => {
        // Another till reading this one's kitchen list counts as cooks who read it, just as a
        // display at this till does.
        const routes = peerRoutes(shop.till, { scope: () => '' } as Parameters<typeof peerRoutes>[1])
        return routes['GET /peer/kds']?.answer({ query: new URLSearchParams() } as never)
      },
    ],
    [
      'only the bar has a display',
      ({ shop }) => shop.till.settings.set('kds.seen_at.bar', shop.till.clock.now()),
    ],
    [
      'the shop has no cooks, and sends what is paid',
      ({ shop }) => shop.run("UPDATE orders SET status = 'closed'"),
    ],
  ])('nothing is said when %s', async (_, meanwhile, stations) => {
    const order = await sent(stations)
    await told(order.shop, 20_000)
    await meanwhile(order)
    // 80 seconds after firing, well past the limit, there must still be no message.
    expect(await told(order.shop, 60_000)).toEqual([])
  })

  test('what is paid at the counter is told where a display was seen', async () => {
    const { shop, id } = await sent()
    // The till learns from this answer that the kitchen's list is in use. That is the difference
    // to the case above in which a paid order is passed over in silence.
    cloud.reply = () => accepted({ tickets: [{ id: 'k', station: 'kitchen', status: 'preparing' }] })
    await closeServedTickets(shop.till, id)
    cloud.reply = () => unreachable
    shop.run("UPDATE orders SET status = 'closed'")
    expect(await told(shop, 30_000)).toHaveLength(1)
  })
})

test('an add-on is listed where its dish is made, and its loss is told there', async () => {
  const cloud = testCloud()
  const shop = openShop({ cloud })
  const { id } = shop.orders['db:orders:create']({ table_id: 't4' })
  const beer = await line(shop, id, { product_id: 'beer', product_name: 'Beer' })
  // Without its parent this line would go to the kitchen, as it has no product. The list must show
  // it at the bar, next to the beer.
  const ice = await line(shop, id, { product_name: 'Ice', parent_item_id: beer })
  await shop.orders['db:orders:fire-all'](id)
  await shop.till.clock.advance(900)
  const item = { qty: 1, note: undefined, station: 'bar' }
  expect(cloud.asked.map(({ body }) => body)).toMatchObject([
    {
      station: 'bar',
      items: [
        { ...item, name: 'Beer' },
        { ...item, name: 'Ice' },
      ],
    },
  ])
  await shop.orders['db:order-items:remove'](ice)
  await shop.till.clock.advance(900)
  // One more request and no more: the loss goes to the bar only.
  expect(cloud.asked.length).toBe(2)
})

test('tickets on the kitchen list end with their lines', async () => {
  // Empty for now and filled after the first push; the cloud reads this same array at each
  // request.
  const tickets: object[] = []
  const cloud = testCloud(() => accepted({ tickets }))
  const shop = openShop({ cloud })
  const { id } = shop.orders['db:orders:create']({ table_id: 't4' })
  const pizza = await line(shop, id, { product_id: 'pizza' })
  const beer = await line(shop, id, { product_id: 'beer' })
  await shop.orders['db:orders:fire-all'](id)
  await shop.till.clock.advance(900)
  // Ids and refs are picked for their edges: a slash that must be encoded in the path, a second
  // ticket of the bar marked #2, and a station whose name merely begins with 'bar'.
  tickets.push(
    { id: 'k', local_ref: `${id}:kitchen`, status: 'preparing' },
    { id: 'b/1', local_ref: `${id}:bar`, status: 'new' },
    { id: 'b2', local_ref: `${id}:bar#2`, status: 'ready' },
    { id: 'other', local_ref: `${id}:barbecue`, status: 'new' },
  )
  cloud.asked.length = 0
  await shop.orders['db:order-items:update'](pizza, { status: 'ready' })
  await shop.orders['db:order-items:remove'](beer)
  await shop.till.clock.advance(900)
  // The till reads open and served tickets first and then sets one status per ticket. Both of the
  // bar's tickets are cancelled, and 'barbecue' is left alone, so a ref must match its station
  // fully.
  expect(cloud.asked.map(({ path, body }) => [path, body])).toEqual([
    ['/api/pos/kds/list', undefined],
    ['/api/pos/kds/history?station=kitchen&hours=24&limit=200', undefined],
    ['/api/pos/kds/history?station=bar&hours=24&limit=200', undefined],
    ['/api/pos/kds/k/status', { status: 'ready' }],
    ['/api/pos/kds/b%2F1/status', { status: 'cancelled' }],
    ['/api/pos/kds/b2/status', { status: 'cancelled' }],
  ])
})

test('a back office that keeps no kitchen list is not asked for it again and again', async () => {
  const cloud = testCloud(() => refused(404))
  const shop = openShop({ cloud })
  const { id } = shop.orders['db:orders:create']({ table_id: 't4' })
  const dishes = [await line(shop, id, {}), await line(shop, id, { product_name: 'Soup' })]
  const cake = await line(shop, id, { product_name: 'Cake' })
  await shop.orders['db:orders:fire-all'](id)
  await shop.till.clock.advance(900)
  // Taking off a dish makes the till look for its ticket, and the 404 teaches it that there is no
  // list.
  await shop.orders['db:order-items:remove'](cake)
  await shop.till.clock.advance(900)
  cloud.asked.length = 0
  await shop.orders['db:order-items:update'](dishes[0]!, { notes: 'hot' })
  await shop.till.clock.advance(900)
  // A change is still pushed, but the list and its history are not asked for.
  expect(cloud.asked.map(({ path }) => path)).toEqual(['/api/pos/kds/push'])
  for (const dish of dishes) {
    await shop.orders['db:order-items:update'](dish, { status: 'ready' })
    await shop.till.clock.advance(900)
    // Drops what the change itself caused, so that the minute that follows shows only repeated
    // attempts, of which there must be none.
    cloud.asked.length = 0
    await shop.till.clock.advance(60_000)
    expect(cloud.asked).toEqual([])
  }
})

/** The shop's kitchen list says what is open, and not what was served. */
function openWithoutHistory(status: number) {
  const tickets: object[] = []
  // Only the history is refused. The list of open tickets answers, with whatever a test has put
  // into the array by then.
  const cloud = testCloud(({ path }) => (path.includes('/history') ? refused(status) : accepted({ tickets })))
  const shop = openShop({ cloud })
  const { id } = shop.orders['db:orders:create']({ table_id: 't4' })
  return { shop, cloud, tickets, id }
}

test.each([404, 500])(
  'no dish waits for a history that answers %i, or is taken for one that was served',
  async (status) => {
    const { shop, cloud, tickets, id } = openWithoutHistory(status)
    const order = async (name: string) => {
      const dish = await line(shop, id, { product_name: name })
      await shop.orders['db:orders:fire-all'](id)
      await shop.till.clock.advance(900)
      return dish
    }
    const dishes = [await order('Pizza'), await order('Soup')]
    // A display has served the pizza.
    tickets.push({ id: 'k', local_ref: `${id}:kitchen`, status: 'new', items: [{ name: 'Soup', qty: 1 }] })
    for (const dish of dishes) await shop.orders['db:order-items:update'](dish, { status: 'ready' })
    await order('Pizza')
    // Both pizzas are in the push, the ready one too. Without a history the till can't tell that
    // the first was served, so it must not leave it out on a guess.
    expect(cloud.asked.at(-1)?.body).toMatchObject({ items: [{ name: 'Pizza' }, { name: 'Pizza' }] })
    cloud.asked.length = 0
    // A refused history must not be asked for again on a timer, neither after 404 nor after 500.
    await shop.till.clock.advance(60_000)
    expect(cloud.asked).toEqual([])
  },
)

test.each([403, 500])(
  'a dish that is taken off leaves the displays though the history answers %i',
  async (status) => {
    const { shop, cloud, tickets, id } = openWithoutHistory(status)
    const pizza = await line(shop, id, { product_id: 'pizza' })
    await shop.orders['db:orders:fire-all'](id)
    await shop.till.clock.advance(900)
    const items = [{ name: 'Pizza', qty: 1 }]
    tickets.push({ id: 'k', local_ref: `${id}:kitchen`, status: 'new', items })
    await shop.orders['db:order-items:remove'](pizza)
    await shop.till.clock.advance(900)
    // The open ticket is enough to go by: it is cancelled although the history gave no answer.
    expect(cloud.asked.at(-1)).toMatchObject({ path: '/api/pos/kds/k/status', body: { status: 'cancelled' } })
    cloud.asked.length = 0
    await shop.till.clock.advance(60_000)
    expect(cloud.asked).toEqual([])
  },
)

// The second entry holds the changes in order. They differ in whether the till had the pizzas as
// ready when one of them was taken off.
test.each<[string, object[]]>([
  ['the till knows it', [{ status: 'ready' }, { qty: 1 }]],
  [
    'the till took that back',
    [{ status: 'ready' }, { status: 'preparing' }, { qty: 1 }, { status: 'ready' }],
  ],
  ['the till does not know it', [{ qty: 1 }]],
])(
  'a display has served two pizzas, %s, and one is taken off: the next one is made, once',
  async (_, changes) => {
    const served: object[] = []
    const cloud = testCloud(({ path }) => accepted({ tickets: path.includes('/history') ? served : [] }))
    const shop = openShop({ cloud })
    const { id } = shop.orders['db:orders:create']({ table_id: 't4' })
    const order = async (qty: number) => {
      const pizza = await line(shop, id, { product_id: 'pizza', qty })
      await shop.orders['db:orders:fire-all'](id)
      await shop.till.clock.advance(900)
      return pizza
    }
    const pizzas = await order(2)
    // From now on the history says that both pizzas were served, whatever the till itself has
    // noted.
    served.push({ id: 'k', local_ref: `${id}:kitchen`, status: 'served', items: [{ name: 'Pizza', qty: 2 }] })
    // Each change gets its own pause, so that it is handled alone and not merged with the next.
    for (const change of changes) {
      await shop.orders['db:order-items:update'](pizzas, change)
      await shop.till.clock.advance(900)
    }
    await order(1)
    // The list takes those two out.
    const { items } = cloud.asked.at(-1)!.body as { items: KdsItem[] }
    // The order now has 1 + 1 = 2 pizzas, but a push of 2 less the 2 served would leave none to
    // make. It has to say 3, so that exactly one is left.
    expect(items.reduce((sum, { qty }) => sum + qty, 0)).toBe(3)
  },
)

test('a dish that was marked ready by mistake is on the kitchen list again, once', async () => {
  const tickets: { id: string; local_ref: string; status: string }[] = []
  const cloud = testCloud(() => accepted({ tickets }))
  const shop = openShop({ cloud })
  const { id } = shop.orders['db:orders:create']({ table_id: 't4' })
  const pizza = await line(shop, id, { product_id: 'pizza' })
  await shop.orders['db:orders:fire-all'](id)
  await shop.till.clock.advance(900)
  // Three tickets for the same dish: two are open, and the third is ready before the till marks
  // anything.
  tickets.push(
    { id: 'k', local_ref: `${id}:kitchen`, status: 'new' },
    { id: 'k2', local_ref: `${id}:kitchen#1`, status: 'new' },
    { id: 'k3', local_ref: `${id}:kitchen#2`, status: 'ready' },
  )
  await shop.orders['db:order-items:update'](pizza, { status: 'ready' })
  await shop.till.clock.advance(900)
  // The test cloud does not act on status requests, so the test sets the result itself.
  for (const ticket of tickets) ticket.status = 'ready'
  cloud.asked.length = 0
  await shop.orders['db:order-items:update'](pizza, { status: 'preparing' })
  await shop.till.clock.advance(900)
  // One ticket is put back and not all three, or the dish would show up more than once. The push
  // that follows has the pizza a single time.
  expect(cloud.asked.map(({ path, body }) => [path, body])).toMatchObject([
    ['/api/pos/kds/list', undefined],
    ['/api/pos/kds/k2/status', { status: 'preparing' }],
    ['/api/pos/kds/push', { items: [{ name: 'Pizza' }] }],
  ])
})

const EMMA = { type: 'takeaway', customer_name: 'Emma' } as const

// Each case gives the order, how long ago its dish was sent, and whether it has left the cooks'
// list by then. For a table 50 minutes are enough and for a takeaway 10, while sales of a kiosk or
// the counter stay.
test.each([
  ['a table that has eaten is done', { table_id: 't4' }, 50, true],
  ['a takeaway that was fetched is done', EMMA, 10, true],
  ['what a kiosk has sold is made', { ...EMMA, id: 'kiosk-7' }, 50, false],
  ['what the counter has sold is made', {}, 50, false],
])(
  'who pays right after ordering still gets his dishes; %s, whether or not the cooks marked it',
  async (_, order, minutes, isDone) => {
    const shop = openShop()
    const { id } = shop.orders['db:orders:create'](order)
    const pizza = await line(shop, id, { product_id: 'pizza' })
    await shop.orders['db:orders:fire-all'](id)
    const cooking = () =>
      shop.orders['db:orders:list']({ active: true, cooking: true }).map((order) => order.id)
    const paid = (sentAgo: string) =>
      shop.till.db.write((tx) => {
        // Closed and dated directly in the database. SQLite's 'now' is the system's time, so
        // moving the till's clock would not make the dish any older.
        tx.prepare(`UPDATE orders SET status = 'closed', closed_at = datetime('now') WHERE id = ?`).run(id)
        tx.prepare(`UPDATE order_items SET sent_at = datetime('now', ?) WHERE id = ?`).run(sentAgo, pizza)
      })
    // Two minutes after sending, a paid order must still be cooked in each of the four cases.
    paid('-2 minutes')
    expect(cooking()).toEqual([id])
    paid(`-${minutes} minutes`)
    expect(cooking()).toEqual(isDone ? [] : [id])
  },
)

test('an order that is cancelled before its ticket was listed is not cooked', async () => {
  const cloud = testCloud()
  const shop = openShop({ cloud })
  const { id } = shop.orders['db:orders:create']({})
  await line(shop, id, { product_id: 'pizza' })
  await shop.orders['db:orders:fire-all'](id)
  // Comes before the pause is over, so the ticket was not pushed yet.
  await shop.orders['db:orders:delete'](id)
  await shop.till.clock.advance(900)
  // The push is dropped, and the only request closes whatever the list may have under this order.
  expect(cloud.asked.map((ask) => ask.path)).toEqual(['/api/pos/kds/close-by-ref'])
})

test.each(['this till', 'another one'])(
  'dishes of a parked sale that goes on at %s have one ticket',
  async (where) => {
    const listed: object[] = []
    const cloud = testCloud(({ path }) => accepted({ tickets: path.includes('/list') ? listed : [] }))
    const here = openShop({ cloud })
    const { id: parkedId } = here.orders['db:orders:create']({})
    await line(here, parkedId, { product_id: 'pizza' })
    // The same dish twice, told apart by the note alone; the states of the tickets have to find
    // the right line by it.
    await line(here, parkedId, { product_id: 'pizza', notes: 'hot' })
    await here.orders['db:orders:fire-all'](parkedId)
    await here.till.clock.advance(900)
    const hold = await here.orders['hold:create']({
      items: [{ product_name: 'Pizza', qty: 2, unit_price: 10 }],
    })
    const code = hold.ok ? hold.code : ''
    // The code of the hold goes along with the cancellation, which ties the cancelled order to the
    // parked cart.
    await here.orders['db:orders:delete'](parkedId, null, code)

    const items = [{ name: 'Pizza', qty: 1, note: 'hot' }]
    // The cooks went on while the sale was parked: the hot pizza is ready and the plain one is
    // not.
    listed.push({ id: 'k', local_ref: `${parkedId}:kitchen`, station: 'kitchen', status: 'ready', items })
    listed.push({
      id: 'k2',
      local_ref: `${parkedId}:kitchen`,
      station: 'kitchen',
      status: 'new',
      items: [{ name: 'Pizza', qty: 1 }],
    })
    const there = where === 'this till' ? here : openShop({ cloud })
    const { id: orderId } = there.orders['db:orders:create']({})
    // Added as sent already, because the kitchen has these dishes from the parked order and must
    // not get them as new ones.
    const plain = await line(there, orderId, { product_id: 'pizza', status: 'sent' })
    await line(there, orderId, { product_id: 'pizza', notes: 'hot', status: 'sent' })
    cloud.asked.length = 0
    // Names both the new order and the parked one, so that tickets can pass from the second to the
    // first.
    await there.orders['hold:consume'](code, { orderId, parkedId, notes: 'ALLERGY' })
    // Waited for, as the closing request may go out after consuming has answered.
    await vi.waitFor(() => expect(cloud.asked.map(({ path }) => path)).toContain('/api/pos/kds/close-by-ref'))
    await there.till.clock.advance(900)
    // The second line took over 'ready' from the old ticket with the same note.
    expect(statuses(there, orderId)).toEqual(['sent', 'ready'])
    // Only the plain pizza is left to make, so the new ticket has that one alone, under the new
    // order's ref and with its note.
    expect(cloud.asked.at(-1)?.body).toMatchObject({
      local_ref: `${orderId}:kitchen`,
      note: 'ALLERGY',
      items: [{ name: 'Pizza', qty: 1 }],
    })
    expect(cloud.asked.find(({ path }) => path.endsWith('close-by-ref'))?.body).toEqual({ ref: parkedId })

    // Replaces both old tickets by the new one, as the back office would show it now.
    listed.splice(0, 2, {
      id: 'n',
      local_ref: `${orderId}:kitchen`,
      station: 'kitchen',
      status: 'new',
      items: [],
    })
    await there.orders['db:order-items:remove'](plain)
    await there.till.clock.advance(900)
    // Nothing on the ticket is left to make once the plain pizza is off, so it is cancelled,
    // although the ready pizza is still on the order.
    expect(cloud.asked.at(-1)).toMatchObject({ path: '/api/pos/kds/n/status', body: { status: 'cancelled' } })
  },
)

test('a sale that another till has taken up is no longer parked here', async () => {
  const shop = openShop()
  const hold = await shop.orders['hold:create']({
    items: [{ product_name: 'Pizza', qty: 1, unit_price: 10 }],
  })
  // What another till sends out when it takes up a cart: just the code, by which the cart is found
  // here.
  const events = [{ event_type: 'hold.resumed', payload: { code: hold.ok && hold.code } }]
  takePeerNews(shop.till, { events, states: [] })
  // The cart must leave the list, or a second cashier could sell it once more.
  expect(shop.orders['hold:list']()).toEqual([])
})
