/*
 * Finds out how long the till's main process keeps others waiting while it does a given piece of
 * work. A second process pings the till without pause and remembers its longest wait; watchHolds
 * reads that number before and after the work. longestHolds does this for the daily work around
 * each of up to five receipts and sorts the kinds by their middle time. Whoever called watchHolds
 * has to end the pinging process.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { localDateISO } from '@zoltpos/pos-core/time'
import type { TillProcess } from '../../tests/till'

export interface Holds {
  /** The longest that the main process kept others waiting while this was done, in milliseconds. */
  during(work: () => Promise<unknown>): Promise<number>
  end(): void
}

export async function watchHolds(till: TillProcess): Promise<Holds> {
  // Runs the built script, so dist/bench must be there, seen from the working directory.
  const pings = spawn(process.execPath, ['dist/bench/pings.js', till.base, till.token], {
    stdio: ['pipe', 'pipe', 'inherit'],
  })
  // A newline asks for the longest wait, and the answer also sets it back to 0. Answers carry no
  // name, so two readings must not overlap.
  const longest = async () => {
    pings.stdin.write('\n')
    const [text] = await once(pings.stdout, 'data')
    return Number(text)
  }
  return {
    async during(work) {
      // Thrown away: this reading clears what was measured before the work began.
      await longest()
      await work()
      return longest()
    },
    end: () => void pings.kill(),
  }
}

/** What a busy till is asked for all day long, around one sale of the past. */
async function dailyWork(
  till: TillProcess,
  sold: { id: string; receipt_number: number; receipt_year: number },
) {
  const source = { number: sold.receipt_number, year: sold.receipt_year }
  const line = { product_id: 'p1', product_name: 'Article 1', qty: 1, unit_price: 3, vat_rate: 10 }
  // A new open order for each receipt. The entries below run in the order they are written, so
  // "adding a line" puts an article of 3 on it before "a sale" pays those 3.
  const order = await till.call('db:orders:create', { type: 'counter' })
  return {
    'what waits for the back office': () => till.call('cloud:outbound-pending'),
    'all articles': () => till.call('db:products:list'),
    'all stock': () => till.call('db:inventory:list'),
    'an article by its barcode': () => till.call('db:products:by-barcode', '5400000000100'),
    'a customer by name': () => till.call('db:customers:list', { search: 'customer 9' }),
    'a customer by card': () => till.call('loyalty:lookup-card', '2900000000100'),
    'open orders': () => till.call('db:orders:list', { type: 'counter' }),
    'closed orders': () => till.call('db:orders:list', { status: 'closed' }),
    'the receipts of a day': () => till.call('db:receipts:list', { date: localDateISO(Date.now()) }),
    'a receipt by number': () => till.call('db:receipts:history', { number: source.number }),
    'a receipt with its lines': () => till.call('db:receipts:detail', sold.id),
    'a ticket on screen': () => till.call('db:receipts:paper', sold.id),
    'the cash of the day': () => till.call('db:cash:summary'),
    'reading the day': () => till.call('closure:do', { type: 'x' }),
    'adding a line': () => till.call('db:order-items:add', { order_id: order.id, ...line }),
    'a sale': () =>
      till.call('db:receipts:create', {
        order_id: order.id,
        total: 3,
        payments: [{ media: 'cash', amount: 3 }],
      }),
    'looking up a refund': () => till.call('db:receipts:refund-lookup', source),
    'a refund': () =>
      till.call('db:receipts:refund', {
        ...source,
        method: 'cash',
        items: [{ order_item_id: `${sold.id.replace('r', 'l')}1`, qty: 1 }],
      }),
  }
}

/** How long each kind of daily work holds the main process, the longest first; the middle of several times. */
export async function longestHolds(till: TillProcess, holds: Holds) {
  const times = new Map<string, number[]>()
  for (const receipt of await till.call('db:receipts:history', { limit: 5 })) {
    const sold = { ...receipt, receipt_year: receipt.receipt_year ?? 0 }
    for (const [name, work] of Object.entries(await dailyWork(till, sold))) {
      // Each kind runs once per receipt, so its times come from different receipts and not from
      // the same one five times.
      times.set(name, [...(times.get(name) ?? []), await holds.during(work)])
    }
  }
  // Index 2 is the middle of five: 4, 5, 9, 12 and 40 give 9. It counts on the history having
  // returned five receipts.
  const middle = [...times].map(([name, all]) => ({ name, ms: all.sort((a, b) => a - b)[2]! }))
  return middle.sort((a, b) => b.ms - a.ms)
}
