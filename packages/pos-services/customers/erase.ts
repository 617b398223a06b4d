import { eraseCustomerInCloud } from '@zoltpos/cloud-sync/people/customers'
import { logActivity } from '@zoltpos/local-db/activity'
import { utcStamp } from '@zoltpos/pos-core/time'
import type { Till } from '@zoltpos/till/till'

export interface Erasure {
  id: string
  /** What stands in the name's place. */
  label?: string
  staffId?: string | null
}

type ErasureAnswer = { ok: true } | { ok: false; reason: string; status?: number }

/** Erases who a customer is. The back office goes first: it would bring back what only this till forgot. */
export async function eraseCustomer(till: Till, { id, label, staffId }: Erasure): Promise<ErasureAnswer> {
  const customerId = String(id ?? '').trim()
  if (!customerId) return { ok: false, reason: 'no_customer' }
  const erased = await eraseCustomerInCloud(till, customerId, () =>
    anonymise(till, customerId, String(label ?? '').trim() || '-'),
  )
  if (!erased.ok) return { ok: false, reason: erased.reason || 'cloud_error', status: erased.status }
  logActivity(till, {
    staff_id: staffId,
    action: 'customer.erase',
    entity: 'customer',
    entity_id: customerId,
  })
  return { ok: true }
}

/** Points, visits and spending stay: they are nobody's any more. */
const anonymise = ({ db, clock }: Till, id: string, label: string) =>
  db.write((tx) =>
    tx
      .prepare(
        `UPDATE customers SET name = ?, phone = NULL, email = NULL, address = NULL, vat = NULL, notes = NULL,
           loyalty_card = NULL, national_id = NULL, sdi_code = NULL, pec = NULL, street_number = NULL, cap = NULL,
           city = NULL, province = NULL, receipt_pref = NULL, active = 0, pending_push = 0, updated_at = ?
         WHERE id = ?`,
      )
      .run(label, utcStamp(clock.now()), id),
  )
