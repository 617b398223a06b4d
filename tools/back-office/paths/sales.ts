/*
 * Takes in receipts and keeps stock, gift cards and points in step with them. The first upload of
 * an id moves all three; later ones only update the record. A void, sent by itself or as part of
 * an upload, puts stock and cards back through `undo`, and the stored `voided` keeps that from
 * happening twice. Closures, corrections and the other reports are filed under ids of their own.
 */
import { randomUUID } from 'node:crypto'
import { fieldsOf } from '@zoltpos/pos-core/fields'
import { numberOf, r2 } from '@zoltpos/pos-core/money'
import { type Answer, type Ask, done, keep, once, type Paths, refuse } from '../answers'
import { type Item, movePoints, type Shop } from '../shop'

const receipt = ({ shop, body, base }: Ask): Answer => {
  const id = body.local_receipt_id
  if (typeof id !== 'string' || !id) return refuse(400, 'missing_id')
  // What was stored before this upload decides the steps below, so it is read before the record is
  // replaced.
  const known = shop.receipts[id]
  // The PDF is filed apart from the record; an upload without one leaves the earlier paper in
  // place.
  const { pdf_base64, ...sent } = body
  if (typeof pdf_base64 === 'string') shop.papers[id] = pdf_base64
  // The first upload of a receipt may come after its void.
  const voided = sent.voided === true || known?.voided === true || Object.hasOwn(shop.received, `void:${id}`)
  // A sale already void on its first upload moves nothing, so there is nothing to take back later.
  if (!known && !voided) {
    moveStock(shop, sent, -1)
    sellGiftCards(shop, sent, 1)
  }
  // Doesn't look at `voided`: the till sends the points of a void as an adjustment, which needs
  // the earning as its counterpart.
  if (!known) earnPoints(shop, sent)
  // Takes back the stored version, since that is the one that was counted.
  if (known && !known.voided && voided) undo(shop, known)
  // The token stays the same over repeated uploads, so a link given out before still opens.
  const token = known?.token ?? randomUUID()
  // The last three come after `sent`, so the body can't replace them or revive a voided receipt.
  shop.receipts[id] = { ...known, ...sent, voided, id, token }
  return { json: { ok: true, token, url: `${base}/r/${token}` } }
}

/** One for each euro, less what was redeemed. Of what is refunded or voided the till tells by itself. */
function earnPoints(shop: Shop, { customer_id, total, is_refund, loyalty_redeem }: Record<string, unknown>) {
  // The tiny addition keeps a total of 2.9999999999999996 from counting as 2. A total of 12.80
  // with 5 points redeemed gives 12 - 5 = 7; the result may be negative.
  if (!is_refund) movePoints(shop, customer_id, Math.floor(numberOf(total) + 1e-9) - numberOf(loyalty_redeem))
}

/** Each part of a split bill comes with all lines of its order, and a total of its own. */
function paidShare({ items, total, integrity, promo_total, discount_total }: Record<string, unknown>) {
  if (!fieldsOf(integrity).split) return 1
  const goods = ((items as Item[]) ?? []).reduce(
    (sum, { qty, unit_price }) => sum + Number(qty) * Number(unit_price),
    0,
  )
  // Lines worth 40 with a discount of 10 make a bill of 30, so a part with a total of 15 has a
  // share of 0.5. A bill of nothing counts as paid in full, which avoids a division by zero.
  const bill = goods - numberOf(promo_total) - numberOf(discount_total)
  return bill > 0 ? Math.min(1, numberOf(total) / bill) : 1
}

/**
 * Stock is rounded to six decimals, so that shares such as a third don't leave a growing
 * remainder.
 */
const MILLION = 1_000_000

/** The back office counts the same stock as the tills, so that a pull doesn't bring back what was sold. */
function moveStock({ stock }: Shop, sent: Record<string, unknown>, sign: 1 | -1) {
  const share = paidShare(sent)
  for (const { product_id, qty } of (sent.items as Item[]) ?? []) {
    const level = stock.find((each) => each.product_id === product_id)
    if (!level) continue
    // The direction comes from `sign` and the refund flag alone, hence the absolute quantity.
    // Selling 2 at a share of 0.5 takes off 1; a refund turns the sign round.
    const moved = Math.abs(Number(qty)) * share * (sent.is_refund ? -sign : sign)
    level.qty = Math.round((level.qty + moved) * MILLION) / MILLION
  }
}

/** A card is worth what was paid for it: each part of a split bill adds its share. */
function sellGiftCards({ giftCards }: Shop, sent: Record<string, unknown>, sign: 1 | -1) {
  // The till has taken off the card what it paid out.
  if (sent.is_refund) return
  const share = paidShare(sent)
  for (const { gift_card_code: code, qty, unit_price } of (sent.items as Item[]) ?? []) {
    if (typeof code !== 'string') continue
    const paid = sign * Number(qty) * Number(unit_price) * share
    const card = giftCards.find((each) => each.code === code)
    // The first part of a split bill creates the card and the next ones add to it: two halves of a
    // 50 card give 25, then 50. Undoing subtracts the same way.
    if (card) card.balance = r2(card.balance + paid)
    else giftCards.push({ code, kind: 'gift', balance: r2(paid), held: {}, debits: {} })
  }
}

/**
 * Signs are the reverse of those in `receipt`; points are left alone.
 */
function undo(shop: Shop, sold: Record<string, unknown>) {
  moveStock(shop, sold, 1)
  sellGiftCards(shop, sold, -1)
}

export const salesPaths: Paths = {
  'GET /r/:token': ({ shop, params: [token] }) => {
    const found = Object.values(shop.receipts).find((each) => each.token === token)
    const paper = found && shop.papers[found.id]
    if (paper) return { pdf: Buffer.from(paper, 'base64') }
    return found ? { json: found } : refuse(404, 'not_found')
  },
  'POST /api/pos/receipts/upload': receipt,
  'POST /api/pos/receipts/void': ({ shop, body }) => {
    const id = String(body.local_receipt_id)
    const found = shop.receipts[id]
    // Has to come before the record is marked, and only for one not yet void, or stock would come
    // back twice. For an unknown receipt a note is left, which `receipt` looks for when the upload
    // arrives.
    if (found && !found.voided) undo(shop, found)
    if (found) shop.receipts[id] = { ...found, voided: true, void_reason: body.reason }
    else shop.received[`void:${id}`] = body
    return { json: { ok: true, found: !!found } }
  },
  'POST /api/pos/receipts/email': ({ shop, body, headers }) => {
    const to = String(body.to)
    if (!/^\S+@\S+\.\S+$/.test(to)) return refuse(400, 'invalid_email')
    // Only whether there was a PDF is kept, not the PDF itself.
    const { pdf_base64, ...email } = body
    // Without a key each call counts as an email of its own.
    const key = headers['idempotency-key'] ?? randomUUID()
    once(shop, `email:${key}`, () => ({ ...email, pdf: typeof pdf_base64 === 'string' }))
    return { json: { ok: true, delivered: true } }
  },
  'POST /api/pos/receipts/payment-correction': keep('correction', ({ correction_id }) => correction_id),
  'POST /api/pos/closure': keep('closure', ({ id }) => id),
  'GET /api/pos/z-auto': () => ({ json: { ok: true, enabled: true, time: '23:59' } }),
  'POST /api/pos/z-auto/event': keep('z-auto', ({ z_id }) => z_id),
  'POST /api/pos/item-cancellation': keep('cancelled line', ({ id }) => id),
  'POST /api/pos/cancelled-ticket': keep('cancelled ticket', ({ id }) => id),
  'POST /api/pos/cash-movement': keep('cash movement', ({ id }) => id),
  'POST /api/pos/activity': ({ shop, body }) => {
    // Each event has its own key, so batches may overlap.
    for (const event of (body.events as Item[]) ?? []) once(shop, `activity:${event.id}`, () => event)
    return { json: done }
  },
  'POST /api/pos/integrity/events': ({ shop, body }) => {
    for (const event of (body.events as Item[]) ?? []) once(shop, `integrity:${event.id}`, () => event)
    return { json: done }
  },
}
