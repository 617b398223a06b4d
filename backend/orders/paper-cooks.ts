import type { Db } from '@zoltpos/local-db/store'
import { forCooks } from '@zoltpos/pos-core/for-cooks'
import { linesOfOrder } from '@zoltpos/pos-services/kitchen/lines'

const COURSES = ['Couvert', 'Entrées', 'Premiers plats']

/** Cooks who know nothing but their papers, and believe each of them. */
export function paperCooks() {
  /** Table → its dishes, as "Pizza / Entrées / no onion". */
  const dishes = new Map<string, string[]>()
  const faults: string[] = []
  const of = (table: string) => {
    if (!dishes.has(table)) dishes.set(table, [])
    return dishes.get(table)!
  }
  const nameOf = (dish: string) => dish.split(' / ')[0]!

  function takeOff(table: string, name: string, fits: (dish: string) => boolean, paper: string) {
    const found = of(table).filter(fits)
    if (new Set(found).size !== 1) faults.push(`which one? ${paper} of ${of(table)}`)
    // Two waiters may speak of a table that has just moved.
    const tables = [of(table), ...dishes.values()]
    const pile = tables.find((pile) => pile.some((one) => nameOf(one) === name)) ?? []
    const dish = found[0] ?? pile.find((one) => nameOf(one) === name)
    if (dish) pile.splice(pile.indexOf(dish), 1)
  }

  return {
    faults,
    /** What they make for a table. */
    madeFor: (table: string) => of(table).toSorted(),
    /** A guest has it before him. */
    serve(table: string, dish: string) {
      if (of(table).includes(dish)) of(table).splice(of(table).indexOf(dish), 1)
      else faults.push(`nobody made ${dish} for table ${table}`)
    },
    /** The waiter tells them where to bring it. */
    move: (from: string, to: string) => void of(to).push(...of(from).splice(0)),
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
        const ofEach = (word?: string) => word?.replace(`${items.at(-1)?.qty} x `, '')
        const own = ofEach(word)
        if (own && own !== 'Sans remarque') items.at(-1)!.words.push(own)
        const [, before] = /^ {3}Avant : (.*)/.exec(line) ?? []
        if (before) items.at(-1)!.before = before.split(', ').map((word) => ofEach(word)!)
      }
      const wanted: string[] = []
      for (const { qty, name, course, words, before } of items)
        for (let unit = 0; unit < qty; unit++) {
          const dish = [name, course, ...words].join(' / ')
          if (!isGone) wanted.push(dish)
          if (isGone) takeOff(table, name, (one) => one === dish, paper)
          if (!isChange) continue
          const was = COURSES.find((course) => before?.includes(course)) ?? course
          const noted = before?.filter((word) => word !== was && word !== 'Sans remarque')
          const exact = [name, was, ...(noted ?? [])].join(' / ')
          const isTold = before?.some((word) => word !== was) && of(table).includes(exact)
          // Where it isn't one of several, only what went is told.
          const isMeant = (one: string) =>
            nameOf(one) === name &&
            one !== dish &&
            (isTold ? one === exact : (noted ?? []).every((word) => one.includes(word)))
          takeOff(table, name, isMeant, paper)
        }
      of(table).push(...wanted)
    },
  }
}

/** The dishes of a bill, or of one of its lines, in the same words. */
export function wantedDishes(db: Db, orderId: string, lineId?: string): string[] {
  const lines = linesOfOrder(db, orderId)
  return lines
    .filter(({ parent_item_id, status }) => !parent_item_id && status !== 'pending')
    .filter(({ id }) => !lineId || id === lineId)
    .flatMap((line) => {
      const { id, product_name, notes, course } = line
      const addOns = lines.filter(({ parent_item_id }) => parent_item_id === id)
      const words = [notes, ...addOns.map((addOn) => addOn.product_name)].filter(Boolean)
      return Array<string>(forCooks(line).qty ?? 1).fill(
        [product_name, COURSES[course ?? 1], ...words].join(' / '),
      )
    })
    .sort()
}
