import '../../shell/testing'
import { accepted, refused, testCloud } from '@zoltpos/cloud-sync/line/testing'
import { flushOutbound } from '@zoltpos/cloud-sync/send/outbound'
import { storedList } from '@zoltpos/local-db/stored-json'
import { computeBill } from '@zoltpos/pos-core/bill'
import { takePayments } from '@zoltpos/pos-core/bill-split'
import { owedForBottles } from '@zoltpos/pos-core/cart-lines'
import { lineFields } from '@zoltpos/pos-core/line-fields'
import { r2, roundToCashStep } from '@zoltpos/pos-core/money'
import { leftToPay } from '@zoltpos/pos-core/payment-step'
import { type PaymentLine, sumPayments } from '@zoltpos/pos-core/payments'
import type { SaleRequest } from '@zoltpos/pos-core/sale'
import { vatBreakdown } from '@zoltpos/pos-core/vat'
import { catalogueChannels } from '../../../backend/catalogue/channels'
import { closureChannels } from '../../../backend/closures/channels'
import { customerChannels } from '../../../backend/customers/channels'
import { openShop } from '../../../backend/orders/testing'
import { receiptChannels } from '../../../backend/receipts/channels'
import { tableChannels } from '../../../backend/tables/channels'
import { PATHS } from '../../../tools/back-office/routes'
import { demoShop } from '../../../tools/back-office/shop'
import type { CloseRecord } from '../../payment/payable'
import { netOf, parsePrepaidLines } from '../cart/bill'
import { lineOf } from '../cart/stored-line'
import { paymentsOf, saleRequest } from '../closing/sale-request'
import { orderMetaFromOrder } from '../screen'
import { type Choice, sharesOf } from '../split/shares'

// Several people at once do whatever a shop can do, with the register's own sums. What they did is the same for a seed.

const STEPS = 70

/** The same numbers at each run. */
function randomNumbers(seed: number) {
  let state = seed * 7919 + 1
  return (limit: number) => {
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0
    return Math.floor((state / 2 ** 32) * limit)
  }
}

export const PLENTY = 100_000
const TABLES = ['t4', 't5', 't6']

/** A shop whose back office keeps one gift card with more on it than an evening costs. */
export function openEvening(seed: number) {
  const office = demoShop()
  office.giftCards = [{ code: 'GIFT', kind: 'gift', balance: PLENTY, held: {}, debits: {} }]
  const cloud = testCloud(({ method = 'GET', path, body }) => {
    const answer =
      path.includes('gift-cards') && PATHS[`${method} ${path}`]?.({ shop: office, body } as never)
    if (!answer) return accepted()
    return (answer.status ?? 200) < 300
      ? accepted(answer.json)
      : refused(answer.status!, undefined, answer.json)
  })
  const shop = openShop({ cloud })
  const { till, run } = shop
  run(`UPDATE inventory SET qty = ${PLENTY}`)
  run(`UPDATE product_variants SET stock_qty = ${PLENTY}`)
  run(`UPDATE customers SET loyalty_points = ${PLENTY}`)
  run("INSERT OR REPLACE INTO feature_flags (key, enabled) VALUES ('module.loyalty', 1)")
  run("INSERT INTO tables (id, room_id, name) VALUES ('t6', 'room', '6')")
  const rounding = seed % 2 ? 0 : 0.05
  till.settings.set('cash_rounding', String(rounding))
  till.settings.set('app_language', 'en')
  const call = {
    ...shop.orders,
    ...receiptChannels(till),
    ...catalogueChannels(till),
    ...customerChannels(till),
    ...closureChannels(till),
    ...tableChannels(till),
  }
  const all = <Row>(sql: string) => till.db.prepare<Row>(sql).all()
  return { ...shop, call, rounding, office, all }
}

export type Evening = ReturnType<typeof openEvening>

/** What somebody at a till sees of an order. */
export function look({ call }: Evening, id: string) {
  const order = call['db:orders:get'](id)
  const meta = orderMetaFromOrder(order)
  const split = call['db:orders:split-state'](id)
  const bill = computeBill(order.items, meta)
  return {
    order,
    bill,
    waiting: parsePrepaidLines(order.prepaid_lines),
    split: split.ok ? split : null,
    owed: owedForBottles(order.items, netOf(bill)),
  }
}

export async function spend(evening: Evening, seed: number) {
  const { call, rounding, all, till } = evening
  const below = randomNumbers(seed)
  const pick = <T>(...choices: T[]): T => choices[below(choices.length)]!
  const log: string[] = []
  /** Cash and cards that customers have given, less what they got back. */
  let taken = 0
  /** Receipts whose money is counted: asked twice, a sale answers with the same one. */
  const known = new Set<string>()
  /** Changed after somebody had paid a part: its receipts may have taken more than it costs now. */
  const changed = new Set<string>()
  const edited = new Set<string>()
  /** Somebody has paid a share of everything: nobody pays single dishes after that. */
  const inShares = new Set<string>()

  const money = (lines: NonNullable<SaleRequest['payments']>) =>
    sumPayments(lines.filter(({ media }) => media !== 'gift_card'))

  async function record(id: string, sale: SaleRequest, waiting: readonly PaymentLine[]) {
    const answer = await call['db:receipts:create'](sale)
    if (answer.ok === false || known.has(answer.id)) return answer
    known.add(answer.id)
    const own = (sale.payments ?? []).filter((line) => !waiting.some((one) => one.id === line.id && line.id))
    taken = r2(taken + money(own))
    if (sale.split_mode === 'equal') inShares.add(id)
    return answer
  }

  const closeWith = (rest: number, coin = 0): CloseRecord => {
    const method = pick('cash', 'card', 'mixed') as CloseRecord['method']
    const first = method === 'mixed' ? Math.floor(rest / 2) : 0
    const card = method === 'cash' ? 0 : r2(rest - first)
    const cash = method === 'cash' && rest > 0 ? r2(roundToCashStep(rest, coin) + pick(0, 0.05, 5)) : first
    return { method, cash, card, cardMedia: 'card', cardAutomatic: false, extra: [] }
  }

  async function giveBack(id: string, isAll = false) {
    const back = await call['db:orders:give-back'](id, { promo_total: 0, all: isAll })
    if (back.ok) taken = r2(taken - back.cash - back.cards)
    return back
  }

  async function pay(id: string) {
    const first = look(evening, id)
    const { owed } = first
    let { order, bill, waiting, split } = first
    const shown = leftToPay(bill, rounding)
    if (sumPayments(waiting) > bill.due + 0.005 || owed > 0) {
      const back = await giveBack(id)
      if (!back.ok) return back
      if (owed > 0) ({ order, bill, split } = look(evening, id))
      waiting = back.payments
    }
    if (bill.paid > 0 && shown === 0) return call['db:orders:update'](id, { status: 'closed' })
    if (!order.items.length) return call['db:orders:delete'](id)
    const priced = saleRequest({
      orderId: id,
      close: closeWith(r2(Math.max(0, shown - sumPayments(waiting))), rounding),
      lines: order.items,
      bill,
      chargedBefore: split?.charged ?? {},
      shown,
      prepaid: waiting,
      cashRounding: rounding,
    })
    if (!priced.ok) return priced
    const answer = await record(id, priced.sale, waiting)
    if (answer.ok !== false) await call['db:orders:update'](id, { status: 'closed' })
    return answer
  }

  async function payPart(id: string) {
    const { order, bill, waiting, split } = look(evening, id)
    if (!split) return
    const isByItems = !inShares.has(id) && below(2) === 0
    const choice: Choice = {
      mode: isByItems ? 'items' : 'equal',
      people: Math.max(2, split.split_people ?? 2 + below(3)),
      slices: split.split_paid_slices,
      paidQty: split.paid_qty,
      charged: split.charged,
      chosen: {},
    }
    if (isByItems) {
      const open = order.items.filter(() => below(2))
      choice.chosen = Object.fromEntries(
        open.map(({ id, qty }) => [id, r2(Math.max(0, qty - (split.paid_qty[id] ?? 0)))]),
      )
    }
    const { next, slice, people, left } = sharesOf(choice, order.items.map(lineOf), bill, waiting)
    if (next.amount <= 0 || next.amount - left > 0.005) return
    const { used } = takePayments(waiting, next.amount)
    const rest = r2(next.amount - sumPayments(used))
    const sale = {
      order_id: id,
      total: next.amount,
      payments: rest > 0 ? paymentsOf(closeWith(rest), next.amount, used) : used,
      split_lines: next.lines,
      split_mode: next.mode,
      split_people: people,
      split_paid_slices: slice,
      vat_breakdown: vatBreakdown(next.lines, next.amount),
      promo_total: 0,
    }
    return record(id, sale, waiting)
  }

  async function addGoods(id: string) {
    touch(id)
    const goods = pick<Record<string, unknown>>(
      { product_id: 'pizza', product_name: 'Pizza', unit_price: 9.99, vat_rate: 12, qty: 1 + below(3) },
      { product_id: 'beer', product_name: 'Beer', unit_price: 4.35, vat_rate: 21, qty: 1 + below(2) },
      { product_id: 'bag', product_name: 'Bag (0.350 kg)', unit_price: 18, vat_rate: 6, qty: 0.35 },
      { product_id: 'beer', product_name: 'Free beer', unit_price: 0, vat_rate: 21, qty: 1 },
      { product_name: 'VIDANGE Cola', unit_price: -0.3, vat_rate: 0, qty: 1 + below(4) },
      {
        product_id: 'shirt',
        product_name: 'Shirt · L',
        unit_price: 20,
        vat_rate: 21,
        qty: 2,
        variant_id: 'shirt-l',
      },
    )
    const adding = call['db:order-items:add']({ order_id: id, ...goods } as never)
    if (goods.variant_id) call['db:variants:consume']('shirt-l', 2)
    const added = await adding
    if (added.ok === false && goods.variant_id) call['db:variants:release']('shirt-l', 2)
    return added
  }

  const lineOfOrder = (id: string) => pick(...call['db:orders:get'](id).items)
  const touch = (id: string) => edited.add(id)

  /** The others' dishes may join a bill that is being paid. */
  async function joined(moving: ReturnType<(typeof call)['tables:merge']>) {
    const moved = await moving
    if (moved.ok && moved.mode === 'merged') touch(moved.targetOrderId)
    return moved
  }

  async function park(id: string) {
    const { order, bill, waiting } = look(evening, id)
    if (bill.paid > 0 || waiting.length || !order.items.length || order.discount_value || order.prepaid_total)
      return
    const held = order.items.filter(({ unit_price }) => unit_price >= 0)
    const made = await call['hold:create']({
      items: held.map((line) => ({ ...lineFields(line), in_kitchen: line.status !== 'pending' })),
      total: bill.total,
    })
    if (!made.ok) return
    const ended = await call['db:orders:delete'](id, 'ada', made.code)
    if (!ended.ok) await call['hold:consume'](made.code)
    return ended
  }

  async function resume() {
    const [hold] = call['hold:list']()
    const found = hold && (await call['hold:lookup'](hold.code))
    if (!found?.ok) return
    await call['hold:consume'](hold!.code)
    const { id } = call['db:orders:create']({ type: 'counter' })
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

  async function refund() {
    const sale = pick(
      ...all<{
        id: string
        receipt_number: number
      }>(`SELECT r.* FROM receipts r JOIN orders o ON o.id = r.order_id
         WHERE r.total > 0 AND r.voided = 0 AND o.status = 'closed'`),
    )
    const found = sale && call['db:receipts:refund-lookup']({ number: sale.receipt_number })
    if (!found?.ok) return
    const items = found.items
      .map(({ id, qty }) => ({ order_item_id: id, qty: r2(qty - (found.refunded_qty[id] ?? 0)) }))
      .filter(({ qty }) => qty > 0 && below(2))
    const back = await call['db:receipts:refund']({
      number: sale!.receipt_number,
      items,
      method: pick('cash', 'card'),
    })
    if (back.ok) taken = r2(taken + back.total)
    return back
  }

  async function reopen() {
    const order = pick(...all<{ id: string }>("SELECT id FROM orders WHERE status = 'closed'"))
    if (!order) return
    const { id } = order
    const onReceipts = money(
      all<PaymentLine>(
        `SELECT p.* FROM receipt_payments p JOIN receipts r ON r.id = p.receipt_id
         WHERE r.order_id = '${id}' AND r.voided = 0`,
      ),
    )
    const paidBefore = money(
      all<{ payments: string }>(
        `SELECT payments FROM receipt_taken t JOIN receipts r ON r.id = t.receipt_id
         WHERE r.order_id = '${id}' AND r.voided = 0`,
      ).flatMap(({ payments }) => storedList<PaymentLine>(payments)),
    )
    const answer = await call['db:orders:reopen'](id, 'ada')
    if (!answer.ok) return answer
    inShares.delete(id)
    changed.delete(id)
    // What wasn't paid beforehand is handed back, and paid anew.
    taken = r2(taken - onReceipts + paidBefore)
    return answer
  }

  async function correct() {
    const sale = pick(
      ...all<{ id: string; total: number }>(
        `SELECT id, total FROM receipts r WHERE total > 0 AND voided = 0
         AND NOT EXISTS (SELECT 1 FROM receipt_payments WHERE receipt_id = r.id AND media = 'gift_card')`,
      ),
    )
    const media = pick('cash', 'card', 'check')
    return (
      sale &&
      call['db:receipts:correct-payment']({ receiptId: sale.id, payments: [{ media, amount: sale.total }] })
    )
  }

  const acts: Record<string, [chance: number, act: (id: string) => unknown]> = {
    add: [6, addGoods],
    change: [
      2,
      (id) => {
        const line = lineOfOrder(id)
        touch(id)
        return (
          line &&
          line.unit_price > 0 &&
          Number.isInteger(line.qty) &&
          call['db:order-items:update'](line.id, { qty: 1 + below(4) })
        )
      },
    ],
    remove: [
      1,
      (id) => {
        touch(id)
        return call['db:order-items:remove'](lineOfOrder(id)?.id ?? '')
      },
    ],
    fire: [2, (id) => call['db:orders:fire-all'](id, 'ada')],
    lineDiscount: [
      1,
      (id) => {
        const line = lineOfOrder(id)
        touch(id)
        return (
          line &&
          call['db:order-items:update'](line.id, {
            discount_type: pick('percent', 'amount'),
            discount_value: pick(5, 33),
          })
        )
      },
    ],
    discount: [
      1,
      (id) => {
        touch(id)
        const discount_type = pick<'percent' | 'fixed'>('percent', 'fixed')
        return call['db:orders:update'](id, { discount_type, discount_value: pick(0, 3, 10) })
      },
    ],
    redeem: [
      1,
      async (id) => {
        touch(id)
        await call['db:orders:update'](id, { customer_id: 'cem' })
        return call['db:loyalty:redeem']({ order_id: id, points: 20 + below(100) })
      },
    ],
    card: [
      1,
      async (id) => {
        const line = {
          id: `card-${log.length}-${below(1e9)}`,
          media: 'card' as const,
          amount: r2(1 + below(900) / 100),
        }
        const answer = await call['db:orders:add-payment'](id, line)
        if (answer.ok) taken = r2(taken + line.amount)
        return answer
      },
    ],
    gift: [
      1,
      async (id) => {
        const amount = r2(1 + below(900) / 100)
        const hold = await call['gift_cards:cloud-hold']({ code: 'GIFT', amount })
        if (!hold.ok) return hold
        const { hold_id } = hold
        const line = {
          id: `gift-${hold_id}`,
          media: 'gift_card' as const,
          amount,
          hold_id,
          code: 'GIFT',
          label: 'GIFT',
        }
        const answer = await call['db:orders:add-payment'](id, line)
        if (!answer.ok) await call['gift_cards:release-queue']([hold_id])
        return answer
      },
    ],
    pay: [3, pay],
    part: [4, payPart],
    merge: [1, () => joined(call['tables:merge']([pick(...TABLES)], pick(...TABLES), 'ada'))],
    move: [1, () => joined(call['tables:transfer'](pick(...TABLES), pick(...TABLES), 'ada'))],
    park: [1, park],
    resume: [1, resume],
    cancel: [
      1,
      async (id) => {
        if (call['db:orders:money-taken'](id)?.receipts) return
        await giveBack(id, true)
        return call['db:orders:delete'](id)
      },
    ],
    refund: [1, refund],
    reopen: [1, reopen],
    correct: [1, correct],
    close: [1, () => call['closure:do']({ type: 'z' })],
  }
  const chances = Object.entries(acts).flatMap(([name, [chance]]) => Array<string>(chance).fill(name))
  const orderAt = (table: string | null) => {
    const active = call['db:orders:list']({ active: true }).find(({ table_id }) => table_id === table)
    return active?.id ?? call['db:orders:create']({ type: table ? 'dine-in' : 'counter', table_id: table }).id
  }
  for (let step = 0; step < STEPS; step++) {
    const callers = Array.from(
      { length: 1 + below(3) },
      () => [pick(...chances), orderAt(pick(...TABLES, null))] as const,
    )
    const answers = await Promise.all(callers.map(([name, id]) => acts[name]![1](id)))
    for (const [at, [name, id]] of callers.entries())
      log.push(`${name} ${id.slice(0, 4)} ${JSON.stringify(answers[at])?.slice(0, 160)}`)
    for (const id of edited) if (call['db:orders:get'](id).paid_amount) changed.add(id)
    edited.clear()
    await till.clock.advance(60_000)
  }

  // Everybody goes home.
  for (let round = 0; round < 4; round++)
    for (const { id } of call['db:orders:list']({ active: true }))
      log.push(`last ${id.slice(0, 4)} ${JSON.stringify(await pay(id))?.slice(0, 200)}`)
  log.push(JSON.stringify(await call['closure:do']({ type: 'z' })))
  for (let pass = 0; pass < 3; pass++) await flushOutbound(till, true)
  return { log, taken, changed }
}
