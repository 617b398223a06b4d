/*
 * Asks the back office about gift cards, deposits, codes and coupons, and reserves or debits money
 * on cards there. The lookups write nothing on the till: a refusal is passed on as it came, and a
 * good answer has its fields brought to fixed types. A hold or a debit gets its id from the till,
 * which writes it down before it asks. The outcome then decides whether that note is dropped or
 * the hold or debit is taken back.
 */
import { randomUUID } from 'node:crypto'
import { isTraining } from '@zoltpos/fiscal-engine/devices'
import { numberOf } from '@zoltpos/pos-core/money'
import type { CloudRequest } from '@zoltpos/till/cloud'
import type { Till } from '@zoltpos/till/till'
import {
  type Answer,
  actPatiently,
  ask,
  byReason,
  byStatus,
  cardCode,
  cleanCode,
  isUnclear,
  post,
  type TenderRefusal,
} from './ask'
import { forgetAskedHold, noteAskedHold, queueGiftHoldReleases } from './gift-holds'
import { beginDebit, endDebit } from './gift-refunds'

// Gift cards, credit notes, coupons and deposits are worth what the back office says, at the moment of the
// sale. The till keeps no balance.

export interface GiftCard {
  ok: true
  /**
   * A code that the back office doesn't know can still be an `ok` answer, so look here before the
   * balance.
   */
  found: boolean
  balance: number
  /** What no other sale holds. */
  available: number
  expired: boolean
  expires_at: string | null
  voided: boolean
  /** "credit" marks a credit note. */
  kind: string
}

export interface CouponCheck {
  code: string
  cart_total: number
  items: {
    product_id?: string | null
    category_id?: string | null
    combo_id?: string | null
    qty: number
    price: number
  }[]
}

export interface Deposit {
  ok: true
  product_id: string
  name: string
  ean: string
  deposit_price: number
}

export async function giftCardLookupCloud(till: Till, code: string, timeoutMs?: number): Answer<GiftCard> {
  const query = new URLSearchParams({ code: cardCode(code) })
  const told = await ask(till, { path: `/api/pos/gift-cards/lookup?${query}`, timeoutMs })
  // Only a refusal has `ok` at this level. An answer from the back office has `status` and `json`,
  // with its own `ok` inside `json`.
  if ('ok' in told) return told
  const { json } = told
  if (json?.ok !== true) return byStatus(told)
  // Without `available` the whole balance counts as free: a balance of 50 alone gives 50. An
  // `available` of 0 stays 0, because `??` replaces only null and undefined.
  return {
    ok: true,
    found: Boolean(json.found),
    balance: numberOf(json.balance),
    available: numberOf(json.available ?? json.balance),
    expired: Boolean(json.expired),
    expires_at: json.expires_at ? String(json.expires_at) : null,
    voided: Boolean(json.voided),
    kind: String(json.kind ?? ''),
  }
}

type Held = { ok: true; hold_id: string; available: number } | (TenderRefusal & { available?: number })

/** "holds_unavailable": this back office can't reserve, so the card is debited at once instead. */
export const giftCardHoldCloud = (till: Till, code: string, amount: number): Answer<Held> =>
  actPatiently(
    till,
    `hold ${cardCode(code)} ${amount}`,
    (how) => hold(till, cardCode(code), amount, how),
    (held) => held.ok && letGo(till, held.hold_id),
  )

async function hold(till: Till, code: string, amount: number, how: Partial<CloudRequest>): Promise<Held> {
  const holdId = randomUUID()
  // Written before the request leaves, so that the id is still known here if the till stops before
  // the answer.
  till.db.write((tx) => noteAskedHold(tx, holdId))
  const body = { code, amount: numberOf(amount), hold_id: holdId }
  const told = await ask(till, { ...how, path: '/api/pos/gift-cards/hold', body })
  // The cashier is told that it failed, and tries again: the first try must be undone.
  if (isUnclear(told)) letGo(till, holdId)
  else if ('ok' in told || told.json?.ok !== true) till.db.write((tx) => forgetAskedHold(tx, holdId))
  if ('ok' in told) return told
  const { status, json } = told
  if (json?.ok === true) return { ok: true, hold_id: holdId, available: numberOf(json.available) }
  // A bare 404, or one whose message begins with "Route not found", means that the route is
  // missing. A 404 with any other JSON is an answer about this card and keeps its own reason
  // below.
  const unknownRoute = status === 404 && (!json || /^Route not found/.test(String(json.message)))
  if (unknownRoute || status === 501) return { ok: false, reason: 'holds_unavailable' }
  return {
    ok: false,
    reason: String(json?.reason || json?.error || `http_${status}`),
    available: json?.available === undefined ? undefined : numberOf(json.available),
  }
}

function letGo({ db, cloud }: Till, holdId: string) {
  // The release is in the database before the flush starts, so it doesn't depend on that flush
  // getting through.
  db.write((tx) => queueGiftHoldReleases(tx, [holdId]))
  cloud.flush('giftHolds')
}

type Debited = { ok: true; balance: number; request_id: string } | TenderRefusal

/** The request id goes with the payment line: it takes the debit back when the sale is given up. */
export async function giftCardRedeemCloud(till: Till, code: string, amount: number): Answer<Debited> {
  // Comes before any request id exists, so training leaves no row in the refund outbox.
  if (isTraining(till.db)) return { ok: false, reason: 'training' }
  const debited = await actPatiently(
    till,
    `debit ${cardCode(code)} ${amount}`,
    (how) => debit(till, cardCode(code), amount, how),
    (late) => late.ok && endDebit(till, late.request_id, false),
  )
  // Only now is the refund row dropped. A debit that succeeds too late for its caller ends with
  // `false` instead: its row stays, and the next flush gives the money back.
  if (debited.ok) endDebit(till, debited.request_id, true)
  return debited
}

async function debit(till: Till, code: string, amount: number, how: Partial<CloudRequest>): Promise<Debited> {
  const requestId = randomUUID()
  // Has to come before the request: it puts the refund in the outbox, and marks the id as under
  // way so that a flush in the meantime doesn't refund a debit still being asked for.
  beginDebit(till, requestId)
  const body = { code, amount: numberOf(amount), request_id: requestId }
  const told = await ask(till, { ...how, path: '/api/pos/gift-cards/redeem', body })
  // A success leaves the id under way and its refund queued; `giftCardRedeemCloud` settles both,
  // as it knows whether the caller still gets the answer.
  if (!('ok' in told) && told.json?.ok === true) {
    return { ok: true, balance: numberOf(told.json.balance), request_id: requestId }
  }
  // After a clear refusal nothing was taken, and the refund row goes. After an unclear answer it
  // stays, since the debit may have been made.
  endDebit(till, requestId, !isUnclear(told))
  return 'ok' in told ? told : byReason(told)
}

export async function vidangeDepositLookup(till: Till, ean: string): Answer<Deposit> {
  const query = new URLSearchParams({ ean: cleanCode(ean) })
  const told = await ask(till, { path: `/api/pos/vidange/deposit?${query}` })
  if ('ok' in told) return told
  const { json } = told
  if (json?.ok !== true) return byStatus(told)
  return {
    ok: true,
    product_id: String(json.product_id),
    name: String(json.name ?? ''),
    ean: String(json.ean ?? ''),
    deposit_price: numberOf(json.deposit_price),
  }
}

export async function codeResolveCloud(till: Till, code: string): Answer<{ ok: true; kind: string | null }> {
  const query = new URLSearchParams({ code: cleanCode(code) })
  const told = await ask(till, { path: `/api/pos/codes/resolve?${query}` })
  if ('ok' in told) return told
  if (told.json?.ok !== true) return byStatus(told)
  // A missing or empty kind becomes null, which is still an `ok` answer.
  return { ok: true, kind: told.json.kind ? String(told.json.kind) : null }
}

export async function couponValidateCloud(
  till: Till,
  { code, cart_total, items }: CouponCheck,
): Answer<{ ok: true; discount: number; no_discount_reason?: string }> {
  const company_id = till.settings.text('cloud.company_id')
  if (!company_id) return { ok: false, reason: 'no_company' }
  const told = await post(till, '/api/coupons/validate', {
    company_id,
    code: cleanCode(code),
    cart_total: numberOf(cart_total),
    items: Array.isArray(items) ? items : [],
  })
  if ('ok' in told) return told
  const { json } = told
  if (json?.ok !== true) return byReason(told)
  // A valid coupon may still give no discount; the key is left out altogether when no reason came.
  const why = json.no_discount_reason
  return {
    ok: true,
    discount: numberOf(json.discount_estimate),
    ...(why ? { no_discount_reason: String(why) } : {}),
  }
}
