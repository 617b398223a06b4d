/*
 * Invents orders from guests and puts them into the shop's lists, one list for each source.
 * `placeOrder` fills a random basket, adds up its total and lets the source's entry in `ORDERS`
 * give the order the fields of that list. `startGuests` does the same on a timer, through the
 * `change` function it is given, so the caller decides what goes with an edit, such as saving.
 */
import { randomUUID } from 'node:crypto'
import { type PriceChange, priceEffective } from '@zoltpos/cloud-sync/catalogue/service-prices'
import { localStamp } from '@zoltpos/pos-core/time'
import { stamp } from './answers'
import type { Item, Shop } from './shop'

/** Where guests order from when they aren't at the till. */
export const GUEST_SOURCES = ['selforder', 'online', 'kiosk', 'delivery'] as const
type GuestSource = (typeof GUEST_SOURCES)[number]

/**
 * Needs at least one item; an empty list gives undefined despite the type.
 */
const pick = <T>(list: readonly T[]) => list[Math.floor(Math.random() * list.length)]!
const MINUTE = 60_000
/**
 * Rounds to whole cents: 3 * 1.1 is 3.3000000000000003 in floating point and becomes 3.3.
 */
const euros = (amount: number) => Math.round(amount * 100) / 100

interface Ordered {
  product_id: string
  name: string
  qty: number
  unit_price: number
  vat_rate: number
}

function basket(shop: Shop, source: GuestSource): Ordered[] {
  // Leaves out dishes without a price and those switched off; a dish with no `active` field counts
  // as on.
  const dishes = shop.products.filter(({ price, active }) => Number(price) > 0 && active !== 0)
  // Draws two to four times, but the set drops repeats, so a basket may hold a single dish.
  const chosen = new Set(Array.from({ length: 2 + Math.floor(Math.random() * 3) }, () => pick(dishes)))
  return [...chosen].map((dish) => ({
    product_id: dish.id,
    name: String(dish.name),
    qty: pick([1, 1, 2]),
    unit_price: source === 'online' ? pickupPrice(shop, dish) : Number(dish.price),
    vat_rate: Number(dish.vat_rate ?? 10),
  }))
}

/** The pickup page shows what the till will charge. */
function pickupPrice({ productPrices, pricingRules }: Shop, { id, category_id, price }: Item): number {
  // The first match wins, so prices set for products go before the general rules. A change that
  // names a product is compared by product, any other by category.
  const change = [...productPrices, ...pricingRules].find(
    (each) =>
      each.service_type === 'takeaway' &&
      (each.product_id ? each.product_id === id : each.category_id === category_id),
  )
  return change ? priceEffective(Number(price), change as unknown as PriceChange) : Number(price)
}

/**
 * With null twice among four, about half of the orders carry no note.
 */
const NOTES = [null, null, 'Senza cipolla, per favore', 'Ben cotta']

const ORDERS: Record<GuestSource, (shop: Shop, items: Ordered[], total: number, number: number) => Item> = {
  selforder({ floor }, items, total) {
    const table = pick(floor.tables)
    const note = pick(NOTES)
    return {
      id: randomUUID(),
      table_id: table.id,
      table_name: table.name,
      created_at: stamp(),
      items,
      note,
      total,
    }
  },
  online({ customers }, items, total) {
    const guest = pick(customers)
    return {
      id: randomUUID(),
      status: 'pending',
      customer_name: guest.full_name,
      customer_phone: '+39 055 123 456',
      pickup_at: localStamp(Date.now() + pick([30, 45, 60]) * MINUTE),
      items,
      note: pick(NOTES),
      total,
    }
  },
  // A kiosk order is already paid, so `paid_amount` is the total. Number 45 gives order 145 and,
  // if a tracker is drawn, tracker 6; trackers run from 1 to 20.
  kiosk: (_, items, total, number) => ({
    id: randomUUID(),
    order_number: 100 + number,
    tracker: pick([null, String(1 + (number % 20))]),
    service: pick(['dine_in', 'takeaway']),
    kiosk_number: 1,
    kiosk_name: 'Ingresso',
    paid_amount: total,
    paid_at: stamp(),
    payment: { card_label: 'Debit •••• 4242', card_type: 'debit' },
    items: items.map((item) => ({ ...item, removed: pick([[], ['cipolla']]), addons: [] })),
  }),
  delivery({ customers }, items, total, number) {
    // The same 2.5 is added to the total below, so the two must change together: a basket of 18
    // comes to 20.5.
    const fees = [{ code: 'delivery', amount: 2.5 }]
    return {
      id: randomUUID(),
      display_id: String(4000 + number),
      platform: pick(['deliveroo', 'ubereats']),
      status: 'placed',
      asap: true,
      tabletless: true,
      created_at: new Date().toISOString(),
      reply_limit_minutes: 10,
      customer: String(pick(customers).full_name).split(' ')[0],
      lines: items.map((item) => ({ ...item, pos_item_id: item.product_id, modifiers: [] })),
      items: items.map((item) => ({
        ...item,
        gross_total: euros(item.qty * item.unit_price),
        modifiers: [],
      })),
      fees,
      discount: 0,
      total: euros(total + 2.5),
      note: pick(NOTES),
      delivery_address: { name: 'Via Roma 12', line: '50123 Firenze', phone: '+39 055 123 456', code: '' },
      cash_due: 0,
      total_mismatch: 0,
      prep_stage: '',
    }
  },
}

/** A guest orders something, as the till will find it in its list. */
export function placeOrder(shop: Shop, source: GuestSource): Item {
  const items = basket(shop, source)
  const total = euros(items.reduce((sum, { qty, unit_price }) => sum + qty * unit_price, 0))
  shop.orders[source] ??= []
  const queue = shop.orders[source]
  // The clock's part, 0 to 799, lets numbers move on even when orders have left the queue. With
  // two waiting at second 1,000,005 it is 2 + 5 = 7.
  const order = ORDERS[source](shop, items, total, queue.length + (Math.floor(Date.now() / 1000) % 800))
  queue.push(order)
  return order
}

const MOST_WAITING = 3

/** Now and then somebody orders, as long as the others don't wait too long. */
export function startGuests(change: (edit: (shop: Shop) => void) => void) {
  const timer = setInterval(
    () =>
      change((shop) => {
        const source = pick(GUEST_SOURCES)
        // The limit holds for each source by itself. When the drawn source is full, this turn
        // passes without an order.
        if ((shop.orders[source] ?? []).length < MOST_WAITING) placeOrder(shop, source)
      }),
    2 * MINUTE,
  )
  // The timer alone doesn't keep the process running.
  timer.unref()
  return () => clearInterval(timer)
}
