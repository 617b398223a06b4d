import type { LineFields } from '@zoltpos/pos-core/line-fields'
import type { Db, Tx } from '../../store'

// Until 1.3: 1.1 told bottles and credit notes by the name of their line alone. Its orders, the sales that it parked and what
// such a till still sends get the marks of today here.

/** What they called a credit note, in each language of the till, and the end of its code. */
const CREDIT_NOTE = /^(?:BON À AVOIR|BUONO A CREDITO|CREDIT VOUCHER|TEGOEDBON) ([A-Z0-9]{1,6})$/i
const BOTTLES = 'VIDANGE'

type Named = Pick<
  LineFields,
  'product_name' | 'qty' | 'unit_price' | 'product_id' | 'bottles' | 'credit_note'
>

/** The line with its marks, whether or not it came with them. */
export function withMarks<Line extends Named>(line: Line): Line {
  if (!(line.unit_price < 0) || line.product_id || line.bottles || line.credit_note) return line
  const name = String(line.product_name).trim()
  if (name.startsWith(BOTTLES))
    return { ...line, bottles: name === BOTTLES && line.qty === 1 ? 'voucher' : 'returned' }
  const [, credit_note] = CREDIT_NOTE.exec(name) ?? []
  return credit_note ? { ...line, credit_note } : line
}

/** 1.1 was the last at work here, perhaps once more: what counts a line's changes doesn't know the marks. */
const comesFrom11 = (db: Db): boolean =>
  !db
    .prepare("SELECT 1 FROM sqlite_master WHERE name = 'order_line_changed' AND sql LIKE '%credit_note%'")
    .get()

/** Also in orders that are paid: their receipts may still be voided, and then they go on. */
export function markNamedCredits(tx: Tx) {
  if (!comesFrom11(tx)) return
  const lines = tx
    .prepare<Named & { id: string }>(
      `SELECT id, product_name, qty, unit_price, product_id, bottles, credit_note FROM order_items
       WHERE unit_price < 0 AND product_id IS NULL`,
    )
    .all()
  const mark = tx.prepare('UPDATE order_items SET bottles = ?, credit_note = ? WHERE id = ?')
  for (const { id, bottles = null, credit_note = null } of lines.map(withMarks))
    mark.run(bottles, credit_note, id)
}
