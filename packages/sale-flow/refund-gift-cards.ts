import { hasBackOffice } from '@zoltpos/cloud-sync/line/connected'
import { isUploaded } from '@zoltpos/cloud-sync/receipts/receipt-upload'
import { type GiftHold, holdIdsOf, queueGiftHoldReleases } from '@zoltpos/cloud-sync/tenders/gift-holds'
import { queueRefunds } from '@zoltpos/cloud-sync/tenders/gift-refunds'
import {
  giftCardHoldCloud,
  giftCardLookupCloud,
  giftCardRedeemCloud,
} from '@zoltpos/cloud-sync/tenders/tenders'
import type { Db, Tx } from '@zoltpos/local-db/store'
import { isCreditNote } from '@zoltpos/pos-core/cart-lines'
import { r2 } from '@zoltpos/pos-core/money'
import { type ReceiptRow, receiptById } from '@zoltpos/receipt/receipt-row'
import type { Till } from '@zoltpos/till/till'
import { itemsOfSale, unitsOf } from './items-of-sale'
import { type PreparedRefund, type TooMuch, withMoney } from './ways-back'

/** What a refund takes off the gift cards that it pays out. */
export interface CardsTakenBack {
  holds: GiftHold[]
  /** Where the back office can't reserve, it is taken at once. */
  debits: string[]
}

type CardRefusal = { ok: false; reason: 'gift_card_unknown' | 'gift_card_empty' | 'gift_card_used' }

type CardLeft = Pick<GiftHold, 'code' | 'amount'>

/** A back office that is well may take its time: without an answer nothing can be undone. */
const UNDOING_MS = 10_000

export const sellsGiftCards = ({ lines }: PreparedRefund) => lines.some(({ src }) => src.gift_card_code)

interface SoldCard {
  code: string
  price: number
  /** Not while its receipt may still be on its way there. */
  isKnown: boolean
}

/** The gift cards of these sales that somebody may have used since: the back office has them, or may have. */
export function cardsInUse(db: Db, receiptIds: readonly string[]): SoldCard[] {
  const cards = new Map<string, SoldCard>()
  for (const id of receiptIds) {
    const receipt = receiptById(db, id)
    const uploaded = receipt && isUploaded(db, receipt)
    if (!uploaded) continue
    for (const [code, loaded] of cardsLoaded(db, receipt)) {
      const { price = 0, isKnown = true } = cards.get(code) ?? {}
      cards.set(code, { code, price: r2(price + loaded), isKnown: isKnown && uploaded === true })
    }
  }
  return [...cards.values()]
}

/** What a sale put on gift cards, whatever was taken off its bill. Parts of a split bill each sold their share of one. */
const cardsLoaded = (db: Db, sale: ReceiptRow): Map<string, number> =>
  new Map(
    itemsOfSale(db, sale).flatMap((line) =>
      line.gift_card_code ? [[line.gift_card_code, r2(unitsOf(sale, line) * line.unit_price)]] : [],
    ),
  )

/** Whoever takes back the ticket of a card that was used since pays for it twice. */
export async function refusalOfCards(till: Till, cards: readonly SoldCard[]): Promise<CardRefusal | null> {
  const reasons = await Promise.all(
    cards.map(async ({ code, price, isKnown }) => {
      const card = await giftCardLookupCloud(till, code, UNDOING_MS)
      if (!card.ok || !(card.found || isKnown)) return 'gift_card_unknown'
      return card.found && r2(card.available) < price ? 'gift_card_used' : null
    }),
  )
  const reason = reasons.find((each) => each === 'gift_card_used') ?? reasons.find(Boolean)
  return reason ? { ok: false, reason } : null
}

/**
 * A sold gift card gives back what is still on it, at what that had cost: the rest was spent. Nobody can say that without the
 * back office.
 */
export async function worthOfCards(
  till: Till,
  refund: PreparedRefund,
  method?: string,
): Promise<(PreparedRefund & { leftOnCards?: CardLeft[] }) | CardRefusal | TooMuch> {
  // A till without a back office has sold a card that nobody can pay with.
  if (!hasBackOffice(till) && !isUploaded(till.db, refund.source)) return refund
  const loaded = cardsLoaded(till.db, refund.source)
  const leftOnCards: CardLeft[] = []
  const lines: PreparedRefund['lines'] = []
  for (const line of refund.lines.filter(({ src }) => !isCreditNote(src))) {
    const { gift_card_code: code } = line.src
    if (!code) {
      lines.push(line)
      continue
    }
    const card = await giftCardLookupCloud(till, code, UNDOING_MS)
    if (!(card.ok && card.found)) return { ok: false, reason: 'gift_card_unknown' }
    const all = loaded.get(code) ?? 0
    const amount = r2(Math.min(all, card.available))
    leftOnCards.push({ code, amount })
    lines.push({ ...line, unitEff: r2((line.unitEff * amount) / (all || 1)) })
  }
  const isWorth = lines.reduce((sum, { qty, unitEff }) => sum + r2(qty * unitEff), 0) > 0
  if (!isWorth) return { ok: false, reason: 'gift_card_empty' }
  const worth = withMoney(till.db, refund.source, lines, method)
  return worth.ok ? { ...worth, leftOnCards } : worth
}

/** Before anybody gets money: nobody can spend it meanwhile. */
export async function reserveCards(
  till: Till,
  left: readonly CardLeft[],
): Promise<{ ok: true; cards: CardsTakenBack } | CardRefusal> {
  const cards: CardsTakenBack = { holds: [], debits: [] }
  for (const { code, amount } of left) {
    if (amount <= 0) continue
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
export function giveCardsBack({ db, cloud }: Till, cards: CardsTakenBack) {
  db.write((tx) => queueCardsBack(tx, cards))
  cloud.flush('giftHolds')
  cloud.flush('giftRefunds')
}

export function queueCardsBack(tx: Tx, { holds, debits }: CardsTakenBack) {
  queueGiftHoldReleases(tx, holdIdsOf(holds))
  queueRefunds(tx, debits)
}
