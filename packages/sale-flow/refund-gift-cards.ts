import { hasBackOffice } from '@zoltpos/cloud-sync/line/connected'
import { isUploaded } from '@zoltpos/cloud-sync/receipts/receipt-upload'
import { type GiftHold, queueGiftHoldReleases } from '@zoltpos/cloud-sync/tenders/gift-holds'
import { queueRefunds } from '@zoltpos/cloud-sync/tenders/gift-refunds'
import {
  giftCardHoldCloud,
  giftCardLookupCloud,
  giftCardRedeemCloud,
} from '@zoltpos/cloud-sync/tenders/tenders'
import type { Db } from '@zoltpos/local-db/store'
import { r2 } from '@zoltpos/pos-core/money'
import { receiptById } from '@zoltpos/receipt/receipt-row'
import type { Till } from '@zoltpos/till/till'
import { type PreparedRefund, type TooMuch, withMoney } from './money-back'
import { asCharged, isOfNote, itemsOfSale } from './sold-items'

/** What a refund takes off the gift cards that it pays out. */
export interface CardsTakenBack {
  holds: GiftHold[]
  /** Where the back office can't reserve, it is taken at once. */
  debits: string[]
}

type CardRefusal = { ok: false; reason: 'gift_card_unknown' | 'gift_card_empty' | 'gift_card_used' }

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
    for (const { gift_card_code: code, qty, unit_price } of asCharged(receipt, itemsOfSale(db, receipt))) {
      if (!code) continue
      // Parts of a split bill each sold their share of it.
      const { price = 0, isKnown = true } = cards.get(code) ?? {}
      cards.set(code, { code, price: r2(price + qty * unit_price), isKnown: isKnown && uploaded === true })
    }
  }
  return [...cards.values()]
}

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

/** A sold gift card gives back what is still on it: the rest was spent. Nobody can say that without the back office. */
export async function worthOfCards(
  till: Till,
  refund: PreparedRefund,
  method?: string,
): Promise<PreparedRefund | CardRefusal | TooMuch> {
  // A till without a back office has sold a card that nobody can pay with.
  if (!hasBackOffice(till) && !isUploaded(till.db, refund.source)) return refund
  const lines: PreparedRefund['lines'] = []
  for (const line of refund.lines.filter(({ src }) => !isOfNote(src))) {
    const { gift_card_code: code } = line.src
    const card = code ? await giftCardLookupCloud(till, code, UNDOING_MS) : null
    if (card && !(card.ok && card.found)) return { ok: false, reason: 'gift_card_unknown' }
    lines.push(card?.ok ? { ...line, unitEff: Math.min(line.unitEff, card.available) } : line)
  }
  const isWorth = lines.reduce((sum, { qty, unitEff }) => sum + r2(qty * unitEff), 0) > 0
  return isWorth ? withMoney(till.db, refund.source, lines, method) : { ok: false, reason: 'gift_card_empty' }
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
