import type { Tx } from '@zoltpos/local-db/store'
import { forCooks } from '@zoltpos/pos-core/for-cooks'
import { numberOf } from '@zoltpos/pos-core/money'
import { DUST } from '@zoltpos/pos-core/settled'
import { isWeighed } from '@zoltpos/pos-core/weight'
import type { Words } from '../../kitchen/cooks'
import type { OrderLine } from '../bill/order'
import type { LineQty } from '../money/paid-by-receipts'
import { type AdoptedLine, number } from './lines'
import { keepAddOns, splitOff } from './split-line'

/**
 * What one till has sent isn't cooked again because another one changed it without hearing of that. Of a dish that is
 * wanted more often than it was sent, the others are a line of their own, unless receipts have `settled` some of it.
 * Answers what the cooks have read of such lines.
 */
export function keepSent(
  tx: Tx,
  mine: ReadonlyMap<string, OrderLine>,
  theirs: readonly AdoptedLine[],
  settled: LineQty,
): Words[] {
  const read: Words[] = []
  const more = new Map<string, string>()
  for (const { id, item } of theirs) {
    const own = mine.get(id)
    if (!own || own.status === item.status) continue
    const known = own.status === 'pending' ? item : own
    const { status = 'pending', qty } = known
    const line = tx
      .prepare<OrderLine>(`SELECT * FROM order_items WHERE id = ? AND status = 'pending'`)
      .get(id)
    if (!line || status === 'pending') continue
    const sent = number(qty, 1)
    if (line.qty > sent) {
      if (isWeighed(line) || numberOf(settled[id]) > DUST) continue
      more.set(id, splitOff(tx, line, sent))
    }
    tx.prepare('UPDATE order_items SET status = ?, station = ? WHERE id = ?').run(status, known.station, id)
    const { qty: units = 1, notes, course } = forCooks(known)
    read.push({ line: id, qty: units, note: notes, course: course ?? 1 })
  }
  keepAddOns(tx, more)
  return read
}

/**
 * Of what the kitchen has there is never more: units that one till took off stay off, though another one had the last word
 * on their line. Answers whether there were any.
 */
export function keepTakenOff(
  tx: Tx,
  mine: ReadonlyMap<string, OrderLine>,
  theirs: readonly AdoptedLine[],
  charged: readonly string[],
): boolean {
  let isLess = false
  for (const { id, item } of theirs) {
    const own = mine.get(id)
    if (!own || charged.includes(id)) continue
    if (own.status === 'pending' || (item.status ?? 'pending') === 'pending') continue
    const line = tx.prepare<OrderLine>('SELECT * FROM order_items WHERE id = ?').get(id)
    const qty = Math.min(own.qty, number(item.qty, 1))
    if (!line || isWeighed(line) || line.qty <= qty) continue
    tx.prepare('UPDATE order_items SET qty = ? WHERE id = ?').run(qty, id)
    isLess = true
  }
  return isLess
}
