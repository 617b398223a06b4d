/*
 * Maps each kind of item that a pull can bring to a writer, which puts it into the local store
 * inside the caller's transaction and answers a count of what was taken. Categories, products and
 * the ending of gone products first pass through notWaiting, so that a row with an unsent change
 * of this till is left alone. The sections 'rest', 'received' and 'rest of master' get a list of
 * one, which holds the snapshot or the master itself. The two that note how far the till has come
 * ask tookAll about the question of the pull first.
 */
import { writeSetting } from '@zoltpos/local-db/settings'
import type { Db, Tx } from '@zoltpos/local-db/store'
import { type Fields, itemsOf, numberOr, priceOr, textOf } from '@zoltpos/pos-core/fields'
import { isoStamp } from '@zoltpos/pos-core/time'
import type { Till } from '@zoltpos/till/till'
import { pendingCatalogIds } from '../catalogue/catalog-outbox'
import {
  categoryRow,
  type ProductSource,
  productRows,
  variantRows,
  writeRows,
} from '../catalogue/catalogue-rows'
import { applyPromotions } from '../catalogue/promotions'
import { applyCloudStock } from '../catalogue/stock-levels'
import { type Question, tookAll } from '../line/question'
import { applyNotices, applyShifts, applyStaff, upsertCloudCustomers } from '../people/snapshot-people'
import { applyTimeclockRow } from '../people/timeclock'
import {
  applyCompany,
  applyModules,
  applyRegister,
  applySettings,
  noteReceived,
} from '../shop/snapshot-settings'

/** Writes some items of one kind and answers how many were taken. */
type Write = (till: Till, tx: Tx, items: Fields[], question: Question) => number

/**
 * The source only labels the log line here; the rows are built alike for both.
 */
const categories =
  (source: 'sync' | 'master'): Write =>
  ({ log }, tx, items) =>
    writeRows(tx, 'categories', categoryRow, notWaiting(tx, 'categories', items), (error) =>
      log.error(`[${source}] cat upsert fail:`, error),
    )

/**
 * Here the source also goes to productRows, so it can shape the row. In the log both kinds of
 * snapshot appear as 'sync'.
 */
const products =
  (source: ProductSource): Write =>
  ({ log }, tx, items) =>
    writeRows(tx, 'products', productRows(tx, source), notWaiting(tx, 'products', items), (error) =>
      log.error(`[${source === 'master' ? source : 'sync'}] prod upsert fail:`, error),
    )

/** What was changed here and waits for its own way up is not overwritten. */
export function notWaiting(db: Db, kind: 'categories' | 'products', items: Fields[]): Fields[] {
  // snapshot.ts filters the same items before it compares them; asking again inside the
  // transaction also catches an edit that was queued in between. If p and q come in and p waits,
  // only q is left.
  const waiting = pendingCatalogIds(db)[kind]
  return items.filter(({ id }) => !waiting.has(textOf(id)))
}

/** Everything that a pull can bring, by the name under which it waits for its turn. */
export const SECTIONS = {
  categories: categories('sync'),
  'master categories': categories('master'),
  'priced snapshot': products('priced snapshot'),
  'unpriced snapshot': products('unpriced snapshot'),
  master: products('master'),

  'gone products': (_, tx, items) => {
    // A gone product is switched off, not deleted, so its row remains. The 0 that follows keeps it
    // out of the count of applied items.
    const end = tx.prepare('UPDATE products SET active = 0 WHERE id = ?')
    for (const { id } of notWaiting(tx, 'products', items)) end.run(textOf(id))
    return 0
  },
  'service prices': (_, tx, items) => {
    // Both lists are written together, so an item has to carry both: one without a usable number
    // falls back to null and clears its column.
    const update = tx.prepare('UPDATE products SET price_list2 = ?, price_list3 = ? WHERE id = ?')
    for (const { id, price_list2, price_list3 } of items) {
      update.run(numberOr(price_list2, null), numberOr(price_list3, null), textOf(id))
    }
    return 0
  },

  variants: ({ log }, tx, items) =>
    writeRows(tx, 'product_variants', variantRows(tx), items, (error) =>
      log.error('[sync] variant upsert fail:', error),
    ),
  'gone variants': (_, tx, items) => {
    // No filter for waiting changes here: notWaiting knows only categories and products.
    const end = tx.prepare('UPDATE product_variants SET active = 0 WHERE id = ?')
    for (const { id } of items) end.run(textOf(id))
    return 0
  },
  stock: (_, tx, items) => applyCloudStock(tx, items),
  customers: (_, tx, items) => upsertCloudCustomers(tx, items),

  /** All of a snapshot that is never long. */
  rest(till, tx, [snapshot = {}]) {
    let applied = applyStaff(till, tx, itemsOf(snapshot.pos_employees) ?? [])
    const changed = applySettings(tx, snapshot)
    // Promotions are handed over without a fallback to an empty list, because a list that wasn't
    // sent leaves them as they are while an empty one ends them all.
    applied += applyPromotions(tx, itemsOf(snapshot.promotions))
    changed.push(...applyRegister(till, tx, snapshot))
    // The changes of the settings and of the register are gathered first, so that listeners hear
    // one event with all the keys, and none when nothing changed.
    if (changed.length > 0) till.events.emit('settings:changed', changed)
    if (applyModules(tx, snapshot.modules)) till.events.emit('flags:changed')
    applied += applyNotices(tx, itemsOf(snapshot.employee_notifications) ?? [])
    applied += applyShifts(tx, itemsOf(snapshot.employee_shifts) ?? [])
    for (const period of itemsOf(snapshot.timeclock_corrections) ?? []) {
      // Each period is tried on its own: one that fails is passed over uncounted, and the loop
      // goes on.
      const written = tx.attempt(() => applyTimeclockRow(tx, period, till.clock.now()))
      if (written.ok && written.value) applied++
    }
    applyCompany(tx, snapshot)
    return applied
  },
  received(till, tx, [snapshot = {}], question) {
    noteReceived(till, tx, snapshot, tookAll(tx, question))
    return 0
  },

  'rest of master'({ clock, log }, tx, [master = {}], question) {
    const applied = applyAdditions({ log }, tx, itemsOf(master.additions))
    const rev = textOf(master.rev)
    // What the till has kept of its own comes again with the next one.
    if (rev && tookAll(tx, question)) writeSetting(tx, 'cloud.master_rev', rev)
    // The time is noted even when the revision was held back. A master without a time of its own
    // gets that of the till's clock.
    writeSetting(tx, 'cloud.master_synced_at', textOf(master.generated_at) || isoStamp(clock.now()))
    return applied
  },
} satisfies Record<string, Write>

export type Section = keyof typeof SECTIONS

/**
 * Without a list nothing is touched, whereas an empty list switches every addition off.
 */
function applyAdditions({ log }: Pick<Till, 'log'>, tx: Tx, additions: Fields[] | null): number {
  if (!additions) return 0
  // This has to run before the upserts, which switch on again what was sent. With A and B active
  // and only B sent, A ends at 0 and B at 1. An addition whose write fails is logged and stays
  // off.
  tx.prepare('UPDATE additions SET active = 0 WHERE active = 1').run()
  const upsert = tx.prepare(
    `INSERT INTO additions (id, name, price, sort_order, active) VALUES (?, ?, ?, ?, 1)
     ON CONFLICT(id) DO UPDATE SET name = excluded.name, price = excluded.price,
       sort_order = excluded.sort_order, active = 1, updated_at = datetime('now')`,
  )
  let applied = 0
  for (const item of additions) {
    try {
      upsert.run(textOf(item.id), textOf(item.name), priceOr(item.price, null), numberOr(item.sort_order, 0))
      applied++
    } catch (error) {
      log.error('[master] addition upsert fail:', error)
    }
  }
  return applied
}
