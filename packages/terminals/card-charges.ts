import {
  closeErrand,
  type Errand,
  errandsOf,
  noteDone,
  noteTold,
  noteTrail,
  runErrand,
} from '@zoltpos/local-db/errands'
import { readSetting, writeSetting } from '@zoltpos/local-db/settings'
import type { Db, Store, Tx } from '@zoltpos/local-db/store'
import { storedRecord } from '@zoltpos/local-db/stored-json'
import { fieldsOf } from '@zoltpos/pos-core/fields'
import { toCents } from '@zoltpos/pos-core/money'
import { chargeId, isCard, mediaOfCard, type PaymentLine } from '@zoltpos/pos-core/payments'
import type { Clock } from '@zoltpos/runtime/clock'
import { perTill } from '@zoltpos/runtime/memory'

/** What a terminal was asked on a session that can be asked for again: the latest one. */
export const PENDING_SESSION = 'viva.pending'

export const CARD = 'card'

export interface CardAnswer {
  ok: boolean
  code?: string
  cardLabel?: string
  cardType?: string
}

export type ChargeErrand = Errand<{ cents: number }, CardAnswer>

/** What a card pays for an order, until a receipt or the order itself says so. */
interface OpenCharge {
  orderId: string
  cents: number
  /** When it was asked for, in milliseconds. */
  at: number
  /** The terminal said yes; without it, nobody heard how it ended. */
  approved: boolean
  cardLabel?: string
  cardType?: string
}

const chargesOf = (db: Db, orderId: string): ChargeErrand[] => errandsOf(db, CARD, orderId)

const isApproved = ({ answer }: ChargeErrand) => answer?.ok === true

/** Of any order, with an end that nobody has heard. */
export const unheardCharges = (db: Db): ChargeErrand[] =>
  (errandsOf(db, CARD) as ChargeErrand[]).filter(({ answer, trail }) => !answer && trail !== null)

/** The oldest one, without those of which the cashier has seen that they took nothing. */
export const unsettledCharge = (db: Db, orderId: string): ChargeErrand | undefined =>
  chargesOf(db, orderId).find((each) => isApproved(each) || (each.trail !== null && !each.told))

export function openCharge(db: Db, orderId: string): OpenCharge | null {
  const charge = unsettledCharge(db, orderId)
  if (!charge) return null
  const { asked, at, answer } = charge
  const { cardLabel, cardType } = answer ?? {}
  return { orderId, cents: asked.cents, at, approved: isApproved(charge), cardLabel, cardType }
}

/** What cards paid for an order that doesn't hold it yet. */
export const approvedCharges = (db: Db, orderId: string): PaymentLine[] =>
  chargesOf(db, orderId)
    .filter(isApproved)
    .map(({ asked, at, answer }) => {
      const media = mediaOfCard(answer?.cardType) ?? 'card'
      return {
        id: chargeId({ orderId, at }),
        media,
        amount: asked.cents / 100,
        ...(media === 'meal_voucher' && { qty: 1 }),
        ...(answer?.cardLabel && { label: answer.cardLabel }),
        automatic: true,
      }
    })

/** The order or a receipt holds these payments now: the next card of an equal amount is another guest's. */
export function settleCharges(
  tx: Tx,
  orderId: string,
  payments: readonly Pick<PaymentLine, 'id' | 'media' | 'amount'>[],
) {
  const open = chargesOf(tx, orderId)
  for (const { id, media, amount } of payments) {
    if (!isCard(media) && media !== 'meal_voucher') continue
    const named = open.findIndex(({ at }) => id === chargeId({ orderId, at }))
    const place = named < 0 ? open.findIndex(({ asked }) => asked.cents === toCents(amount)) : named
    if (place >= 0) forgetCharge(tx, open.splice(place, 1)[0]!)
  }
}

/** The cashier has seen that no card was charged. A terminal that can be asked has the last word if it is asked again. */
export function declineCharges(tx: Tx, orderId: string) {
  for (const charge of chargesOf(tx, orderId).filter((each) => !isApproved(each))) {
    if (fieldsOf(charge.trail).sessionId) noteTold(tx, charge.id)
    else closeErrand(tx, charge.id)
  }
}

/** An order that goes into another one takes along what cards paid for it. */
export const moveCharges = (tx: Tx, from: string, to: string) =>
  tx.prepare('UPDATE errands SET subject = ? WHERE kind = ? AND subject = ?').run(to, CARD, from)

export function forgetCharge(tx: Tx, { id, subject, trail }: ChargeErrand) {
  closeErrand(tx, id)
  const pending = storedRecord(readSetting(tx, PENDING_SESSION))
  const { sessionId } = fieldsOf(trail)
  if (pending && (sessionId ? pending.sessionId === sessionId : pending.ref === subject)) {
    writeSetting(tx, PENDING_SESSION, 'null')
  }
}

type Till = { db: Store; clock: Clock }

const running = perTill(() => new Map<string, { cents: number; answer: Promise<CardAnswer> }>())

/** A terminal is still at work on it, also when the page that asked for it is gone. */
export const isCharging = (till: { db: Store }, orderId: string) => running(till).has(orderId)

/** What a card is being charged at this moment, in euros. */
export const chargingNow = (till: { db: Store }, orderId: string) =>
  (running(till).get(orderId)?.cents ?? 0) / 100

/**
 * Has a terminal charge a card for an order. Asked again for the same amount, before the order or a receipt holds it, it
 * is the same card: a page that was loaded again hears the answer that its predecessor was waiting for.
 */
export function chargeFor<A extends CardAnswer>(
  till: Till,
  orderId: string,
  cents: number,
  charge: (errand: ChargeErrand) => Promise<A>,
): Promise<A | { ok: false; code: 'BUSY' }> {
  const now = running(till).get(orderId)
  if (now && orderId && now.cents === cents) return now.answer as Promise<A>
  if (now) return Promise.resolve({ ok: false, code: 'BUSY' })
  // Others pay their part of the bill while somebody looks for his card.
  const asking = { kind: CARD, subject: orderId, asked: { cents }, turn: `card for ${orderId}` }
  const answer = runErrand<{ cents: number }, A>(till, asking, charge)
    .then(({ errand, answer }) => {
      // Without an order nobody will ever say that it is paid.
      if (!orderId) till.db.write((tx) => closeErrand(tx, errand.id))
      return answer
    })
    .finally(() => running(till).delete(orderId))
  running(till).set(orderId, { cents, answer })
  return answer
}

/** What a card has paid elsewhere: at the kiosk that took the order. */
export interface PaidElsewhere {
  cents: number
  cardLabel?: string
  cardType?: string
}

/** For whoever makes the order, in the same transaction: told later, it would count again for one that is paid already. */
export const noteCharge = (tx: Tx, orderId: string, { cents, ...card }: PaidElsewhere, now: number) =>
  noteDone(tx, { kind: CARD, subject: orderId, asked: { cents } }, { ...card, ok: true }, now)

/** For a terminal that can't be asked what became of a payment: only the cashier can tell, and is told so once. */
export async function chargeUnseen<A extends CardAnswer & { result?: string }>(
  { db }: Till,
  { id, trail, told }: ChargeErrand,
  charge: () => Promise<A>,
): Promise<A | { ok: false; code: 'INTERRUPTED' }> {
  if (trail && !told) {
    db.write((tx) => noteTold(tx, id))
    return { ok: false, code: 'INTERRUPTED' }
  }
  db.write((tx) => noteTrail(tx, id, {}))
  const answer = await charge()
  const isRefused = !answer.ok && Boolean(answer.code || answer.result)
  if (isRefused) db.write((tx) => noteTrail(tx, id, null))
  return answer
}
