import type { Clock, Stop } from './clock'

/**
 * What a service remembers while a till runs: a timer, a running push. Kept per database, so two
 * tills in one process (as in tests) never share it.
 */
export function perTill<T, D extends { db: object } = { db: object }>(make: (till: D) => T) {
  const kept = new WeakMap<object, T>()
  return (till: D): T => {
    let memory = kept.get(till.db)
    if (memory === undefined) {
      memory = make(till)
      kept.set(till.db, memory)
    }
    return memory
  }
}

/** One run at a time: a call while one runs gets that run's answer. */
export function singleFlight<D extends { db: object }, T>(run: (till: D) => Promise<T>) {
  const running = perTill<{ now: Promise<T> | null }>(() => ({ now: null }))
  return (till: D): Promise<T> => {
    const slot = running(till)
    slot.now ??= run(till).finally(() => {
      slot.now = null
    })
    return slot.now
  }
}

/** Runs the step once, `ms` after the last call. */
export function afterLast<D extends { db: object; clock: Clock }>(ms: number, step: (till: D) => void) {
  const waiting = perTill<{ stop: Stop }>(() => ({ stop: () => {} }))
  return (till: D) => {
    const timer = waiting(till)
    timer.stop()
    timer.stop = till.clock.after(ms, () => step(till))
  }
}

const lastTurn = perTill(() => new Map<string, Promise<unknown>>())

/** Runs the work for one order, receipt or job after what already runs for it; the others don't wait. */
export function inTurn<T>(till: { db: object }, id: string, work: () => Promise<T>): Promise<T> {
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
