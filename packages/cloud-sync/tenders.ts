/*
 * Gives the types for questions about gift cards, credit notes, coupons and deposits, with an
 * async function for each. Most answers are either the wanted record or a TenderRefusal, told
 * apart by `ok`. The functions throw at once, which reaches the caller as a rejected promise and
 * not as a refusal.
 */
import type { Till } from '@zoltpos/till/till'

/** `reason`: "no_pos_token", "net", "http_" and a status, or what the back office answered. */
export interface TenderRefusal {
  ok: false
  reason: string
}

export interface GiftCard {
  ok: true
  /**
   * Goes with `ok` true either way: a card that doesn't exist is an answer, not a refusal.
   */
  found: boolean
  balance: number
  /** What no other sale holds. */
  available: number
  expired: boolean
  expires_at?: string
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

/**
 * Here `ok` may be false in the answer itself, and `reason` is optional, so a false `ok` doesn't
 * promise a reason as TenderRefusal does.
 */
export interface Vidange {
  ok: boolean
  amount?: number
  message?: string
  reason?: string
}

export interface Deposit {
  ok: true
  product_id: string
  name: string
  ean: string
  deposit_price: number
}

/**
 * Check `ok` before reading other fields; a refusal has none of them.
 */
type Answer<T> = Promise<T | TenderRefusal>

export async function giftCardLookupCloud(_till: Till, _code: string): Answer<GiftCard> {
  throw new Error('not built: giftCardLookupCloud')
}

/**
 * A refusal may also carry `available`, but a plain TenderRefusal fits the type too, so the field
 * can be absent.
 */
export async function giftCardHoldCloud(
  _till: Till,
  _code: string,
  _amount: number,
  _holdId?: string,
): Answer<{ ok: true; hold_id: string; available: number } | (TenderRefusal & { available?: number })> {
  throw new Error('not built: giftCardHoldCloud')
}

export async function giftCardRedeemCloud(
  _till: Till,
  _code: string,
  _amount: number,
  _requestId?: string,
): Answer<{ ok: true; balance: number; request_id: string }> {
  throw new Error('not built: giftCardRedeemCloud')
}

/**
 * Has no TenderRefusal in its type: the two counts come with a false `ok` as well.
 */
export async function giftCardRefundQueue(
  _till: Till,
  _requestIds: unknown[],
): Promise<{ ok: boolean; queued: number; refunded: number }> {
  throw new Error('not built: giftCardRefundQueue')
}

export async function avoirIssue(
  _till: Till,
  _amount: number,
): Answer<{ ok: true; code: string; balance: number }> {
  throw new Error('not built: avoirIssue')
}

export async function redeemVidange(_till: Till, _code: string): Answer<Vidange> {
  throw new Error('not built: redeemVidange')
}

export async function vidangeDepositLookup(_till: Till, _ean: string): Answer<Deposit> {
  throw new Error('not built: vidangeDepositLookup')
}

export async function codeResolveCloud(_till: Till, _code: string): Answer<{ ok: true; kind?: string }> {
  throw new Error('not built: codeResolveCloud')
}

export async function couponValidateCloud(
  _till: Till,
  _coupon: CouponCheck,
): Answer<{ ok: true; discount: number; no_discount_reason?: string }> {
  throw new Error('not built: couponValidateCloud')
}
