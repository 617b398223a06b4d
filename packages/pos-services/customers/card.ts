/*
 * Tells whether a code looks like a card of the shop, and finds the active customer who holds one.
 * The two answers are independent: a code can fit the prefix and belong to nobody.
 */
import { HOLDS_CARD } from '@zoltpos/cloud-sync/people/snapshot-people'
import { isReservedCode } from '@zoltpos/pos-core/reserved-codes'
import type { Till } from '@zoltpos/till/till'
import { soldUnder } from '../catalogue/products'
import type { Customer } from './customers'

const clean = (code: unknown) => String(code ?? '').trim()

/** Gift cards, vouchers, held tickets and articles may begin like a card of the shop, and are none. */
export function isLoyaltyCard({ db, settings }: Till, code: string) {
  const prefix = settings.text('loyalty.card_prefix', '29').trim()
  const reserved = isReservedCode(code)
  // Every text starts with an empty prefix, so a blank setting has to mean that nothing is a card.
  const isCard = !reserved && prefix !== '' && clean(code).startsWith(prefix)
  return { isCard: isCard && !soldUnder(db, clean(code)), prefix, reserved }
}

export function lookupLoyaltyCard({ db }: Till, code: string) {
  const card = clean(code)
  // A blank code skips the query and finds nobody.
  const customer = card
    ? (db.prepare<Customer>(`SELECT * FROM customers WHERE ${HOLDS_CARD} AND active = 1`).get(card) ?? null)
    : null
  return { found: customer !== null, card, customer }
}
