import type { Change, Dish } from './difference'
import type { ComandaLabels } from './labels'
import { comandaMods, counted } from './ticket'

/** What a dish was, as far as its cooks can't see that from what it is now: what went, or which of several is meant. */
export function wordsBefore(
  { dish, was, isOneOfMany }: Change,
  labels: ComandaLabels,
  courseName: (course: number) => string,
): string {
  const isTold = isOneOfMany || hasLost(was, dish)
  const words = [
    was.name !== dish.name && was.name,
    was.course !== dish.course && courseName(was.course),
    isTold && (was.note?.trim() || (isOneOfMany && labels.noNote)),
    ...(isTold ? addOnsOf(was) : []),
  ].filter(Boolean)
  return words.length ? `${labels.before} ${words.join(', ')}` : ''
}

/** In all, not for each unit. */
export const addOnsOf = ({ addOns, qty }: Dish) =>
  addOns.map((addOn) => counted(addOn.qty * qty, addOn.name, qty))

function hasLost(was: Dish, is: Dish): boolean {
  const wishes = comandaMods(is.note)
  const unitsOf = ({ addOns }: Dish, name: string) =>
    addOns.reduce((sum, addOn) => sum + (addOn.name === name ? addOn.qty : 0), 0)
  return (
    comandaMods(was.note).some((wish) => !wishes.some((one) => one.includes(wish))) ||
    was.addOns.some(({ name }) => unitsOf(is, name) < unitsOf(was, name))
  )
}
