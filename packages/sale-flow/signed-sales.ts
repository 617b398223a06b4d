import type { SaleSignature } from '@zoltpos/fiscal-engine/outcome'
import type { GateVerdict } from '@zoltpos/integrity/gate'
import type { Db, Tx } from '@zoltpos/local-db/store'
import { storedJson } from '@zoltpos/local-db/stored-json'
import type { CheckedSale } from './checked-sale'

/**
 * A sale on its way through a fiscal device. The device signs before the receipt is written, so a till that dies in
 * between would have a signed sale and no receipt: what it was doing is kept here until the receipt stands.
 */
export interface SaleAtDevice {
  sale: CheckedSale
  verdict: GateVerdict | null
  /** Null while nobody knows whether the device signed. */
  signed: SaleSignature | null
}

export function keepSale(tx: Tx, { sale, verdict, signed }: SaleAtDevice) {
  tx.prepare('INSERT OR REPLACE INTO signed_sales (order_id, sale, verdict, signed) VALUES (?, ?, ?, ?)').run(
    sale.order_id,
    JSON.stringify(sale),
    JSON.stringify(verdict),
    signed && JSON.stringify(signed),
  )
}

interface KeptRow {
  order_id: string
  sale: string
  verdict: string | null
  signed: string | null
}

export const keptSales = (db: Db): SaleAtDevice[] =>
  db
    .prepare<KeptRow>('SELECT * FROM signed_sales ORDER BY created_at, rowid')
    .all()
    .map((row) => ({
      sale: JSON.parse(row.sale) as CheckedSale,
      verdict: storedJson(row.verdict) as GateVerdict | null,
      signed: storedJson(row.signed) as SaleSignature | null,
    }))

export function forgetSignedSale(tx: Tx, orderId: string) {
  tx.prepare('DELETE FROM signed_sales WHERE order_id = ?').run(orderId)
}
