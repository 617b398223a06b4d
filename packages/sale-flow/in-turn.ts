import { perTill } from '@zoltpos/till/memory'
import type { Till } from '@zoltpos/till/till'

const lastTurn = perTill(() => new Map<string, Promise<unknown>>())

/** Runs the work for one order or receipt after what already runs for it; the others don't wait. */
export function inTurn<T>(till: Pick<Till, 'db'>, id: string, work: () => Promise<T>): Promise<T> {
  const turns = lastTurn(till)
  const before = turns.get(id)
  const turn = before ? before.then(work, work) : work()
  turns.set(id, turn)
  const end = () => {
    if (turns.get(id) === turn) turns.delete(id)
  }
  turn.then(end, end)
  return turn
}
