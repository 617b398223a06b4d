import type { PeerEvent } from '@zoltpos/pos-core/events'
import { type Fields, fieldsOf, numberOr, textOf } from '@zoltpos/pos-core/fields'
import type { PaidPart } from '../money/paid-by-receipts'
import { joinKnown, type KnownLines, knownLinesFrom } from './known-lines'
import { paidPartsOf } from './receipts'

// What tills tell each other of an order that is over.

export interface EndedOrder {
  order_id: string
  status: 'closed' | 'cancelled'
  /** Of one that was cancelled: what it had then. */
  revision?: number
  /** All that was paid for it, and went back. */
  receipts?: readonly PaidPart[]
  /** The order that took it in, when two tables were put on one bill. */
  merged_into?: string
  /** Until 1.3: tills of 1.1 don't say. */
  known?: KnownLines
  /** Of who took the money. */
  paid?: PaidThere
}

export interface PaidThere {
  /** Its first receipt of the order. */
  receipt: string
  /** What it knew of that other tills had taken. */
  elsewhere: number
  /** On these receipts. Until 1.3: tills of 1.2.1 don't say, and of orders that nobody asked about, none does. */
  others?: readonly string[]
  /** With its own receipts. */
  total: number
}

/** As it goes out to them. */
export const toldOf = ({ known, ...ended }: EndedOrder) => ({ ...ended, ...known })

const ON_TABLE = 'ended_'

/** A changed table names the order that ended on it. */
export const toldOnTable = (ended: EndedOrder): Fields =>
  Object.fromEntries(Object.entries(toldOf(ended)).map(([name, value]) => [ON_TABLE + name, value]))

function toldIn({ event_type, payload }: PeerEvent): Fields {
  if (event_type === 'order.ended') return fieldsOf(payload)
  const fields = event_type === 'table.changed' ? Object.entries(fieldsOf(payload)) : []
  return Object.fromEntries(
    fields.flatMap(([name, value]) =>
      name.startsWith(ON_TABLE) ? [[name.slice(ON_TABLE.length), value]] : [],
    ),
  )
}

/** One entry for each order that a batch of peer events reports over. */
export function endedOrdersFromEvents(events: readonly PeerEvent[]): EndedOrder[] {
  const ended = new Map<string, EndedOrder>()
  for (const event of events) {
    const told = toldIn(event)
    const { order_id, status, revision } = told
    if (typeof order_id !== 'string' || !order_id) continue
    const known = knownLinesFrom(told)
    const merged_into = textOf(told.merged_into)
    const before = ended.get(order_id)
    if (status === 'closed') {
      const paid = paidThereOf(told.paid) ?? before?.paid
      // Another till that only heard of the payment doesn't know what was paid.
      if (known) ended.set(order_id, { order_id, status, known: joinKnown(before?.known, known), paid })
      else if (before?.status !== 'closed' || !before.known) ended.set(order_id, { order_id, status, paid })
    }
    if (status !== 'cancelled') continue
    if (merged_into && known) ended.set(order_id, { order_id, status, merged_into, known })
    else if (typeof revision === 'number') {
      // Of several tills, each may have heard of other receipts.
      const receipts = [...(before?.receipts ?? []), ...(paidPartsOf(told.receipts) ?? [])]
      const isUnknown = before?.status === 'closed' && !before.known
      const all = isUnknown ? undefined : joinKnown(before?.known, known)
      ended.set(order_id, { order_id, status, revision, receipts, known: all })
    }
  }
  return [...ended.values()]
}

function paidThereOf(told: unknown): PaidThere | undefined {
  const { receipt, elsewhere, others, total } = fieldsOf(told)
  if (!receipt) return undefined
  return {
    receipt: textOf(receipt),
    elsewhere: numberOr(elsewhere, 0),
    ...(Array.isArray(others) && { others: others.map(String) }),
    total: numberOr(total, 0),
  }
}
