/*
 * Handles gift cards, credit notes, deposit vouchers and coupons for the tills. A sale can reserve
 * an amount with hold, and redeem later turns it into a debit; available subtracts the holds from
 * the balance, so two open sales can't reserve the same money. Debits are remembered by request
 * id, which is what refund looks for, and redeem runs through once under a key of that same id.
 */
import { randomInt } from 'node:crypto'
import { r2 } from '@zoltpos/pos-core/money'
import { type Ask, done, once, onceByKey, type Paths, refuse } from '../answers'

/** What a customer pays with instead of money. A credit note is a gift card of another kind. */
export interface GiftCard {
  code: string
  kind: 'gift' | 'credit'
  balance: number
  /** Reserved by sales that are still open, by hold. */
  held: Record<string, number>
  /** Taken off directly, by request, so that it can be given back. */
  debits: Record<string, number>
}

const cardOf = ({ shop, body, query }: Ask) =>
  shop.giftCards.find(({ code }) => code === (body.code ?? query.code))

/**
 * A sale passes its own hold as except, so that it isn't counted against itself: of a balance of
 * 50 with holds a: 20 and b: 10, 40 is free to a.
 */
const available = ({ balance, held }: GiftCard, except?: unknown) =>
  r2(Object.entries(held).reduce((left, [hold, amount]) => (hold === except ? left : left - amount), balance))

const tooLittle = (card: GiftCard) => ({
  status: 409,
  json: { ok: false, reason: 'insufficient_balance', available: available(card) },
})

export const tenderPaths: Paths = {
  'GET /api/pos/gift-cards/lookup': (ask) => {
    const card = cardOf(ask)
    if (!card) return { json: { ok: true, found: false, balance: 0 } }
    const { kind, balance } = card
    return { json: { ok: true, found: true, kind, balance, available: available(card) } }
  },
  'POST /api/pos/gift-cards/hold': (ask) => {
    const card = cardOf(ask)
    const amount = Number(ask.body.amount)
    if (!card) return refuse(404, 'not_found')
    if (available(card, ask.body.hold_id) < amount) return tooLittle(card)
    card.held[String(ask.body.hold_id)] = amount
    return { json: { ok: true, available: available(card) } }
  },
  'POST /api/pos/gift-cards/release': ({ shop, body }) => {
    // The request needs no card code: the id is removed from whichever card has it, and an unknown
    // one changes nothing.
    for (const { held } of shop.giftCards) delete held[String(body.hold_id)]
    return { json: done }
  },
  'POST /api/pos/gift-cards/redeem': (ask) => {
    const { shop, body } = ask
    const card = cardOf(ask)
    const amount = Number(body.amount)
    if (!card) return refuse(404, 'not_found')
    // A repeated request skips the check below, since its own first run has already lowered the
    // balance.
    const isNew = !Object.hasOwn(shop.received, `debit:${body.request_id}`)
    if (isNew && available(card, body.hold_id) < amount) return tooLittle(card)
    return once(shop, `debit:${body.request_id}`, () => {
      // Left in place, the hold would count a second time: after redeeming 20 of 50, only 10 would
      // be free instead of 30.
      delete card.held[String(body.hold_id)]
      card.debits[String(body.request_id)] = amount
      card.balance = r2(card.balance - amount)
      return { ok: true, balance: card.balance }
    })
  },
  'POST /api/pos/gift-cards/refund': ({ shop, body }) => {
    const request = String(body.request_id)
    const card = shop.giftCards.find(({ debits }) => Object.hasOwn(debits, request))
    if (!card) return refuse(404, 'not_found')
    card.balance = r2(card.balance + card.debits[request]!)
    // With the debit gone, a second refund of the request finds no card and gets 404.
    delete card.debits[request]
    return { json: done }
  },
  'POST /api/pos/gift-cards/issue': onceByKey(({ shop, body }) => {
    // Twelve random digits follow the 29, which makes the code longer than the seven digits of a
    // demo loyalty card.
    const code = `29${randomInt(10 ** 11, 10 ** 12)}`
    const balance = Number(body.amount)
    shop.giftCards.push({ code, kind: 'credit', balance, held: {}, debits: {} })
    return { json: { ok: true, code, balance } }
  }),
  'GET /api/pos/vidange/deposit': ({ shop, query }) => {
    const article = shop.products.find(({ barcode, deposit_price }) => deposit_price && barcode === query.ean)
    if (!article) return refuse(404, 'not_found')
    const { id, name, deposit_price } = article
    return { json: { ok: true, product_id: id, name, ean: query.ean, deposit_price } }
  },
  'POST /api/pos/vidange/redeem': onceByKey(({ shop, body }) => {
    const at = shop.depositVouchers.findIndex(({ code }) => code === body.code)
    if (at < 0) return refuse(404, 'not_found')
    const [voucher] = shop.depositVouchers.splice(at, 1)
    return { json: { ok: true, ...voucher } }
  }),
  'GET /api/pos/codes/resolve': (ask) => {
    const card = cardOf(ask)
    if (card) return { json: { ok: true, kind: card.kind === 'credit' ? 'credit' : 'gift_card' } }
    const isCoupon = Object.hasOwn(ask.shop.coupons, ask.query.code ?? '')
    return isCoupon ? { json: { ok: true, kind: 'coupon' } } : refuse(404, 'not_found')
  },
  'POST /api/coupons/validate': ({ shop, body }) => {
    // 10 per cent on a cart of 24.90 gives 2.49; a code with 0 per cent is refused like an unknown
    // one.
    const percent = shop.coupons[String(body.code)]
    if (!percent) return refuse(404, 'not_found')
    return { json: { ok: true, discount_estimate: r2((Number(body.cart_total) * percent) / 100) } }
  },
}
