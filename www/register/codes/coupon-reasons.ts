/*
 * Picks the text for a coupon that gives nothing. An accepted coupon without a discount and a
 * refused one have separate tables, and a reason that the table doesn't know ends in a general
 * text.
 */
import type { TextKey } from '../../shell/i18n/keys'

/** What the cloud says of a coupon. */
export interface CouponAnswer {
  ok?: boolean
  no_discount_reason?: string | null
  reason?: string | null
}

const NO_DISCOUNT: Record<string, TextKey> = {
  no_promotion: 'pos.coupon_no_promotion',
  promotion_inactive: 'pos.coupon_promotion_inactive',
  promotion_not_started: 'pos.coupon_promotion_not_started',
  promotion_expired: 'pos.coupon_promotion_expired',
  no_matching_items: 'pos.coupon_no_matching_items',
}

const REFUSED: Record<string, TextKey> = {
  exhausted: 'pos.coupon_exhausted',
  expired: 'pos.coupon_expired',
  not_started: 'pos.coupon_not_started',
  condition_not_met: 'pos.coupon_condition',
  auto_promotion: 'pos.coupon_auto_promotion',
  net: 'cloud_check.offline',
  no_company: 'cloud_check.offline',
  no_pos_token: 'cloud_check.offline',
}

/**
 * Reasons come from outside, and a plain index would also find inherited names such as
 * "constructor".
 */
const lookUp = (table: Record<string, TextKey>, reason: string) =>
  Object.hasOwn(table, reason) ? table[reason] : undefined

/** Why a coupon gives nothing; the text may take the answer's reason as `code`. */
export function couponReasonKey(answer: CouponAnswer): TextKey {
  if (answer.ok) return lookUp(NO_DISCOUNT, answer.no_discount_reason ?? '') ?? 'pos.coupon_no_discount'
  const reason = answer.reason ?? ''
  // Reasons that begin with "http_", such as "http_500", share one text about the server.
  return (
    lookUp(REFUSED, reason) ?? (reason.startsWith('http_') ? 'pos.coupon_server_err' : 'pos.coupon_invalid')
  )
}
