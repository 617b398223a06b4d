import { readSetting } from '@zoltpos/local-db/settings'
import type { Db, Tx } from '@zoltpos/local-db/store'
import { storedList, storedRecord } from '@zoltpos/local-db/stored-json'
import { textOf } from '@zoltpos/pos-core/fields'
import { toCents } from './document'
import type { PricedLine } from './validate-sale'
import { integrityValue, setIntegrityValue } from './values'

// What somebody set on this till is honest before the signed list has it: until a list comes that was asked for after the
// back office had taken it.

/** What till and back office last agreed on, by menu: a list that begins with its name and its price. */
export const AGREED_MENUS = 'sync.combos_cloud'

export const isPending = (db: Db, line: PricedLine) =>
  acceptedEdits(db).includes((line.product_id ?? line.combo_id)!) ||
  (line.product_id ? isArticleWaiting(db, line.product_id) : isMenuWaiting(db, line))

const isArticleWaiting = (db: Db, id: string) =>
  db.prepare('SELECT 1 FROM catalog_outbox WHERE entity_key = ?').get(`product:${id}`) !== undefined

/** At its own price only: what was agreed is a setting, which any screen may write. */
function isMenuWaiting(db: Db, { combo_id, unit_price }: PricedLine): boolean {
  const agreed = storedRecord(readSetting(db, AGREED_MENUS))
  const [, price] = storedList(textOf(agreed?.[combo_id!]))
  const menu = db.prepare<{ price: number }>('SELECT price FROM combos WHERE id = ?').get(combo_id)
  if (!agreed || !menu || menu.price === price) return false
  return toCents(menu.price) === Math.abs(toCents(unit_price))
}

export const acceptedEdits = (db: Db) => storedList<string>(integrityValue(db, 'accepted_edits'))

/** The back office has taken the prices of these articles or menus. */
export const noteAccepted = (tx: Tx, ids: string[]) =>
  setIntegrityValue(tx, 'accepted_edits', JSON.stringify([...new Set([...acceptedEdits(tx), ...ids])]))

/** A list that was asked for after these were accepted says what they cost. */
export function forgetAccepted(tx: Tx, ids: string[]) {
  const left = acceptedEdits(tx).filter((id) => !ids.includes(id))
  setIntegrityValue(tx, 'accepted_edits', JSON.stringify(left))
}
