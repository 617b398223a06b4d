import { randomUUID } from 'node:crypto'
import { isTraining } from '@zoltpos/fiscal-engine/devices'
import {
  answerErrand,
  closeErrand,
  type Errand,
  errandsOf,
  noteTrail,
  runErrand,
} from '@zoltpos/local-db/errands'
import type { Db, Tx } from '@zoltpos/local-db/store'
import { textOf } from '@zoltpos/pos-core/fields'
import { numberOf } from '@zoltpos/pos-core/money'
import { hasEnded, type OrderStatus } from '@zoltpos/pos-core/order-status'
import type { Till } from '@zoltpos/till/till'
import {
  type Answer,
  actPatiently,
  ask,
  byStatus,
  cleanCode,
  isUnclear,
  type TenderRefusal,
  type Told,
} from './ask'

// Credit notes that the back office issues and deposit vouchers that it pays out, once each: asked again, also after a
// restart, such an act goes there under the key that it had.

const CREDIT_NOTE = 'credit note'
const DEPOSIT_VOUCHER = 'deposit voucher'
export const VOUCHERS = [CREDIT_NOTE, DEPOSIT_VOUCHER] as const

interface Act<A> {
  kind: (typeof VOUCHERS)[number]
  subject: string
  asked: object
  path: string
  body: object
  read(told: Told): A | TenderRefusal
  /** The screen says when its bill has it: until then, asked again, it is the same act. */
  isBookedLater: boolean
  /** What follows from it, once. */
  done?(tx: Tx): void
}

/** That says nothing of a first try, which may be at work there or done. */
const LATER = [401, 408, 409, 425, 429]

const isOpen = (told: Told | TenderRefusal) =>
  isUnclear(told) || ('status' in told && LATER.includes(told.status))

type VoucherTill = Pick<Till, 'db' | 'clock' | 'cloud' | 'log'>

async function actOnce<A extends { ok: boolean }>(till: VoucherTill, act: Act<A>): Answer<A> {
  const { kind, subject, asked, path, body, read, isBookedLater, done } = act
  if (isTraining(till.db)) return { ok: false, reason: 'training' }
  const askOnce = async ({ id, trail }: Errand<object, A | TenderRefusal>) => {
    if (!till.cloud.token()) return { ok: false, reason: 'no_pos_token' } as const
    const key = textOf(trail) || randomUUID()
    const settle = (told: Told | TenderRefusal) => {
      const answer = 'ok' in told ? told : read(told)
      till.db.write((tx) => {
        if (answer.ok) {
          if (errandsOf(tx, kind, subject).some((one) => one.id === id && !one.answer)) done?.(tx)
          answerErrand(tx, id, answer)
        } else if (!isOpen(told)) noteTrail(tx, id, null)
      })
      return answer
    }
    // Nothing is lost without him: asked again, it is the same act.
    const told = await actPatiently(
      till,
      key,
      (how) => {
        till.db.write((tx) => noteTrail(tx, id, key))
        return ask(till, { ...how, path, body, headers: { 'Idempotency-Key': key } })
      },
      settle,
    )
    return settle(told)
  }
  const asking = { kind, subject, asked, turn: `${kind} ${subject}` }
  const { errand, answer } = await runErrand<object, A | TenderRefusal>(till, asking, askOnce)
  if (answer.ok && !isBookedLater) till.db.write((tx) => closeErrand(tx, errand.id))
  return answer
}

/**
 * The bill has the voucher, or the customer the credit note: the next one is another. `lineId` is the line that a deposit
 * voucher has on the bill; false when another line has it, scanned at the same moment at another window.
 */
export const voucherBooked = ({ db }: Pick<Till, 'db'>, subject: string, lineId?: string): { ok: boolean } =>
  db.write((tx) => {
    for (const kind of VOUCHERS) {
      for (const { id, answer } of errandsOf<object, Vidange>(tx, kind, subject)) {
        if (!answer) continue
        closeErrand(tx, id)
        if (kind === DEPOSIT_VOUCHER && lineId)
          tx.prepare('INSERT OR REPLACE INTO deposit_vouchers (code, amount, item_id) VALUES (?, ?, ?)').run(
            subject,
            Math.abs(numberOf(answer.amount)),
            lineId,
          )
      }
    }
    if (!lineId) return { ok: true }
    if (knownVoucher(tx, subject)?.ok)
      tx.prepare('UPDATE deposit_vouchers SET item_id = ? WHERE code = ?').run(lineId, subject)
    const isBooked = tx.prepare('SELECT 1 FROM deposit_vouchers WHERE code = ? AND item_id = ?')
    return { ok: isBooked.get(subject, lineId) !== undefined }
  })

/**
 * The back office pays a deposit voucher out once. Taken off its bill, or given up with it, it is worth its money again;
 * null when this till doesn't know it, or has sold something for it.
 */
function knownVoucher(db: Db, code: string): Vidange | null {
  const voucher = db
    .prepare<{ amount: number; status: OrderStatus | null }>(
      `SELECT v.amount, o.status FROM deposit_vouchers v LEFT JOIN order_items i ON i.id = v.item_id
       LEFT JOIN orders o ON o.id = i.order_id WHERE v.code = ?`,
    )
    .get(code)
  if (!voucher) return null
  const { status, amount } = voucher
  if (!status || status === 'cancelled') return { ok: true, amount }
  return hasEnded(status) ? null : { ok: false, reason: 'already_applied' }
}

/** `orderId`: whose goods came back; `done` puts them on the shelf. */
export const avoirIssue = (
  till: VoucherTill,
  given: number,
  orderId?: string | null,
  done?: (tx: Tx) => void,
): Answer<{ ok: true; code: string; balance: number }> => {
  const amount = numberOf(given)
  return actOnce(till, {
    kind: CREDIT_NOTE,
    subject: orderId || '',
    asked: { amount },
    path: '/api/pos/gift-cards/issue',
    body: { amount, kind: 'credit' },
    isBookedLater: Boolean(orderId),
    done,
    read(told) {
      const { json } = told
      if (json?.ok !== true || !json.code) return byStatus(told)
      return { ok: true, code: String(json.code), balance: numberOf(json.balance) }
    },
  })
}

interface Vidange {
  ok: boolean
  amount?: number
  message?: string
  reason?: string
}

export async function redeemVidange(
  till: VoucherTill,
  given: string,
  isBookedLater = false,
): Answer<Vidange> {
  const code = cleanCode(given)
  const known = isTraining(till.db) ? null : knownVoucher(till.db, code)
  if (known?.ok && !isBookedLater)
    till.db.write((tx) => tx.prepare('DELETE FROM deposit_vouchers WHERE code = ?').run(code))
  if (known) return known
  return actOnce<Vidange>(till, {
    kind: DEPOSIT_VOUCHER,
    subject: code,
    asked: {},
    path: '/api/pos/vidange/redeem',
    body: { code },
    isBookedLater,
    read: (told) => (told.json && 'ok' in told.json ? (told.json as unknown as Vidange) : byStatus(told)),
  })
}
