/*
 * Stores a cart in the holds table under a random code and tells the other tills, so that another
 * can look it up and go on with it. Looking up changes nothing: consumeHold has to follow once the
 * cart is taken up. It marks the row and lets announce send the resumed event, on which
 * forgetResumed marks the row on a receiving till. The local database is written before anything
 * is announced, so the cart is kept when the back office can't be reached.
 */
import { randomInt, randomUUID } from 'node:crypto'
import { peerStates } from '@zoltpos/cloud-sync/shop/peer-states'
import { isTraining } from '@zoltpos/fiscal-engine/devices'
import { insertRow, knownId } from '@zoltpos/local-db/insert'
import { withMarks } from '@zoltpos/local-db/schema/until-1.3/named-credits'
import type { Tx } from '@zoltpos/local-db/store'
import { storedRecord } from '@zoltpos/local-db/stored-json'
import type { PeerEvent, PeerState } from '@zoltpos/pos-core/events'
import { isRecord } from '@zoltpos/pos-core/fields'
import { jointNote } from '@zoltpos/pos-core/joint-note'
import { numberOf } from '@zoltpos/pos-core/money'
import { isoStamp } from '@zoltpos/pos-core/time'
import { within } from '@zoltpos/runtime/within'
import type { Till } from '@zoltpos/till/till'
import { followParked } from '../kitchen/finished'
import type { HeldSale, HoldCreated, HoldFound, NewHold, ResumedHold, WaitingHold } from './bill/answers'
import type { OtherMode } from './bill/mode'
import { orderById } from './bill/order'

// A cart parked under a code, to be taken up again here or on another till of the shop.

/** Nothing that a tired cashier could take for something else. */
const ALPHABET = '23456789ABCDEFGHJKMNPQRSTUVWXYZ'

const newCode = () => `HOLD${Array.from({ length: 8 }, () => ALPHABET[randomInt(ALPHABET.length)]).join('')}`

/**
 * ' holdab23cd45 ' becomes 'HOLDAB23CD45', matching the upper case that newCode writes. Null and
 * undefined become an empty string, which lookupHold turns down.
 */
const cleanCode = (code: unknown) =>
  String(code ?? '')
    .trim()
    .toUpperCase()

export async function createHold(till: Till, cart: NewHold | null | undefined): Promise<HoldCreated> {
  const items = Array.isArray(cart?.items) ? cart.items : []
  if (!items.length) return { ok: false, reason: 'empty_cart' }
  const id = randomUUID()
  const code = newCode()
  const total = numberOf(cart?.total)
  const staffName = cart?.staffName ?? null
  // saleOf reads these keys back, here and on other tills, so a renamed one would come out as null
  // or as an empty cart.
  const sale = {
    items,
    total,
    customer_id: cart?.customerId ?? null,
    price_list: cart?.priceList ?? null,
    notes: (cart?.orderId && orderById(till.db, cart.orderId)?.notes) || null,
    order_id: cart?.orderId ?? null,
    training: isTraining(till.db) ? 1 : 0,
  }
  till.db.write((tx) =>
    insertRow(tx, 'holds', {
      id,
      code,
      payload: JSON.stringify(sale),
      total,
      item_count: items.length,
      staff_id: cart?.staffId,
      staff_name: staffName,
    }),
  )
  const at = isoStamp(till.clock.now())
  await announce(till, code, { ...sale, code, item_count: items.length, staff_name: staffName, at })
  return { ok: true, id, code, total, item_count: items.length }
}

const PATIENCE_MS = 1000

// The cart is parked here in any case; other tills just can't find it while the back office is away.
async function announce(
  { peers, clock }: Pick<Till, 'peers' | 'clock'>,
  code: string,
  payload: object | null,
) {
  const state: PeerState = { entity_type: 'hold', entity_id: code, payload }
  // With a payload, the state alone tells of a parked cart; null empties that state and goes with
  // the resumed event.
  const events = payload ? [] : [{ event_type: RESUMED, payload: { code } }]
  await within(
    clock,
    PATIENCE_MS,
    peers.broadcast(events, [state]).catch(() => {}),
  )
}

interface HoldRow {
  id: string
  payload: string
  total: number
  consumed_at: string | null
}

export async function lookupHold(till: Till, typed: unknown): Promise<HoldFound> {
  const code = cleanCode(typed)
  if (!code) return { ok: false, reason: 'empty' }
  const hold = till.db
    .prepare<HoldRow>('SELECT id, payload, total, consumed_at FROM holds WHERE code = ?')
    .get(code)
  // A row on this till settles the matter, even a used one; only a code unknown here is looked for
  // elsewhere.
  if (!hold) return lookupElsewhere(till, code)
  if (hold.consumed_at) return { ok: false, reason: 'already_used' }
  const payload = storedRecord(hold.payload)
  if (!payload) return { ok: false, reason: 'corrupt' }
  const mode = otherModeOf(till, payload)
  if (mode) return { ok: false, reason: mode }
  return { ok: true, source: 'local', id: hold.id, code, ...saleOf(payload), total: hold.total }
}

async function lookupElsewhere(till: Till, code: string): Promise<HoldFound> {
  // Without a token there is nobody to ask, so the code is simply unknown; 'offline' is kept for a
  // request that brought no states.
  if (!till.cloud.token()) return { ok: false, reason: 'not_found' }
  const states = await peerStates(till, 8_000)
  if (!states) return { ok: false, reason: 'offline' }
  const payload = states.find((state) => state.entity_type === 'hold' && state.entity_id === code)?.payload
  // The state of a cart that was taken up has a null payload, and ends here as not found.
  if (!isRecord(payload)) return { ok: false, reason: 'not_found' }
  const mode = otherModeOf(till, payload)
  if (mode) return { ok: false, reason: mode }
  const sale = saleOf(payload)
  // Its catalogue may be ahead of this till's.
  const items = sale.items.map((line) => ({
    ...line,
    product_id: knownId(till.db, 'products', line.product_id),
    variant_id: knownId(till.db, 'product_variants', line.variant_id),
  }))
  // No row stands here, hence the null id. consumeHold goes by the code, so its announcement still
  // tells the others.
  return { ok: true, source: 'peer', id: null, code, ...sale, items, total: numberOf(payload.total) }
}

/** Who takes a guest's goods up in training books no sale, and what was practised is for nobody. */
function otherModeOf({ db }: Pick<Till, 'db'>, { training }: Record<string, unknown>): OtherMode | null {
  // The cart and the till have to agree: a 1 passes on a till in training and is
  // 'order_is_training' on another. Anything but 1 counts as real.
  if ((training === 1) === isTraining(db)) return null
  return training === 1 ? 'order_is_training' : 'order_is_real'
}

/**
 * The payload is parsed JSON, perhaps from another till, so a field of the wrong type becomes null
 * instead of reaching the sale.
 */
const saleOf = ({ items, customer_id, price_list, notes, order_id }: Record<string, unknown>): HeldSale => ({
  items: Array.isArray(items) ? items.map(withMarks) : [],
  customer_id: typeof customer_id === 'string' ? customer_id : null,
  price_list: typeof price_list === 'number' ? price_list : null,
  notes: typeof notes === 'string' ? notes : null,
  order_id: typeof order_id === 'string' ? order_id : null,
})

export async function consumeHold(
  till: Till,
  typed: unknown,
  into?: ResumedHold | null,
): Promise<{ ok: true }> {
  const code = cleanCode(typed)
  till.db.write((tx) => {
    // Shares one transaction with the notes, so that a hold isn't used up while its notes fail to
    // reach the order.
    takeHold(tx, code)
    const order = into?.notes ? orderById(tx, into.orderId) : undefined
    if (order)
      tx.prepare('UPDATE orders SET notes = ? WHERE id = ?').run(
        jointNote([order.notes, into?.notes]),
        order.id,
      )
  })
  // Not awaited: a failure here is logged and doesn't hold up the sale.
  if (into?.parkedId)
    followParked(till, into.parkedId, into.orderId).catch((error) =>
      till.log.warn('[kds] parked sale:', error),
    )
  await announce(till, code, null)
  return { ok: true }
}

/**
 * The IS NULL condition keeps the first time, and an unknown or used code changes nothing, so the
 * same event may come twice.
 */
const takeHold = (tx: Tx, code: string) =>
  void tx
    .prepare(`UPDATE holds SET consumed_at = datetime('now') WHERE code = ? AND consumed_at IS NULL`)
    .run(code)

/**
 * announce sends it and forgetResumed looks for it, so the tills have to agree on the text.
 */
const RESUMED = 'hold.resumed'

/** Another till has taken them up: here they would be sold, and cooked, once more. */
export function forgetResumed({ db }: Pick<Till, 'db'>, events: readonly PeerEvent[]) {
  const codes = events.filter(({ event_type }) => event_type === RESUMED).map(({ payload }) => payload.code)
  if (!codes.length) return
  db.write((tx) => {
    for (const code of codes) takeHold(tx, cleanCode(code))
  })
}

/**
 * Lists the 50 newest; rowid decides between equal times. Older carts can still be found by their
 * code.
 */
export const listHolds = ({ db }: Pick<Till, 'db'>): WaitingHold[] =>
  db
    .prepare<WaitingHold>(
      `SELECT id, code, total, item_count, staff_name, created_at FROM holds
       WHERE consumed_at IS NULL ORDER BY created_at DESC, rowid DESC LIMIT 50`,
    )
    .all()
