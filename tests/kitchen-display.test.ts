/*
 * Drives the kitchen display in a browser against a board that lives in the test. Each test owns
 * an array of tickets; the display reads it through the snapshot and writes statuses back into the
 * same objects, so a test can change a ticket and tell the screen, or press a button and look at
 * its array. What is checked is mostly geometry: buttons must not move under a working hand, and a
 * long ticket must not push the others off the board.
 */
import { expect, test } from 'vitest'
import { handOn, keepWorking, middleOf } from './hand'
import { openScreen } from './screen'

const dish = (name: string) => ({ qty: 1, name, note: null })
/**
 * The id becomes the last digit of the minute, so '1' was created at 12:01 and '2' at 12:02. It
 * has to be a single digit, or the time is no longer valid.
 */
const ticket = (id: string, names: string[], table: string) => ({
  id,
  source: 'dine_in',
  table_name: table,
  customer_name: null,
  station: 'kitchen',
  status: 'new',
  items: names.map(dish),
  note: null,
  local_ref: `${id}:kitchen`,
  created_at: `2027-01-01T12:0${id}:00Z`,
  updated_at: null,
  ready_at: null,
  served_at: null,
  register: '1',
  cashier: null,
})

/**
 * A ticket is built with the note null, which would be its only type; the party's ticket carries a
 * text there.
 */
type Ticket = Omit<ReturnType<typeof ticket>, 'note'> & { note: string | null }

async function openDisplay(tickets: Ticket[]) {
  const now = Date.now()
  // Built anew at each call, so it shows the tickets as they are by then; the times stay those of
  // the opening.
  const state = () => ({
    tickets,
    lastOkAt: now + 60_000,
    online: true,
    error: null,
    serverTime: '2027-01-01T12:09:00Z',
    receivedAt: now,
    firstSeen: {},
    arrivalSeq: 1,
    arrivals: [],
    printErrors: {},
    config: {
      stations: ['kitchen'],
      auto_print: false,
      printer: false,
      sound: { enabled: false, volume: 0 },
    },
  })
  const screen = await openScreen({
    answers: {
      'device:mode:get': () => ({ mode: 'kds' }),
      'kds:snapshot': state,
      'kds:set-status': (id: string, status: string) => {
        // This is the object that the test holds, which is why the tests can read the new status
        // from their own array.
        tickets.find((each) => each.id === id)!.status = status
        screen.emit('kds:state', state() as never)
        return { ok: true }
      },
    },
  })
  return { ...screen, tell: () => screen.emit('kds:state', state() as never) }
}

test('a ticket that loses dishes moves no other one while a hand works', async () => {
  const tickets = [ticket('1', ['Soup', 'Salad', 'Steak'], '4'), ticket('2', ['Pizza'], '5')]
  const { page, tell } = await openDisplay(tickets)
  // At first this is the button of ticket 2. Once that ticket is being prepared, its button is
  // called Ready and has to lie in the very same box.
  const place = () => page.getByRole('button', { name: 'Start' }).last().boundingBox()
  const before = await place()
  const rest = await keepWorking(page, 'pointerup')
  // Keeps Soup and drops Salad and Steak, which would make the first ticket shorter.
  tickets[0]!.items.length = 1
  tickets[1]!.status = 'preparing'
  tickets.push(ticket('3', ['Pasta'], '6'))
  tell()
  await page.getByRole('button', { name: 'Ready' }).waitFor()
  expect(await page.getByRole('button', { name: 'Ready' }).boundingBox()).toEqual(before)
  await rest()
  // The dropped dish leaves the screen only now that the hand rests.
  await page.getByText('Steak').waitFor({ state: 'detached' })
})

test('a cook taps twice in a hurry: the ticket moves one step, and stays where it is', async () => {
  const long = ['Soup', 'Salad', 'Lasagne', 'Risotto', 'Steak', 'Trout', 'Tiramisu', 'Sorbet']
  const tickets = [ticket('1', long, '4'), ticket('2', ['Pizza'], '5'), ticket('3', ['Pasta'], '6')]
  const screen = await openDisplay(tickets)
  const { page } = screen
  const start = page.getByRole('button', { name: 'Start' })
  const before = await start.last().boundingBox()
  await start.first().dblclick()
  // Time for a second step to arrive, if the second click had caused one.
  await page.waitForTimeout(500)
  expect(tickets.map(({ status }) => status)).toEqual(['preparing', 'new', 'new'])
  await page.getByRole('button', { name: 'Undo' }).waitFor()
  expect(await start.last().boundingBox()).toEqual(before)

  // The long one leaves room for both others in the next column.
  const places = await page.getByRole('listitem').evaluateAll((all) =>
    all.map((each) => {
      const { left, top } = each.getBoundingClientRect()
      // Hundreds of pixels are enough to tell columns and rows apart, and small differences in the
      // layout do not count.
      return [Math.round(left / 100), Math.round(top / 100)]
    }),
  )
  expect(places[1]![0]).toBe(places[2]![0])
  expect(places[1]![1]).toBeLessThan(places[2]![1]!)

  // Who goes on to the history takes nothing back.
  const history = page.getByRole('button', { name: 'History' })
  // The mouse clicks at a bare point, so it hits whatever lies there at that moment and does not
  // wait for the button.
  const { x, y } = await middleOf(history)
  await page.mouse.click(x, y)
  await expect.poll(() => history.getAttribute('aria-pressed')).toBe('true')
  expect(tickets[0]!.status).toBe('preparing')
  expect(screen.faults).toEqual([])
  await screen.close()
})

test.each(['new', 'preparing'])(
  "a party's ticket that is %s leaves the others on the board, and its button",
  async (status) => {
    const party = Array.from({ length: 25 }, (_, at) => `Dish ${at + 1}`)
    const tickets = [
      { ...ticket('1', party, 'Party'), status, note: 'ALLERGY' },
      ticket('2', ['Pizza'], '5'),
      ticket('3', ['Pasta'], '6'),
    ]
    const screen = await openDisplay(tickets)
    const { page } = screen
    const hand = await handOn(page)
    const isSeen = (text: string) =>
      page
        .getByText(text, { exact: true })
        .first()
        .evaluate((each) => {
          const { left, top, right, bottom } = each.getBoundingClientRect()
          // A point outside the window gives null and counts as not seen. Otherwise the text,
          // something in it or something around it has to be on top at its middle.
          const under = document.elementFromPoint((left + right) / 2, (top + bottom) / 2)
          return Boolean(under && (each.contains(under) || under.contains(each)))
        })
    // Without exact this would also match 'Dish 10' and the others that begin alike.
    await page.getByText('Dish 1', { exact: true }).waitFor()
    expect([await isSeen('5'), await isSeen('6'), await isSeen('Dish 25')]).toEqual([true, true, false])
    expect([await isSeen('ALLERGY'), await isSeen(status === 'new' ? 'Start' : 'Ready')]).toEqual([
      true,
      true,
    ])
    // Measured once: all six swipes begin at this point, whatever has been scrolled below it.
    const from = await middleOf(page.getByText('Dish 5', { exact: true }))
    for (let swipe = 0; swipe < 6; swipe++) {
      await hand.press(1, from)
      // The finger goes up 180 pixels in five moves, so the six swipes cover 1080 pixels at most.
      for (const by of [30, 60, 100, 140, 180]) await hand.slide(1, { x: from.x, y: from.y - by })
      await hand.lift(1)
    }
    await expect.poll(() => isSeen('Dish 25')).toBe(true)
    // A swipe that begins on the ticket must not count as a tap on it.
    expect(tickets.map((each) => each.status)).toEqual([status, 'new', 'new'])
    await screen.close()
  },
)
