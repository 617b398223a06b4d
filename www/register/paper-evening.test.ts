import { linesOfOrder } from '@zoltpos/pos-services/kitchen/lines'
import { activeOrderOf } from '@zoltpos/pos-services/orders/bill/order'
import { expect, test } from 'vitest'
import { randomNumbers } from '../../backend/fiscal/testing'
import { openPrinters } from '../../backend/orders/testing'
import { tableChannels } from '../../backend/tables/channels'
import '../shell/testing'
import { useVoidReasonStore } from '../state/void-reasons'
import { addCombo, addProduct } from './cart/adding'
import { useCartStore } from './cart/cart'
import { changeQty } from './cart/quantities'
import { persistAllNewItems } from './cart/saving'
import { editLine } from './dialogs/edit-line'
import { reloadCart } from './order'
import type { Combo } from './screen'
import { openRegister } from './testing'

const STEPS = 40
const TABLES = ['t4', 't5']
const LUNCH = { id: 'lunch', name: 'Lunch', price: 12, vat_rate: 12 } as Combo
const COURSES = ['Couvert', 'Entrées', 'Premiers plats']

/** Cooks who know nothing but their papers, and believe each of them. */
function openKitchen() {
  /** Table → its dishes, as "Pizza / Entrées / no onion". */
  const dishes = new Map<string, string[]>()
  const faults: string[] = []
  const of = (table: string) => {
    if (!dishes.has(table)) dishes.set(table, [])
    return dishes.get(table)!
  }
  const nameOf = (dish: string) => dish.split(' / ')[0]!

  function takeOff(table: string, fits: (dish: string) => boolean, paper: string) {
    const found = of(table).filter(fits)
    if (new Set(found).size !== 1) faults.push(`which one? ${paper} of ${of(table)}`)
    if (found.length) of(table).splice(of(table).indexOf(found[0]!), 1)
  }

  return {
    of,
    faults,
    read(text: readonly string[]) {
      const paper = text.join(' | ')
      if (paper.includes('PEUT-ÊTRE DÉJÀ REÇU')) return
      const table = /Table (\d)/.exec(paper)![1]!
      const [isGone, isChange] = ['ANNULATION', 'CHANGEMENT'].map((word) => paper.includes(word))
      let course = ''
      const items: { qty: number; name: string; course: string; words: string[]; before?: string[] }[] = []
      for (const line of text) {
        course = /^-- (.*) --$/.exec(line)?.[1] ?? course
        const [, qty, name] = /^(\d+) x (.*)/.exec(line) ?? []
        if (name) items.push({ qty: Number(qty), name, course, words: [] })
        const [, word] = /^ - (.*)/.exec(line) ?? []
        // Of add-ons a ticket says how many there are in all.
        const own = word?.replace(`${items.at(-1)?.qty} x `, '')
        if (own && own !== 'Sans remarque') items.at(-1)!.words.push(own)
        const [, before] = /^ {3}Avant : (.*)/.exec(line) ?? []
        if (before) items.at(-1)!.before = before.split(', ')
      }
      const wanted: string[] = []
      for (const { qty, name, course, words, before } of items)
        for (let unit = 0; unit < qty; unit++) {
          const dish = [name, course, ...words].join(' / ')
          if (!isGone) wanted.push(dish)
          if (isGone) takeOff(table, (one) => one === dish, paper)
          if (!isChange) continue
          const was = COURSES.find((course) => before?.includes(course)) ?? course
          const noted = before?.filter((word) => word !== was && word !== 'Sans remarque')
          const isMeant = (one: string) =>
            nameOf(one) === name &&
            one !== dish &&
            (!before?.some((word) => word !== was) || one === [name, was, ...noted!].join(' / '))
          takeOff(table, isMeant, paper)
        }
      of(table).push(...wanted)
    },
  }
}

async function evening(seed: number): Promise<string[]> {
  const below = randomNumbers(seed * 7919)
  const register = await openRegister({ modules: ['tables', 'kitchen'] })
  const { till, orders } = register
  const { printer, papers } = openPrinters('kitchen', 'bar')
  Object.assign(till, { printer })
  const kitchen = openKitchen()
  const giveReason = useVoidReasonStore.subscribe(({ pending, submit }) => {
    if (pending) queueMicrotask(() => submit('Client'))
  })
  let notes = 0
  const cart = () => useCartStore.getState()
  const dish = () => {
    const dishes = cart().items.filter(({ parent_item_id }) => !parent_item_id)
    return dishes[below(dishes.length || 1)]
  }
  const fire = () => orders['db:orders:fire-all'](cart().orderId!)
  const goTo = (table: string) => {
    cart().leaveOrder()
    const order = activeOrderOf(till.db, table)
    if (order) cart().setOrder(order.id, table, table)
    else register.openTable(table)
    return reloadCart('')
  }
  const read = () => {
    for (const { text } of papers.splice(0)) kitchen.read(text)
  }
  const acts = {
    add: () => addProduct(register.product(['pizza', 'beer'][below(2)]!)),
    menu: () => addCombo(LUNCH),
    more: () => Promise.all([dish(), dish()].map((line) => line && changeQty(line, line.qty + 1))),
    less: async () => {
      const line = dish()
      if (line) await changeQty(line, line.qty - 1)
    },
    edit: async () => {
      const line = dish()
      if (!line) return
      const edit = editLine(line)
      const applyTo = line.qty > 1 && below(2) ? 'one' : 'all'
      if (!below(3)) edit.add('Olives', 1, applyTo === 'one' ? 1 : line.qty)
      const discount = { type: null, value: null }
      const course = below(4) ? (line.course ?? 1) : 1 + below(2)
      await edit.save({ notes: below(4) ? `N${++notes}` : '', course, discount, applyTo })
      await persistAllNewItems()
    },
    send: () => persistAllNewItems().then(fire),
    reload: () => reloadCart(''),
    go: () => goTo(TABLES[below(2)]!),
    cancel: async () => {
      if (below(3)) return
      const { orderId, tableId } = cart()
      await persistAllNewItems()
      cart().leaveOrder()
      await orders['db:orders:delete'](orderId!)
      await goTo(tableId!)
    },
    move: async () => {
      const [from, to] = below(2) ? TABLES : TABLES.toReversed()
      await persistAllNewItems()
      cart().leaveOrder()
      const moved = await tableChannels(till)['tables:transfer'](from!, to!)
      read()
      // The waiter tells them where to bring it.
      if (moved.ok) kitchen.of(to!.slice(1)).push(...kitchen.of(from!.slice(1)).splice(0))
      await goTo(to!)
    },
  }
  const settle = async () => {
    await persistAllNewItems()
    await till.clock.advance(1000)
    read()
  }
  await goTo('t4')
  for (let step = 0; step < STEPS; step++) {
    await Object.values(acts)[below(Object.keys(acts).length)]!()
    if (below(2)) await settle()
  }
  await settle()
  for (const table of TABLES) {
    await goTo(table)
    await fire()
    await settle()
  }
  giveReason()

  const faults = [...kitchen.faults]
  for (const table of TABLES) {
    const { id } = activeOrderOf(till.db, table)!
    const lines = linesOfOrder(till.db, id)
    const wanted = lines
      .filter(({ parent_item_id }) => !parent_item_id)
      .flatMap(({ id, product_name, notes, course, qty }) => {
        const addOns = lines.filter(({ parent_item_id }) => parent_item_id === id)
        const words = [notes, ...addOns.map((addOn) => addOn.product_name)].filter(Boolean)
        return Array(qty).fill([product_name, COURSES[course ?? 1], ...words].join(' / '))
      })
    const made = kitchen.of(table.slice(1)).sort().join(', ')
    if (made !== wanted.sort().join(', ')) faults.push(`table ${table}: ${made} for ${wanted.join(', ')}`)
  }
  return faults.map((fault) => `${seed}: ${fault}`)
}

test('cooks who read nothing but paper make what is on the bills, dish by dish', async () => {
  const faults: string[] = []
  for (let seed = 1; seed <= 40; seed++) faults.push(...(await evening(seed)))
  expect(faults).toEqual([])
}, 60_000)
