/*
 * Maps channel names to the services that do the work for customers, loyalty, gift cards, coupons
 * and vouchers. The handlers close over the `till` they are built with and pass it on, so no state
 * is kept here. Beyond unpacking arguments, they open the write around a gift card hold for an
 * order and hand a credit note the step that puts returned goods on the shelf.
 */
import { addOrderGiftHold, type GiftHold, giftCardReleaseQueue } from '@zoltpos/cloud-sync/tenders/gift-holds'
import { giftCardRefundQueue } from '@zoltpos/cloud-sync/tenders/gift-refunds'
import { releaseOrderGiftHolds } from '@zoltpos/cloud-sync/tenders/shared-notes'
import {
  type CouponCheck,
  codeResolveCloud,
  couponValidateCloud,
  giftCardHoldCloud,
  giftCardLookupCloud,
  giftCardRedeemCloud,
  vidangeDepositLookup,
} from '@zoltpos/cloud-sync/tenders/tenders'
import { avoirIssue, redeemVidange, voucherBooked } from '@zoltpos/cloud-sync/tenders/vouchers'
import { isLoyaltyCard, lookupLoyaltyCard } from '@zoltpos/pos-services/customers/card'
import {
  type CustomerFilter,
  type CustomerPatch,
  createCustomer,
  deleteCustomer,
  getCustomer,
  listCustomers,
  type NewCustomer,
  refreshCustomers,
  updateCustomer,
} from '@zoltpos/pos-services/customers/customers'
import { type Erasure, eraseCustomer } from '@zoltpos/pos-services/customers/erase'
import { type Redemption, redeemPoints } from '@zoltpos/pos-services/customers/redeem'
import { putOnShelf, type ReturnedGoods } from '@zoltpos/pos-services/orders/bill/stock'
import type { Till } from '@zoltpos/till/till'

/**
 * One payload for debits and holds, which the handlers unpack into separate arguments.
 */
interface CardAmount {
  code: string
  amount: number
}

/**
 * The keys are the contract: the types of a channel follow from this object. No service runs until
 * a handler is called, which is why `listOf` can stand below. For `avoir:issue` the goods go back
 * on the shelf in a callback that gets its transaction from `avoirIssue`, so that service decides
 * whether and when stock moves; without `returned` the list is empty.
 */
export const customerChannels = (till: Till) => ({
  'db:customers:list': (filter?: CustomerFilter | null) => listCustomers(till, filter),
  'db:customers:refresh': (filter?: CustomerFilter | null) => refreshCustomers(till, filter),
  'db:customers:get': (id: string) => getCustomer(till, id),
  'db:customers:create': (customer: NewCustomer) => createCustomer(till, customer),
  'db:customers:update': (id: string, patch: CustomerPatch) => updateCustomer(till, id, patch),
  'db:customers:delete': (id: string) => deleteCustomer(till, id),
  'customers:erase': (erasure: Erasure) => eraseCustomer(till, erasure),

  'db:loyalty:redeem': (redemption: Redemption) => redeemPoints(till, redemption),
  'loyalty:is-card': (code: string) => isLoyaltyCard(till, code),
  'loyalty:lookup-card': (code: string) => lookupLoyaltyCard(till, code),

  'gift_cards:cloud-lookup': (code: string) => giftCardLookupCloud(till, code),
  'gift_cards:cloud-redeem': ({ code, amount }: CardAmount) => giftCardRedeemCloud(till, code, amount),
  'gift_cards:cloud-hold': ({ code, amount }: CardAmount) => giftCardHoldCloud(till, code, amount),
  'gift_cards:refund-queue': (requestIds: string[]) => giftCardRefundQueue(till, listOf(requestIds)),
  'gift_cards:release-queue': (holdIds: string[]) => giftCardReleaseQueue(till, listOf(holdIds)),
  'gift_cards:order-hold-add': (orderId: string, hold: GiftHold) => ({
    ok: till.db.write((tx) => addOrderGiftHold(tx, String(orderId), hold)),
  }),
  'gift_cards:order-holds-release': (orderId: string) => releaseOrderGiftHolds(till, String(orderId)),

  'avoir:issue': (amount: number, orderId?: string | null, returned: readonly ReturnedGoods[] = []) =>
    avoirIssue(till, amount, orderId, (tx) => putOnShelf(tx, returned)),
  'codes:resolve': (code: string) => codeResolveCloud(till, code),
  'coupons:validate-cloud': (coupon: CouponCheck) => couponValidateCloud(till, coupon),
  'vidange:redeem': (code: string, isBookedLater?: boolean) => redeemVidange(till, code, isBookedLater),
  /** A deposit voucher by its code, a credit note by the order whose goods came back. */
  'vouchers:booked': (subject: string, lineId?: string) => voucherBooked(till, subject, lineId),
  'vidange:deposit': (ean: string) => vidangeDepositLookup(till, ean),
})

/**
 * The `string[]` of the queue channels isn't checked when the program runs. Anything but an array
 * becomes an empty list, and `['a', 7]` becomes `['a', '7']`. Entries are turned into text but not
 * filtered, so a `null` inside a list comes out as `'null'`.
 */
const listOf = (value: unknown) => (Array.isArray(value) ? value.map(String) : [])
