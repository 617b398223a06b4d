import { learnPointsTold, takeBackToldTwice } from '@zoltpos/cloud-sync/people/points-told'
import { learnGiftHolds, leaveToOthers } from '@zoltpos/cloud-sync/tenders/shared-notes'
import { insertRow, knownId } from '@zoltpos/local-db/insert'
import type { Tx } from '@zoltpos/local-db/store'
import { numberOr } from '@zoltpos/pos-core/fields'
import { hasEnded } from '@zoltpos/pos-core/order-status'
import { unitsSettled } from '@zoltpos/pos-core/settled'
import type { Till } from '@zoltpos/till/till'
import { addName } from '../../kitchen/comanda'
import { heardElsewhere, keepAsSent, listAgain, type Words } from '../../kitchen/cooks'
import { learnReturned } from '../../kitchen/returned'
import { deletedItemIds, forgetDeletion, purgeOldItemDeletions, tombstoneItem } from '../bill/deletions'
import { type Order, type OrderLine, orderById } from '../bill/order'
import { recalcOrderTotal } from '../bill/order-total'
import { inTurnOfOrders } from '../bill/turn'
import {
  keepCharged,
  settledWith,
  type UnitsKept,
  unitsTouched,
  unlessOverpaid,
} from '../money/charged-lines'
import { leftOfOrder } from '../money/due'
import { closeWhenPaid } from '../money/ending'
import { countLateRefunds, type LineQty, recomputePaidAmount } from '../money/paid-by-receipts'
import { bcastTableForOrder } from './announce'
import { isTakenUpAgain } from './ended-elsewhere'
import { type AdoptedLine, isElsewhere, isLater, itemsToAdopt, linesOf, replaceLines } from './lines'
import { forgetMerge } from './merged'
import type { PeerOrder } from './peer-order'
import { knowsMorePaid, learnPaidParts, paidPartsOf } from './receipts'
import { reportPaid } from './report-paid'
import { reviveEmptyOrder } from './revive'
import { keepSent, keepTakenOff } from './sent-lines'
import { learnSigned } from './signed-lines'
import { adoptPaidSums, adoptTerms } from './terms'

/**
 * Takes over another till's copy of an order. Of each line that both know the later one wins, and what only one of them
 * knows stays; an order that ended here stays as it is.
 */
export async function adoptPeerOrder(
  till: Till,
  peer: PeerOrder | null | undefined,
): Promise<{ ok: true; order_id: string; ended: boolean } | { ok: false }> {
  const orderId = peer?.order_id
  if (!orderId) return { ok: false }
  await inTurnOfOrders(till, [orderId], async () => mergePeerOrder(till, peer))
  const order = orderById(till.db, orderId)
  return { ok: true, order_id: orderId, ended: !order || hasEnded(order.status) }
}

/** For whoever has the order's turn already. */
export function mergePeerOrder(till: Till, peer: PeerOrder) {
  const { order_id: orderId } = peer
  const now = till.clock.now()
  const adopt = (tx: Tx, unitsKept: UnitsKept): Merged => {
    let merged: Merged = { hasMore: false, unlisted: [], paid: null, sent: [] }
    const local = orderById(tx, orderId)
    const takenOff = mergeDeletions(deletedItemIds(tx, orderId), peer.deleted_ids)
    const settled = settledWith(tx, orderId, paidPartsOf(peer.receipts) ?? [])
    const qty = new Map([...(peer.items ?? []), ...linesOf(tx, orderId)].map((line) => [line.id, line.qty]))
    const charged = Object.keys(settled).filter((id) => unitsKept(qty.get(id) ?? 1, settled[id]) > 0)
    const deleted = new Set([...takenOff].filter((id) => !charged.includes(id)))
    const lines = itemsToAdopt(peer.items, deleted)
    const isServed =
      !local ||
      !hasEnded(local.status) ||
      (lines.some(({ id, item }) => !isElsewhere(tx, orderId, id, item)) &&
        reviveEmptyOrder(tx, local, 'in-progress')) ||
      takeUpAgain(tx, local, peer)
    if (isServed) {
      if (!local) openPeerOrder(tx, orderId, peer)
      for (const lineId of deleted) tombstoneItem(tx, orderId, lineId)
      for (const lineId of charged) forgetDeletion(tx, lineId)
      merged = merge(tx, orderId, lines, { deleted, takenOff, charged, settled, unitsKept }, peer, now)
      learnSigned(tx, orderId, peer.signed)
      learnReturned(tx, orderId, peer.returned)
      addName(tx, orderId, peer.named)
    }
    purgeOldItemDeletions(tx)
    return merged
  }
  const { hasMore, paid } = till.db.write((tx) => {
    const merged = heardElsewhere(till, tx, () => {
      const asOneTill = unlessOverpaid(tx, orderId, now, 0, () => adopt(tx, unitsSettled))
      // One till took the money for what the other one took off.
      return asOneTill.ok ? asOneTill.value : adopt(tx, unitsTouched)
    })
    if (merged.sent.length) keepAsSent(till, tx, orderId, merged.sent)
    for (const id of merged.unlisted) listAgain(till, tx, id)
    return merged
  })
  if (paid) reportPaid(till, paid)
  else if (hasMore) bcastTableForOrder(till, orderId)
}

function takeUpAgain(tx: Tx, { id, status }: Order, peer: PeerOrder): boolean {
  if (!isTakenUpAgain(tx, peer)) return false
  // What only this till had on it was cancelled, and stays so.
  if (status === 'cancelled')
    for (const line of linesOf(tx, id)) {
      if (peer.items?.some((item) => item.id === line.id)) continue
      tx.prepare('DELETE FROM order_items WHERE id = ?').run(line.id)
      tombstoneItem(tx, id, line.id)
    }
  tx.prepare('DELETE FROM peer_closed_orders WHERE order_id = ?').run(id)
  tx.prepare("UPDATE orders SET status = 'in-progress', closed_at = NULL WHERE id = ?").run(id)
  forgetMerge(tx, id)
  countLateRefunds(tx, id)
  recomputePaidAmount(tx, id)
  recalcOrderTotal(tx, id)
  return true
}

interface Merged {
  /** This till knows more of the order than the other one. */
  hasMore: boolean
  /** Orders of which one till may have sent dishes, or taken some off, without what the other one did. */
  unlisted: string[]
  /** What both tills took covers the bill. */
  paid: Order | null
  /** How the cooks have read what only one of them had sent. */
  sent: Words[]
}

interface Heard extends Record<'deleted' | 'takenOff', ReadonlySet<string>> {
  charged: readonly string[]
  settled: LineQty
  unitsKept: UnitsKept
}

function merge(
  tx: Tx,
  orderId: string,
  theirs: AdoptedLine[],
  { deleted, takenOff, charged, settled, unitsKept }: Heard,
  peer: PeerOrder,
  nowMs: number,
): Merged {
  const mine = new Map(linesOf(tx, orderId).map((line) => [line.id, line]))
  const told = new Set(theirs.map(({ id }) => id))
  const news = theirs.filter(
    ({ id, item }) => isLater(item, mine.get(id)) && !isElsewhere(tx, orderId, id, item),
  )
  const gone = [...mine.keys()].filter((id) => deleted.has(id) || (!namesDeleted(peer) && !told.has(id)))
  // Whoever gave an empty order its first line gave it his mode.
  if (!mine.size && news.length && peer.training !== undefined)
    tx.prepare('UPDATE orders SET training = ? WHERE id = ?').run(peer.training === 1 ? 1 : 0, orderId)
  const bereft = news.length || gone.length ? replaceLines(tx, orderId, news, gone, nowMs) : []
  const taken = gone.flatMap((id) => mine.get(id) ?? [])
  learnGiftHolds(tx, orderId, peer.gift_holds, taken)
  const sent = keepSent(tx, mine, theirs, settled)
  const isLess = keepTakenOff(tx, mine, theirs, charged)

  const parts = paidPartsOf(peer.receipts)
  const paid = parts ? learnPaidParts(tx, orderId, parts) : adoptPaidSums(tx, orderId, peer)
  learnPointsTold(tx, orderId, peer.points_told)
  const terms = adoptTerms(tx, orderId, peer)
  takeBackToldTwice(tx, orderById(tx, orderId)!)
  // Two tills may count its guests differently, until one of those has paid.
  tx.prepare(
    'UPDATE orders SET revision = MAX(revision, ?), split_people = COALESCE(split_people, ?) WHERE id = ?',
  ).run(peer.revision ?? 0, numberOr(peer.split_people, null), orderId)
  if (news.length || gone.length || isLess || terms) recalcOrderTotal(tx, orderId)
  if (paid) recomputePaidAmount(tx, orderId)
  if (paid && leftOfOrder(tx, orderId, nowMs).isCovered) leaveToOthers(tx, orderId)
  const isPartPaid = orderById(tx, orderId)!.paid_amount > 0
  if (isPartPaid && keepCharged(tx, mine, linesOf(tx, orderId), takenOff, unitsKept))
    recalcOrderTotal(tx, orderId)

  const order = orderById(tx, orderId)!
  const hasNewLines = isNewThere(linesOf(tx, orderId), theirs) || hasStill(peer, deleted)
  const wereApart =
    (hasNewLines && news.length + gone.length > 0) || taken.some(({ status }) => status !== 'pending')
  const isMorePaid = parts !== null && knowsMorePaid(tx, orderId, parts)
  const hasNewTerms = (peer.terms_revision ?? Infinity) < order.terms_revision
  return {
    sent,
    unlisted: [...bereft, ...(wereApart ? [orderId] : [])],
    hasMore: namesDeleted(peer) && (hasNewLines || hasNewTerms || isMorePaid),
    // A table that has paid and was left open there goes on with its meal.
    paid: paid && isMorePaid && closeWhenPaid(tx, order, nowMs) ? order : null,
  }
}

/** Only a till that names what it deleted shows by its silence that it hasn't heard of a line. */
const namesDeleted = ({ deleted_ids, items }: PeerOrder) =>
  Array.isArray(deleted_ids) && (items ?? []).every(({ id }) => id)

const hasStill = ({ items }: PeerOrder, deleted: ReadonlySet<string>) =>
  (items ?? []).some(({ id = '' }) => deleted.has(id))

const isNewThere = (lines: readonly OrderLine[], theirs: readonly AdoptedLine[]) =>
  lines.some(({ id, revision }) => {
    const item = theirs.find((line) => line.id === id)?.item
    return !item || revision > (item.revision ?? revision)
  })

function openPeerOrder(tx: Tx, orderId: string, peer: PeerOrder) {
  const { table_id, type, guests, staff_id, items, training } = peer
  insertRow<Partial<Order>>(tx, 'orders', {
    id: orderId,
    type: type ?? 'dine-in',
    // One that stays empty is given up here, too.
    status: items?.length ? 'in-progress' : 'open',
    table_id: knownId(tx, 'tables', table_id),
    guests: guests ?? 1,
    staff_id: knownId(tx, 'staff', staff_id),
    price_list: 1,
    training: training === 1 ? 1 : 0,
  })
}

function mergeDeletions(known: readonly string[], fromPeer: unknown): Set<string> {
  const theirs = Array.isArray(fromPeer) ? fromPeer.filter((id) => typeof id === 'string' && id) : []
  return new Set([...known, ...theirs])
}
