import { type GiftHold, queueGiftHoldReleases } from '@zoltpos/cloud-sync/tenders/gift-holds'
import { queueRefunds } from '@zoltpos/cloud-sync/tenders/gift-refunds'
import {
  giftCardHoldCloud,
  giftCardLookupCloud,
  giftCardRedeemCloud,
} from '@zoltpos/cloud-sync/tenders/tenders'
import type { Db } from '@zoltpos/local-db/store'
import { r2 } from '@zoltpos/pos-core/money'
import type { Till } from '@zoltpos/till/till'
import type { PreparedRefund } from './prepare-refund'

/** What a refund takes off the gift cards that it pays out. */
export interface CardsTakenBack {
  holds: GiftHold[]
  /** Where the back office can't reserve, it is taken at once. */
  debits: string[]
}

type CardRefusal = { ok: false; reason: 'gift_card_unknown' | 'gift_card_empty' }

export const sellsGiftCards = ({ lines }: PreparedRefund) => lines.some(({ src }) => src.gift_card_code)

interface SoldCard {
  code: string
  price: number
}

export const soldCards = (db: Db, orderId: string): SoldCard[] =>
  db
    .prepare<SoldCard>(
      `SELECT gift_card_code AS code, qty * unit_price AS price FROM order_items
       WHERE order_id = ? AND gift_card_code IS NOT NULL`,
    )
    .all(orderId)

/** Whoever takes back the ticket of a card that was used since pays for it twice. Unknown cards are new. */
export async function isAnyUsed(till: Till, sold: readonly SoldCard[]): Promise<boolean> {
  for (const { code, price } of sold) {
    const card = await giftCardLookupCloud(till, code)
    if (card.ok && card.found && r2(card.available) < r2(price)) return true
  }
  return false
}

/** A sold gift card gives back what is still on it: the rest was spent. Nobody can say that without the back office. */
export async function worthOfCards(
  till: Till,
  refund: PreparedRefund,
): Promise<PreparedRefund | CardRefusal> {
  // A till without a back office has sold a card that nobody can pay with.
  if (!till.cloud.token()) return refund
  const lines: PreparedRefund['lines'] = []
  for (const line of refund.lines) {
    const { gift_card_code: code } = line.src
    const card = code ? await giftCardLookupCloud(till, code) : null
    if (card && !(card.ok && card.found)) return { ok: false, reason: 'gift_card_unknown' }
    lines.push(card?.ok ? { ...line, unitEff: Math.min(line.unitEff, card.available) } : line)
  }
  const total = r2(lines.reduce((sum, { qty, unitEff }) => sum + r2(qty * unitEff), 0))
  return total > 0 ? { ...refund, lines, total } : { ok: false, reason: 'gift_card_empty' }
}

/** Before anybody gets money: nobody can spend it meanwhile. */
export async function reserveCards(
  till: Till,
  { lines }: PreparedRefund,
): Promise<{ ok: true; cards: CardsTakenBack } | CardRefusal> {
  const cards: CardsTakenBack = { holds: [], debits: [] }
  for (const { src, qty, unitEff } of till.cloud.token() ? lines : []) {
    const [code, amount] = [src.gift_card_code, r2(qty * unitEff)]
    if (!code || amount <= 0) continue
    const held = await giftCardHoldCloud(till, code, amount)
    if (held.ok) {
      cards.holds.push({ hold_id: held.hold_id, code, amount })
      continue
    }
    const taken = held.reason === 'holds_unavailable' ? await giftCardRedeemCloud(till, code, amount) : null
    if (!taken?.ok) {
      giveCardsBack(till, cards)
      return { ok: false, reason: 'gift_card_unknown' }
    }
    cards.debits.push(taken.request_id)
  }
  return { ok: true, cards }
}

/** Nothing was paid out after all. */
export function giveCardsBack({ db, cloud }: Till, { holds, debits }: CardsTakenBack) {
  db.write((tx) => {
    queueGiftHoldReleases(
      tx,
      holds.map(({ hold_id }) => hold_id),
    )
    queueRefunds(tx, debits)
  })
  cloud.flush('giftHolds')
  cloud.flush('giftRefunds')
}
