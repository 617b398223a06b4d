import { storedRecord } from '@zoltpos/local-db/stored-json'
import type { Till } from '@zoltpos/till/till'
import { kitchenPaper } from '../kitchen/paper'
import type { Arrival } from './ledger'
import { kdsPaper } from './paper'

const UNPRINTED = 'kds.unprinted'
const FAILED = 'print_failed'

/**
 * What a display prints, one ticket after the other, while its screen goes on: a printer that is off holds up its own
 * paper alone. A display that ends meanwhile says after its start which tickets nobody has on paper.
 */
export function createKdsPrinting(till: Till, isListed: (ticketId: string) => boolean, changed: () => void) {
  const { settings, log } = till
  /** Ticket id → why it isn't on paper. */
  let errors = (storedRecord(settings.get(UNPRINTED)) ?? {}) as Record<string, string>
  const waiting: Arrival[] = []
  let busy = false

  function remember() {
    const unprinted = { ...Object.fromEntries(waiting.map(({ ticket }) => [ticket.id, FAILED])), ...errors }
    const text = JSON.stringify(unprinted)
    if (text !== (settings.get(UNPRINTED) ?? '{}')) settings.set(UNPRINTED, text)
  }

  const write = async (arrival: Arrival) =>
    till.printer.print(kitchenPaper(till, kdsPaper(till.db, arrival, till.clock.now())))

  async function print(arrival: Arrival) {
    const { id, items } = arrival.ticket
    const failure = await write(arrival).then(
      (answer) => (answer.ok ? null : answer.reason || answer.message || FAILED),
      (error: Error) => error.message || FAILED,
    )
    if (failure) errors[id] = failure
    // What was added later says nothing of the dishes before.
    else if (arrival.items === items) delete errors[id]
  }

  async function printWaiting() {
    if (busy) return
    busy = true
    try {
      for (let next = waiting[0]; next; next = waiting[0]) {
        // Its dishes may have been cancelled since.
        if (isListed(next.ticket.id)) await print(next)
        waiting.shift()
        remember()
        changed()
      }
    } finally {
      busy = false
    }
  }

  return {
    errors: () => errors,
    /** Before the ledger takes them for printed. */
    add(arrivals: readonly Arrival[]) {
      waiting.push(...arrivals.toSorted(byAge))
      remember()
    },
    start: () => void printWaiting().catch((error) => log.error('[kds] printing:', error)),
    async reprint(arrival: Arrival) {
      await print(arrival)
      remember()
      changed()
    },
    /** Nobody waits for the paper of tickets that have left the list. */
    forgetUnlisted() {
      errors = Object.fromEntries(Object.entries(errors).filter(([id]) => isListed(id)))
      remember()
    },
  }
}

const byAge = (a: Arrival, b: Arrival) => {
  const [first, second] = [a.ticket.created_at ?? '', b.ticket.created_at ?? '']
  return first < second ? -1 : Number(first > second)
}
