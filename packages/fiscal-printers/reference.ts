import { storedRecord } from '@zoltpos/local-db/stored-json'
import { textOf } from '@zoltpos/pos-core/fields'
import { sqliteUtcToLocalDate } from '@zoltpos/pos-core/time'
import type { RtReference, RtRefusal } from '@zoltpos/till/fiscal'
import type { RtRefundRef } from './client'

/** Where the printer keeps an earlier sale, as its receipt remembers it. */
interface StoredRtRef {
  z: number | null
  doc: number | null
  serial: string
  date: string
  /** Whose date it is; empty in the books of 1.1. */
  dateSource: string
  /** Nothing was printed: the simulator signed. */
  isSimulated: boolean
}

export function parseStoredRtRef(text: string | null): StoredRtRef | null {
  const stored = storedRecord(text)
  if (!stored) return null
  return {
    z: Number(stored.z) || null,
    doc: Number(stored.doc) || null,
    serial: textOf(stored.serial),
    date: textOf(stored.date),
    dateSource: textOf(stored.date_src),
    isSimulated: stored.sim === true,
  }
}

/** The day on which the document was printed. */
function rtRefDate(stored: StoredRtRef | null, createdAt: string): string {
  const { date = '', dateSource } = stored ?? {}
  return date && dateSource ? date : sqliteUtcToLocalDate(createdAt) || date
}

const ASK = {
  refund: 'Reso: indicare il numero di chiusura e il numero di documento stampati sullo scontrino originale.',
  void: 'Annullo: indicare il numero di chiusura e il numero di documento stampati sullo scontrino da annullare.',
}

/** The document to take back; what its receipt doesn't know somebody must read off the paper. */
export function referenceOf(
  purpose: keyof typeof ASK,
  stored: StoredRtRef | null,
  typed: RtReference,
  createdAt: string,
): { ok: true; refundRef: RtRefundRef } | RtRefusal {
  const zNumber = stored?.z ?? (typed.z || null)
  const docNumber = stored?.doc ?? (typed.doc || null)
  if (zNumber && docNumber) {
    const serial = stored?.serial || undefined
    return { ok: true, refundRef: { zNumber, docNumber, date: rtRefDate(stored, createdAt), serial } }
  }
  return {
    ok: false,
    fiscal_error: true,
    reason: 'rt_ref_required',
    need: { z: !zNumber, doc: !docNumber },
    known: { z: stored?.z ?? null, doc: stored?.doc ?? null },
    message: ASK[purpose],
  }
}

export const refused = (message: string, code?: string): RtRefusal => ({
  ok: false,
  fiscal_error: true,
  reason: 'rt_refused',
  message: message || 'RT error',
  ...(code && { code }),
})

/** The setting that stands while nobody knows whether a receipt's document was voided. */
export const unknownVoid = (receiptId: string) => `rt.void_unknown.${receiptId}`
