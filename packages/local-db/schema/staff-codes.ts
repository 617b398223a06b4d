import type { Tx } from '../store'

/** Staff without a login code get "001", "002", … in the order they were entered; codes in use are skipped. */
export function numberStaffCodes(tx: Tx) {
  const taken = new Set(
    tx
      .prepare<{ cashier_code: string }>('SELECT cashier_code FROM staff WHERE cashier_code IS NOT NULL')
      .all()
      .map((row) => row.cashier_code),
  )
  const without = tx
    .prepare<{ id: string }>("SELECT id FROM staff WHERE COALESCE(cashier_code, '') = '' ORDER BY rowid")
    .all()
  let next = 1
  for (const { id } of without) {
    while (taken.has(asCode(next))) next++
    tx.prepare('UPDATE staff SET cashier_code = ? WHERE id = ?').run(asCode(next), id)
    next++
  }
}

const asCode = (number: number) => String(number).padStart(3, '0')
