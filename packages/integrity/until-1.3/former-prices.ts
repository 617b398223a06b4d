import type { Db } from '@zoltpos/local-db/store'
import type { OrderedAs } from '@zoltpos/pos-core/ordered-as'
import { toCents } from '../document'
import type { PricedLine } from '../validate-sale'

const GRACE_MS = 60 * 60_000

/**
 * Until 1.3: 1.2.1 marked no prices. It kept when a line was rung up, and what earlier lists had asked until when; tickets
 * from then may still be paid, or sold again.
 */
export const wasAsked = (db: Db, { variant_id, unit_price }: PricedLine, { id, at }: OrderedAs): boolean =>
  at !== undefined &&
  db
    .prepare('SELECT 1 FROM former_prices WHERE article IN (?, ?) AND price = ? AND until > ?')
    .get(id, variant_id, Math.abs(toCents(unit_price)), at - GRACE_MS) !== undefined
