/*
 * Changes what is on an order, who it is for and where it is served, with choices left to chance.
 * The id of an order whose bill may change goes into `edited`, mostly before the call, so a
 * refused change counts too. Credit notes and deposit vouchers go in steps: reserve the value, add
 * a negative line, then tie the two together. Issued codes are remembered in `cards`, `notes` and
 * `deposits`. Parking moves the dishes of an untouched order to a hold, and resuming puts them on
 * a new order.
 */
import { lineFields } from '@zoltpos/pos-core/line-fields'
import { r2 } from '@zoltpos/pos-core/money'
import { look } from './bills'
import { type Evening, NOTE } from './testing'

// What somebody at a till does about goods and tables, on an evening of which nobody knows how it goes.

export async function addGoods({ call, pick, below, edited, ofTrade }: Evening, id: string) {
  edited.add(id)
  // Four of the ten entries come from `ofTrade`, which is asked anew for each of them.
  const goods = pick<Record<string, unknown>>(
    ...[ofTrade(), ofTrade(), ofTrade(), ofTrade()],
    { product_id: 'pizza', product_name: 'Pizza', unit_price: 9.99, vat_rate: 12, qty: 1 + below(3) },
    { product_id: 'beer', product_name: 'Free beer', unit_price: 0, vat_rate: 21, qty: 1 },
    {
      product_id: 'pizza',
      product_name: 'Pizza from the kiosk',
      unit_price: 9.45,
      vat_rate: 12,
      qty: 1 + below(2),
      origin: { source: 'kiosk', kiosk: '1' },
    },
    { product_name: 'Lunch', combo_id: 'lunch', unit_price: 12.5, vat_rate: 12, qty: 1 + below(3) },
    { product_name: 'VIDANGE Cola', bottles: 'returned', unit_price: -0.3, vat_rate: 0, qty: 1 + below(4) },
    {
      product_id: 'shirt',
      product_name: 'Shirt · L',
      unit_price: 20,
      vat_rate: 21,
      qty: 2,
      variant_id: 'shirt-l',
    },
  )
  // The add is started, but awaited only after the stock has been taken, so the goods are claimed
  // while the line is still being added. If the line is refused, the stock is released. Both calls
  // use 2 because the shirt above has a quantity of 2.
  const adding = call['db:order-items:add']({ order_id: id, ...goods } as never)
  if (goods.variant_id) call['db:variants:consume']('shirt-l', 2)
  const added = await adding
  if (added.ok === false && goods.variant_id) call['db:variants:release']('shirt-l', 2)
  // Only a combo gets an extra, which needs the id of the combo's line as its parent.
  if (!added.id || !goods.combo_id) return added
  const cheese = { product_name: 'Extra cheese', unit_price: 1.15, vat_rate: 12, parent_item_id: added.id }
  return call['db:order-items:add']({ order_id: id, ...cheese })
}

/** A credit note that may be worth more than the bill needs in the end. It is scanned again for the next dishes. */
export async function redeemNote({ call, below, office, edited, notes }: Evening, id: string) {
  edited.add(id)
  const amount = r2(1 + below(2000) / 100)
  const onBill = call['db:orders:get'](id).items.map(({ credit_note }) => credit_note)
  // A line carries just the last six characters of a code, so a note that is already on the order
  // is found by comparing those.
  const known = [...notes].find((code) => onBill.includes(code.slice(-6)))
  // The length of the list makes a new code: with 3 cards known it is 29100000003, and its line
  // shows 000003. Adding the note to the list gives the next one another number.
  const code = known ?? `29${String(1e8 + office.giftCards.length)}`
  if (!known) office.giftCards.push({ code, kind: 'credit', balance: NOTE, held: {}, debits: {} })
  const hold = await call['gift_cards:cloud-hold']({ code, amount })
  if (!hold.ok) return hold
  const { hold_id } = hold
  const line = await call['db:order-items:add']({
    order_id: id,
    product_name: `CREDIT VOUCHER ${code.slice(-6)}`,
    credit_note: code.slice(-6),
    unit_price: -amount,
    vat_rate: 0,
  })
  // The hold is booked on the order only once the line exists, since a line without an id ends the
  // condition early. If either step is refused, the hold is released.
  if (!line.id || !call['gift_cards:order-hold-add'](id, { hold_id, code, amount }).ok)
    return call['gift_cards:release-queue']([hold_id])
  notes.add(code)
  return line
}

/** Sold cards are paid with, too, once the back office has heard of them. */
export function sellGiftCard({ call, pick, cards, edited }: Evening, id: string) {
  edited.add(id)
  // With 2 cards sold the code is 281000002. It is remembered before the line is added, so the
  // next card gets another code even if this line is refused.
  const code = `28${1e6 + cards.length}`
  cards.push(code)
  const unit_price = pick(10, 25)
  const card = { product_name: `Gift card ${code}`, gift_card_code: code, unit_price, vat_rate: 0 }
  return call['db:order-items:add']({ order_id: id, ...card })
}

/** One of a few deposit vouchers, which customers try again and again. */
export async function redeemDeposit({ call, pick, edited, deposits }: Evening, id: string) {
  edited.add(id)
  const code = pick('VD1', 'VD2', 'VD3')
  // The voucher has to be accepted before a line is made, as the answer holds its amount. That
  // amount is booked as a negative price.
  const answer = await call['vidange:redeem'](code, true)
  if (!answer.ok) return answer
  const line = await call['db:order-items:add']({
    order_id: id,
    product_name: 'VIDANGE',
    bottles: 'voucher',
    unit_price: -answer.amount!,
    vat_rate: 0,
  })
  if (!line.id) return line
  deposits.push([code, line.id])
  // A voucher that can't be tied to its line loses the line again, so the bill gives no credit for
  // it.
  return call['vouchers:booked'](code, line.id).ok || call['db:order-items:remove'](line.id)
}

function lineOfOrder({ call, pick, edited }: Evening, id: string) {
  // Gives undefined for an order without lines, so callers check before they use the line. The
  // order is marked as edited even then.
  edited.add(id)
  return pick(...call['db:orders:get'](id).items)
}

export function changeQty(evening: Evening, id: string) {
  const line = lineOfOrder(evening, id)
  // Left alone are free and negative lines, gift cards, and quantities that aren't whole, such as
  // a weight of 0.25.
  return (
    line &&
    line.unit_price > 0 &&
    !line.gift_card_code &&
    Number.isInteger(line.qty) &&
    evening.call['db:order-items:update'](line.id, { qty: 1 + evening.below(4) })
  )
}

export const removeLine = (evening: Evening, id: string) =>
  evening.call['db:order-items:remove'](lineOfOrder(evening, id)?.id ?? '')

export function discountLine(evening: Evening, id: string) {
  const { call, pick } = evening
  const line = lineOfOrder(evening, id)
  return (
    line &&
    call['db:order-items:update'](line.id, {
      discount_type: pick('percent', 'amount'),
      discount_value: pick(5, 33),
    })
  )
}

/** After somebody has paid a share of it, a dish only gets dearer: the others would eat for that money. */
export function changePrice(evening: Evening, id: string) {
  const { call, pick } = evening
  const line = lineOfOrder(evening, id)
  if (!line || line.unit_price < 0 || line.gift_card_code) return
  // Once something is paid, 9.99 becomes 11.49. Before that the price may also fall, even to 0.
  const unit_price = call['db:orders:get'](id).paid_amount ? r2(line.unit_price + 1.5) : pick(0, 3.33, 12)
  return call['db:order-items:update'](line.id, { unit_price })
}

export function redeemCoupon({ call, pick, below, edited }: Evening, id: string) {
  edited.add(id)
  return call['db:orders:set-coupon'](id, pick(null, { code: 'SUMMER', euros: r2(0.5 + below(800) / 100) }))
}

/** To take away, or to stay after all: some dishes have another VAT rate. */
export function serveElsewhere({ call, pick, edited }: Evening, id: string) {
  edited.add(id)
  return call['db:orders:update'](id, { price_list: pick(1, 2) })
}

export function discountOrder({ call, pick, edited }: Evening, id: string) {
  edited.add(id)
  const discount_type = pick<'percent' | 'fixed'>('percent', 'fixed')
  return call['db:orders:update'](id, { discount_type, discount_value: pick(0, 3, 10) })
}

export function changeCustomer({ call, pick, edited }: Evening, id: string) {
  edited.add(id)
  return call['db:orders:update'](id, { customer_id: pick('cem', 'dan', null) })
}

export async function redeemPoints(evening: Evening, id: string) {
  const { call, below } = evening
  // Awaited so that the points are asked for after the customer has changed, which may also mean
  // that the order has none.
  await changeCustomer(evening, id)
  return call['db:loyalty:redeem']({ order_id: id, points: 20 + below(100) })
}

/** The others' dishes may join a bill that is being paid. */
async function joined({ edited }: Evening, moving: ReturnType<Evening['call']['tables:merge']>) {
  const moved = await moving
  // Only a merge puts dishes on an order that was there before; the order that receives them is
  // the one marked.
  if (moved.ok && moved.mode === 'merged') edited.add(moved.targetOrderId)
  return moved
}

export const TABLES = ['t4', 't5', 't6']

export const mergeTables = (evening: Evening) => {
  const { call, pick } = evening
  // The two tables are drawn independently, so a table may be asked to merge with itself.
  return joined(evening, call['tables:merge']([pick(...TABLES)], pick(...TABLES), 'ada'))
}

export const moveTable = (evening: Evening) => {
  const { call, pick } = evening
  return joined(evening, call['tables:transfer'](pick(...TABLES), pick(...TABLES), 'ada'))
}

export async function park(evening: Evening, id: string) {
  const { call } = evening
  const { order, bill, waiting } = look(evening, id)
  // Only an order without payments, waiting money or a discount is parked.
  if (bill.paid > 0 || waiting.length || !order.items.length || order.discount_value || order.prepaid_total)
    return
  // Negative lines, such as credit notes and returned bottles, don't go to the hold.
  const held = order.items.filter(({ unit_price }) => unit_price >= 0)
  const made = await call['hold:create']({
    items: held.map((line) => ({ ...lineFields(line), in_kitchen: line.status !== 'pending' })),
    total: bill.total,
  })
  if (!made.ok) return
  // The hold is made first, so the dishes are kept somewhere before their order goes. If the order
  // can't be deleted, the hold is used up, or the same dishes would exist twice.
  const ended = await call['db:orders:delete'](id, 'ada', made.code)
  if (!ended.ok) await call['hold:consume'](made.code)
  return ended
}

export async function resume({ call }: Evening) {
  const [hold] = call['hold:list']()
  const found = hold && (await call['hold:lookup'](hold.code))
  if (!found?.ok) return
  // Used up before the new order is filled, so that the same hold isn't resumed a second time.
  await call['hold:consume'](hold!.code)
  const { id } = call['db:orders:create']({ type: 'counter' })
  // `in_kitchen` and `dish` are taken off, so they aren't passed on with the line; the first
  // decides the status instead. Lines are added one after another, and stock is taken while each
  // add is still under way.
  for (const { in_kitchen, dish, ...line } of found.items) {
    const adding = call['db:order-items:add']({
      ...line,
      order_id: id,
      status: in_kitchen ? 'served' : 'pending',
    })
    if (line.variant_id) call['db:variants:consume'](line.variant_id, line.qty)
    await adding
  }
  return { ok: true }
}
