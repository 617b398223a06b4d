/*
 * Judges a sale by its order lines as the database has them and either lets it pass with a verdict
 * or refuses it with the issues found. A refusal first gets a second chance with a newer price
 * list, then with a supervisor's grant. authorizeOverride hands out that grant beforehand, and the
 * sale has to bring it back for the same order. Grants and the time of the last refresh are kept
 * in memory for each till. checkOrder runs the same comparison on an order without payments,
 * refresh or grant.
 */
import { randomUUID } from 'node:crypto'
import { cashStep } from '@zoltpos/bill/rounding'
import type { Db } from '@zoltpos/local-db/store'
import { ageMs, msLeft } from '@zoltpos/pos-core/age'
import { messageOf } from '@zoltpos/pos-core/message-of'
import { numberOf } from '@zoltpos/pos-core/money'
import type { PaymentLine } from '@zoltpos/pos-core/payments'
import type { CatalogState, SaleIssue, SaleRefusal, SaleRequest } from '@zoltpos/pos-core/sale'
import { isoStamp } from '@zoltpos/pos-core/time'
import { perTill } from '@zoltpos/runtime/memory'
import { within } from '@zoltpos/runtime/within'
import type { Till } from '@zoltpos/till/till'
import { loadVerifiedCatalog, refreshIntegrityCatalog, type VerifiedCatalog } from './catalogue'
import { type PriceTill, pricesOf } from './honest-prices'
import { integrityLog } from './log'
import { type SaleInput, type SaleLine, type Verdict, validateSale } from './validate-sale'

/** Kept with the receipt's link in the chain. */
export interface GateVerdict {
  catalog: Pick<VerifiedCatalog, 'digest' | 'issued_at' | 'signed' | 'state'>
  issues: SaleIssue[]
  override: Override | null
  /**
   * Euros, as the bill was judged with it.
   */
  rounding_step: number
  split: boolean
  order_origin: string | null
}

interface Override {
  staff_id: string
  staff_name: string
  at: string
}

interface Grant {
  orderId: string
  staff: { id: string; name: string }
  /**
   * Milliseconds on the till's clock.
   */
  expires: number
}

const GRANT_MS = 5 * 60_000
/**
 * How long sales go without asking again after a refresh that brought no answer.
 */
const REFRESH_PAUSE_MS = 60_000

const gateMemory = perTill(() => ({ grants: new Map<string, Grant>(), lastRefreshAt: 0 }))

type GateTill = PriceTill & Pick<Till, 'cloud'>

/**
 * Compares a sale with the signed price list before it is signed and written. The gate's own failure never stops a
 * sale; `verdict` is then null.
 */
export async function integrityGate(
  till: GateTill,
  sale: SaleRequest,
  payments: PaymentLine[],
  /** How long a newer list may keep the customer waiting; it still arrives for the next one. */
  patienceMs: number,
): Promise<{ ok: true; verdict: GateVerdict | null } | SaleRefusal> {
  try {
    // The await matters: without it a rejected promise would leave this function past the catch.
    return await judge(till, sale, payments, patienceMs)
  } catch (error) {
    integrityLog(till, 'gate_error', {
      order_id: sale.order_id,
      details: { error: messageOf(error) },
    })
    return { ok: true, verdict: null }
  }
}

async function judge(till: GateTill, sale: SaleRequest, payments: PaymentLine[], patienceMs: number) {
  const { input, catalogue, verdict } = await compareFresh(till, sale, payments, patienceMs)
  const order_id = sale.order_id
  if (catalogue.state === 'invalid_signature') integrityLog(till, 'catalog_signature_invalid', { order_id })
  // A grant is spent on a blocked sale only; one that passes by itself leaves it for later.
  const override = verdict.blocked ? useGrant(till, sale) : null
  const codes = codesOf(verdict.issues)
  if (verdict.blocked && !override) {
    // The log keeps at most 20 blocking issues in full, while codes names each kind found,
    // whatever its severity.
    const blocking = verdict.issues.filter((issue) => issue.severity === 'block').slice(0, 20)
    integrityLog(till, 'sale_blocked', {
      order_id,
      staff_id: sale.clock_staff_id,
      details: { codes, issues: blocking },
    })
    return {
      ok: false,
      reason: 'integrity_blocked',
      can_override: true,
      issues: notable(verdict),
      catalog_state: catalogue.state,
    } as const
  }
  if (override) {
    // By now the grant is used up. If the sale fails after this, another attempt at the refused
    // price needs a new grant.
    integrityLog(till, 'price_override', { order_id, staff_id: override.staff_id, details: { codes } })
  }
  const { digest, issued_at, signed, state } = catalogue
  return {
    ok: true,
    verdict: {
      catalog: { digest, issued_at, signed, state },
      issues: notable(verdict).slice(0, 50),
      override,
      rounding_step: input.rounding_step,
      split: input.split,
      order_origin: input.order_origin,
    },
  } as const
}

/** A sale that the list refuses may only be newer than the list. */
async function compareFresh(till: GateTill, sale: SaleRequest, payments: PaymentLine[], patienceMs: number) {
  const first = compare(till, sale, payments)
  const memory = gateMemory(till)
  // Without a usable list a refresh is worth the wait even when nothing is blocked: a missing list
  // alone gives just a warning.
  const isUseless = ['missing', 'invalid_signature'].includes(first.catalogue.state)
  const isDue = ageMs(memory.lastRefreshAt, till.clock.now()) > REFRESH_PAUSE_MS
  // A dead line has no newer list, only a cashier who waits for it.
  if (!isDue || !till.cloud.online() || !(first.verdict.blocked || isUseless)) return first
  // Set before the wait, so that another sale in the meantime doesn't start a refresh of its own.
  memory.lastRefreshAt = till.clock.now()
  const refreshed = await within(till.clock, patienceMs, refreshIntegrityCatalog(till))
  // An answer lifts the pause, and the next refused sale may ask again at once. With any other
  // outcome the pause of 60 seconds holds.
  if (refreshed === 'updated' || refreshed === 'unchanged') memory.lastRefreshAt = 0
  // Everything is read again, the order lines too, since both they and the list may have changed
  // during the wait.
  return compare(till, sale, payments)
}

function compare(till: PriceTill, sale: SaleRequest, payments: PaymentLine[]) {
  const catalogue = loadVerifiedCatalog(till)
  const input = saleInputFor(till.db, sale, payments)
  return { input, catalogue, verdict: validateSale(input, pricesOf(till)) }
}

/**
 * Remarks such as manual_line or catalog_unsigned are 'info' and go neither to the cashier nor
 * into the verdict.
 */
const notable = ({ issues }: Verdict) => issues.filter((issue) => issue.severity !== 'info')
const codesOf = (issues: SaleIssue[]) => [...new Set(issues.map((issue) => issue.code))].sort()

/** One grant lets one sale pass. */
function useGrant(till: GateTill, { integrity_grant, order_id }: SaleRequest): Override | null {
  const { grants } = gateMemory(till)
  const now = till.clock.now()
  const grant = grants.get(integrity_grant ?? '')
  // All checks come before the delete: a grant shown with the wrong order isn't lost for the right
  // one.
  if (!grant || grant.orderId !== order_id || msLeft(grant.expires, GRANT_MS, now) === 0) return null
  grants.delete(integrity_grant!)
  return { staff_id: grant.staff.id, staff_name: grant.staff.name, at: isoStamp(now) }
}

/** A supervisor's leave to sell this order at a price that the catalogue refuses. */
export function authorizeOverride(
  till: GateTill,
  orderId: string,
  staff: { id: string; name: string } | null,
): { ok: true; grant: string } | { ok: false; reason: 'order_required' | 'not_authorized' } {
  if (!orderId) return { ok: false, reason: 'order_required' }
  if (!staff) {
    // A refusal is logged here, a grant only once it is used, as price_override.
    integrityLog(till, 'override_refused', { order_id: orderId })
    return { ok: false, reason: 'not_authorized' }
  }
  const { grants } = gateMemory(till)
  const now = till.clock.now()
  // Grants that nobody used are cleared out here. A Map allows deleting during its own iteration.
  for (const [id, { expires }] of grants) if (msLeft(expires, GRANT_MS, now) === 0) grants.delete(id)
  const grant = randomUUID()
  grants.set(grant, { orderId, staff: { id: staff.id, name: staff.name }, expires: now + GRANT_MS })
  return { ok: true, grant }
}

/** The lines of an order as they stand now, without the bill. */
export function checkOrder(till: PriceTill, orderId: string): Verdict & { catalog_state: CatalogState } {
  const prices = pricesOf(till)
  // No total is given here, so an order whose lines come to less than nothing could seem charged
  // above them; split turns that check off. The checks on payments and VAT have nothing to
  // compare.
  const input = { ...saleInputFor(till.db, { order_id: orderId }, []), split: true }
  return { catalog_state: prices.state, ...validateSale(input, prices) }
}

interface OrderFacts {
  origin_device: string | null
  paid_amount: number | null
}

/**
 * Prices, quantities and discounts come from the database, not from the request, which gives the
 * total, the VAT, the promotion and the rounding.
 */
function saleInputFor(db: Db, sale: SaleRequest, payments: PaymentLine[]): SaleInput {
  const order = db
    .prepare<OrderFacts>('SELECT origin_device, paid_amount FROM orders WHERE id = ?')
    .get(sale.order_id)
  // The order has to be stable: an issue points to its line by the index in this list. rowid
  // decides between lines of the same moment.
  const lines = db
    .prepare<SaleLine>(
      `SELECT product_id, variant_id, combo_id, parent_item_id, gift_card_code, origin_device, ordered_as,
         product_name, qty, unit_price, vat_rate, discount_type, discount_value
       FROM order_items WHERE order_id = ? ORDER BY created_at, rowid`,
    )
    .all(sale.order_id)
  // An order that is unknown gives no origin and no lines. An amount paid earlier counts as a
  // split, because the total then needn't cover all lines.
  return {
    lines,
    order_origin: order?.origin_device ?? null,
    total: numberOf(sale.total),
    payments,
    vat_breakdown: sale.vat_breakdown ?? {},
    promo_total: numberOf(sale.promo_total),
    coupon_code: sale.coupon_code ?? null,
    rounding_step: cashStep(db, sale.cash_rounding),
    split: Boolean(sale.split_lines?.length) || numberOf(order?.paid_amount) > 0,
  }
}
