import type { Change, Dish } from './difference'
import type { ComandaLabels } from './labels'
import { comandaMods, counted } from './ticket'

/** What a dish was, as far as its cooks can't see that from what it is now: what went, or which of several is meant. */
export function wordsBefore(
  { dish, was, isOneOfMany }: Change,
  labels: ComandaLabels,
  courseName: (course: number) => string,
): string {
  const gone = isOneOfMany ? was : goneFrom(was, dish)
  const words = [
    was.name !== dish.name && was.name,
    was.course !== dish.course && courseName(was.course),
    gone.note?.trim() || (isOneOfMany && labels.noNote),
    ...addOnsOf(gone),
  ].filter(Boolean)
  return words.length ? `${labels.before} ${words.join(', ')}` : ''
}

/** In all, not for each unit. */
export const addOnsOf = ({ addOns, qty }: Dish) =>
  addOns.map((addOn) => counted(addOn.qty * qty, addOn.name, qty))

/** As it was, with nothing but the wishes that no longer hold. */
function goneFrom(was: Dish, is: Dish): Dish {
  const wishes = comandaMods(is.note)
  const unitsOf = ({ addOns }: Dish, name: string) =>
    addOns.reduce((sum, addOn) => sum + (addOn.name === name ? addOn.qty : 0), 0)
  return {
    ...was,
    note: comandaMods(was.note)
      .filter((wish) => !wishes.some((one) => one.includes(wish)))
      .join(', '),
    addOns: was.addOns.filter(({ name }) => unitsOf(is, name) < unitsOf(was, name)),
  }
}
