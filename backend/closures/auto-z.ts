import { type AutoZConfig, dueAutoDay, forgetEarlyRuns, LAST_MINUTE } from '@zoltpos/closure/auto-day'
import { businessDay, dayBoundaryHour } from '@zoltpos/closure/business-day'
import { recoverInterruptedZ } from '@zoltpos/closure/run'
import { hasBackOffice } from '@zoltpos/cloud-sync/line/connected'
import { fetchZAutoConfig, reportZAutoEvent } from '@zoltpos/cloud-sync/receipts/closures'
import { ageMs } from '@zoltpos/pos-core/age'
import type { ZAutoStatus } from '@zoltpos/pos-core/events'
import { localDayBounds } from '@zoltpos/pos-core/time'
import { endFetchedOrders } from '@zoltpos/pos-services/orders/outside/fetched'
import type { Stop } from '@zoltpos/runtime/clock'
import { startLoop } from '@zoltpos/runtime/loop'
import type { Till } from '@zoltpos/till/till'
import { autoZ } from './close'

const SECOND = 1000
const MINUTE = 60 * SECOND
const CONFIG_AGE = 30 * MINUTE
/** The windows aren't open yet when the till starts. */
const WINDOWS_OPEN = 15 * SECOND

const tell = ({ events }: Till, status: ZAutoStatus) => events.emit('z-auto:status', status)

/** Somebody has to look whether the devices had closed that day. */
export function tellInterruptedZ(till: Till) {
  for (const { id, business_date } of recoverInterruptedZ(till)) {
    reportZAutoEvent(till, { type: 'needs_review', business_date, z_id: id, reason: 'interrupted' })
    till.clock.after(WINDOWS_OPEN, () => tell(till, { status: 'needs_review', date: business_date }))
  }
}

/** Closes each business day by itself, once, at the time that the shop chose. */
export function startAutoZ(till: Till): Stop {
  const step = autoZStep(till)
  return startLoop({ name: 'z-auto', firstMs: 20 * SECOND, everyMs: MINUTE, step }, till)
}

function autoZStep(till: Till) {
  let config: AutoZConfig = { enabled: true, time: LAST_MINUTE }
  let readAt = Number.NEGATIVE_INFINITY
  /** The fiscal printer may be why the last Z failed. */
  let waitsForPrinter = true

  return async () => {
    if (ageMs(readAt, till.clock.now()) > CONFIG_AGE) {
      readAt = till.clock.now()
      config = await fetchZAutoConfig(till)
    }
    const hour = dayBoundaryHour(till.db)
    // The main till makes its Z, and knows nothing of its orders.
    if (till.fiscal.belgian.isTerminal())
      return endFetchedOrders(till, localDayBounds(businessDay(till.clock.now(), hour), hour).from)
    if (!hasBackOffice(till)) return
    till.db.write((tx) => forgetEarlyRuns(tx, till.clock.now()))
    const due = (retryMinutes?: number) => dueAutoDay(till.db, till.clock.now(), config, hour, retryMinutes)
    const { italian } = till.fiscal
    // Its Z has everything that was printed before: yesterday's comes before this morning's sales, if it can.
    const isBack = async () => waitsForPrinter && due(0) !== null && (await italian.isReady())
    const day = due() ?? ((await isBack()) ? due(0) : null)
    if (!day) return
    const isClosed = await closeDay(till, day)
    waitsForPrinter = !isClosed && !(await italian.isReady())
  }
}

async function closeDay(till: Till, day: string): Promise<boolean> {
  const run = await autoZ(till, day)
  if (!run.ok) {
    till.log.error('[z-auto] échec:', run.reason)
    reportZAutoEvent(till, { type: 'failed', business_date: day, z_id: run.id, reason: run.reason })
    tell(till, { status: 'failed', date: day, reason: run.reason })
  } else if (!run.skipped) {
    reportZAutoEvent(till, { type: 'done', business_date: day, z_id: run.id })
    const { revenue, tickets } = run.totals
    tell(till, { status: 'done', date: day, revenue, tickets, ...(!run.printed && { print_failed: true }) })
  }
  return run.ok
}
