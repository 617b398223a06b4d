import { DUST } from '@zoltpos/pos-core/settled'
import { WEIGHT } from '@zoltpos/pos-core/weight'
import type { LineStatus } from '../orders/bill/order'

/** A line of an order as its cooks read it. */
export interface Dish {
  line: string
  qty: number
  status: LineStatus
  name: string
  note: string | null
  course: number
  /** Of each unit. */
  addOns: { name: string; qty: number }[]
}

export interface Change<D extends Dish = Dish> {
  dish: D
  was: D
  /** The order had this dish in other ways, too: which one is meant? */
  isOneOfMany: boolean
}

export interface Difference<D extends Dish = Dish> {
  more: D[]
  changed: Change<D>[]
  fewer: D[]
}

/**
 * From what the cooks have read to what is wanted now. What can be served as it is, or with another word, is never made
 * again. What is made already can't take the place of another dish: somebody sent it back.
 */
export function difference<D extends Dish>(before: readonly D[], now: readonly D[]): Difference<D> {
  const had = before.map(counted)
  const wanted = now.map(counted)
  const changed: Change<D>[] = []
  for (const { fits, isNews } of MATCHES)
    for (const is of wanted)
      for (const was of had) {
        const units = Math.min(was.left, is.left)
        if (units <= 0 || !fits(was.dish, is.dish)) continue
        was.left -= units
        is.left -= units
        if (!(isNews || isRenamed(was.dish, is.dish, now)) || is.dish.status === 'served') continue
        const isOneOfMany = before.some((other) => isSameDish(other, was.dish) && !isAlike(other, was.dish))
        changed.push({ dish: some(is.dish, units), was: some(was.dish, units), isOneOfMany })
      }
  const rest = (dishes: typeof had) =>
    dishes.flatMap(({ dish, left }) => (left > 0 && !isMade(dish) ? some(dish, left) : []))
  return { more: rest(wanted), changed, fewer: rest(had) }
}

interface Match {
  fits: (was: Dish, is: Dish) => boolean
  isNews?: true
}

const MATCHES: readonly Match[] = [
  // Of one line, some may have come back.
  { fits: (was, is) => was.line === is.line && isMade(was) === isMade(is) && isAlike(was, is) },
  { fits: (was, is) => was.line === is.line && isAlike(was, is) },
  { fits: (was, is) => isMade(was) === isMade(is) && isAlike(was, is) },
  { fits: (was, is) => was.line === is.line, isNews: true },
  { fits: (was, is) => isMade(was) === isMade(is) && isSameDish(was, is), isNews: true },
]

const isMade = ({ status }: Dish) => status === 'ready' || status === 'served'

/** Of a pizza that is paid back in part, a whole one is made. */
const unitsOf = ({ qty }: Dish) => Math.ceil(qty - DUST)

const counted = <D extends Dish>(dish: D) => ({ dish, left: unitsOf(dish) })

/** Two olives on three pizzas belong to the line as a whole: nobody knows which of them is without. */
const some = <D extends Dish>(dish: D, units: number): D =>
  units === unitsOf(dish)
    ? dish
    : { ...dish, qty: units, addOns: dish.addOns.filter(({ qty }) => isWhole(qty * units)) }

const isWhole = (qty: number) => Math.abs(qty - Math.round(qty)) < DUST

const unweighed = ({ name }: Dish) => name.replace(WEIGHT, '').trim()

/** Weighed again, meat stays what it was. Beside other meat, its weight tells which one is meant. */
const isSameDish = (a: Dish, b: Dish) =>
  a.name === b.name || (a.line === b.line && unweighed(a) === unweighed(b))

/** Weighed again beside other meat: nobody would find the next word about it under a weight that he never read. */
const isRenamed = (was: Dish, is: Dish, now: readonly Dish[]) =>
  was.name !== is.name &&
  now.some(
    (other) => other.line !== is.line && other.status !== 'served' && unweighed(other) === unweighed(is),
  )

const isAlike = (a: Dish, b: Dish) =>
  isSameDish(a, b) &&
  wordsOf(a) === wordsOf(b) &&
  (addOnsOf(a) === addOnsOf(b) || (a.line === b.line && addOnsOf(a, a.qty) === addOnsOf(b, b.qty)))

const wordsOf = ({ note, course }: Dish) => JSON.stringify([note?.trim() || null, course])

const addOnsOf = ({ addOns }: Dish, dishes = 1) =>
  JSON.stringify(addOns.map(({ name, qty }) => `${(qty * dishes).toFixed(3)} ${name}`).sort())
