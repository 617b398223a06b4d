import '../../shell/testing'
import { accepted, refused, testCloud } from '@zoltpos/cloud-sync/line/testing'
import { flushOutbound } from '@zoltpos/cloud-sync/send/outbound'
import { renderReceiptTicket } from '@zoltpos/receipt/receipt-ticket'
import { linesSold } from '@zoltpos/receipt/sale-pricing'
import { catalogueChannels } from '../../../backend/catalogue/channels'
import { closureChannels } from '../../../backend/closures/channels'
import { customerChannels } from '../../../backend/customers/channels'
import { openShop, outOfSight } from '../../../backend/orders/testing'
import { receiptChannels } from '../../../backend/receipts/channels'
import { tableChannels } from '../../../backend/tables/channels'
import { PATHS } from '../../../tools/back-office/routes'
import { demoShop } from '../../../tools/back-office/shop'
import { rungUp, stockTrades, TRADES } from '../../../tools/back-office/trades'
import {
  cancel,
  correctPayment,
  duplicate,
  moveCash,
  pay,
  payByCard,
  payByGiftCard,
  payPart,
  payPartsAtOnce,
  refund,
  reopen,
} from './bills'
import {
  addGoods,
  changeCustomer,
  changePrice,
  changeQty,
  discountLine,
  discountOrder,
  mergeTables,
  moveTable,
  park,
  redeemCoupon,
  redeemDeposit,
  redeemNote,
  redeemPoints,
  removeLine,
  resume,
  sellGiftCard,
  serveElsewhere,
  TABLES,
} from './dishes'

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
/** On each credit note. */
export const NOTE = 50

const BASE = 'https://cloud.test'

/** A shop whose back office keeps one gift card with more on it than an evening costs. */
export function openEvening(seed: number) {
  const office = demoShop()
  office.giftCards = [{ code: 'GIFT', kind: 'gift', balance: PLENTY, held: {}, debits: {} }]
  office.depositVouchers = ['VD1', 'VD2', 'VD3'].map((code) => ({ code, amount: 4 }))
  const cloud = testCloud(({ method = 'GET', path, body, headers }) => {
    const { pathname, searchParams } = new URL(path, BASE)
    const query = Object.fromEntries(searchParams)
    const answer =
      /gift-cards|vidange|receipts/.test(pathname) &&
      PATHS[`${method} ${pathname}`]?.({
        shop: office,
        body: body ?? {},
        query,
        headers,
        base: BASE,
      } as never)
    if (!answer) return accepted()
    return (answer.status ?? 200) < 300
      ? accepted(answer.json)
      : refused(answer.status!, undefined, answer.json)
  })
  const shop = openShop({ cloud })
  const { till, run } = shop
  run(`UPDATE inventory SET qty = ${PLENTY}`)
  run(`UPDATE product_variants SET stock_qty = ${PLENTY}`)
  run("INSERT INTO customers (id, name) VALUES ('dan', 'Dan')")
  run(`UPDATE customers SET loyalty_points = ${PLENTY}`)
  run("INSERT OR REPLACE INTO feature_flags (key, enabled) VALUES ('module.loyalty', 1)")
  run("INSERT INTO tables (id, room_id, name) VALUES ('t6', 'room', '6')")
  stockTrades(run)
  const trades = Object.values(TRADES)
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
  const below = randomNumbers(seed)
  const pick = <T>(...choices: T[]): T => choices[below(choices.length)]!
  /** What a receipt sold, and the amounts on its paper down to the total: a payment may be corrected. */
  const saidBy = (id: string) => {
    const { order_id } = call['db:receipts:get'](id)!
    const sold = linesSold<{ id: string; qty: number; unit_price: number }>(till.db, id, order_id)
    const paper = (renderReceiptTicket(till, id)?.lines ?? []).flatMap((line) =>
      line.kind === 'two-col' ? [`${line.left} ${line.right}`] : [],
    )
    const amounts = paper.slice(1, paper.findIndex((text) => text.startsWith('TOTAL')) + 1)
    const cents = amounts.map((text) => text.replace(/^[^\d-]*/, ''))
    return JSON.stringify([sold.map(({ id, qty, unit_price }) => [id, qty, unit_price]), cents])
  }
  return {
    ...shop,
    call,
    saidBy,
    rounding,
    /** Something that the shop of this evening sells. */
    ofTrade: () => rungUp(pick(...trades[seed % trades.length]!), 1 + below(3), 50 + below(900)),
    office,
    all,
    below,
    pick,
    log: [] as string[],
    /** Codes of credit notes that a bill has. */
    notes: new Set<string>(),
    /** The lines that deposit vouchers had, by their codes. */
    deposits: [] as [code: string, lineId: string][],
    /** Codes of gift cards that were rung up. */
    cards: [] as string[],
    /** Cash and cards that customers have given, less what they got back. */
    taken: 0,
    /** What is in the drawer. */
    drawer: 0,
    /** What each receipt said when it was written. */
    receipts: new Map<string, string>(),
    /** Orders that somebody is changing. */
    edited: new Set<string>(),
    /** Changed after somebody had paid a part: its receipts may have taken more than it costs now. */
    changed: new Set<string>(),
    /** Paid in parts, each with reductions of its own: what they say of a VAT rate isn't what the whole bill would say. */
    repriced: new Set<string>(),
    /** Bills that were on no screen, or stayed on one, after a step. */
    unseen: [] as string[],
  }
}

export type Evening = ReturnType<typeof openEvening>

function noteRepriced({ call, repriced }: Evening) {
  for (const { id, paid_amount } of call['db:orders:list']({ active: true }))
    if (paid_amount) repriced.add(id)
}

/** Every now and then a happy hour begins, or ends. */
function changePromotions(evening: Evening) {
  const { run, all, pick } = evening
  noteRepriced(evening)
  const isOn = all('SELECT 1 FROM promotions WHERE active = 1').length > 0
  run('UPDATE promotions SET active = 0')
  if (isOn) return
  const [id, type, value, buy, free, applies_to] = pick<(string | number)[]>(
    ['half', 'percent', 50, 0, 0, 'all'],
    ['beer', 'percent', 30, 0, 0, 'product'],
    ['third', 'x_plus_x_free', 0, 2, 1, 'all'],
  )
  run(
    `INSERT INTO promotions (id, name, type, value, buy_qty, free_qty, applies_to, applies_id)
     VALUES (?, 'Happy hour', ?, ?, ?, ?, ?, 'beer') ON CONFLICT (id) DO UPDATE SET active = 1`,
    ...[id!, type!, value!, buy!, free!, applies_to!],
  )
}

const ACTS: Record<string, [chance: number, act: (evening: Evening, orderId: string) => unknown]> = {
  add: [6, addGoods],
  change: [2, changeQty],
  remove: [1, removeLine],
  fire: [2, ({ call }, id) => call['db:orders:fire-all'](id, 'ada')],
  lineDiscount: [1, discountLine],
  discount: [1, discountOrder],
  price: [1, changePrice],
  takeaway: [1, serveElsewhere],
  customer: [1, changeCustomer],
  redeem: [2, redeemPoints],
  card: [1, payByCard],
  gift: [1, payByGiftCard],
  note: [1, redeemNote],
  deposit: [1, redeemDeposit],
  coupon: [1, redeemCoupon],
  sellCard: [1, sellGiftCard],
  pay: [3, pay],
  part: [4, payPart],
  parts: [1, payPartsAtOnce],
  merge: [1, mergeTables],
  move: [1, moveTable],
  park: [1, park],
  resume: [1, resume],
  cancel: [1, cancel],
  refund: [1, refund],
  reopen: [1, reopen],
  duplicate: [1, duplicate],
  promote: [1, changePromotions],
  correct: [1, correctPayment],
  cash: [1, moveCash],
  close: [1, ({ call }) => call['closure:do']({ type: 'z' })],
  floor: [1, ({ run }) => run("UPDATE feature_flags SET enabled = 1 - enabled WHERE key = 'module.tables'")],
}
const CHANCES = Object.entries(ACTS).flatMap(([name, [chance]]) => Array<string>(chance).fill(name))

function orderAt({ call, pick }: Evening, table: string | null): string {
  const active = call['db:orders:list']({ active: true }).find(({ table_id }) => table_id === table)
  if (active) return active.id
  const byPhone = { origin: { source: 'self' } } as const
  return call['db:orders:create'](
    table
      ? { table_id: table }
      : pick({ type: 'counter' }, { type: 'counter', ...byPhone }, { table_id: 'gone', ...byPhone }),
  ).id
}

export async function spend(evening: Evening) {
  const { call, below, pick, log, edited, changed, unseen, till } = evening
  const float = { type: 'opening', amount: 50 } as const
  await call['db:cash:add'](float)
  evening.drawer = float.amount
  for (let step = 0; step < STEPS; step++) {
    const callers = Array.from(
      { length: 1 + below(3) },
      () => [pick(...CHANCES), orderAt(evening, pick(...TABLES, null))] as const,
    )
    const answers = await Promise.all(callers.map(([name, id]) => ACTS[name]![1](evening, id)))
    for (const [at, [name, id]] of callers.entries())
      log.push(`${name} ${id.slice(0, 4)} ${JSON.stringify(answers[at])?.slice(0, 160)}`)
    for (const id of edited) if (call['db:orders:get'](id).paid_amount) changed.add(id)
    edited.clear()
    unseen.push(...outOfSight(till).map((flaw) => `after step ${step} ${flaw}`))
    // Also what was paid at that moment.
    if (callers.some(([name]) => name === 'promote')) noteRepriced(evening)
    await till.clock.advance(60_000)
  }

  // Everybody goes home.
  for (let round = 0; round < 4; round++)
    for (const { id } of call['db:orders:list']({ active: true }))
      log.push(`last ${id.slice(0, 4)} ${JSON.stringify(await pay(evening, id))?.slice(0, 200)}`)
  log.push(JSON.stringify(await call['closure:do']({ type: 'z' })))
  for (let pass = 0; pass < 3; pass++) await flushOutbound(till, true)
}
