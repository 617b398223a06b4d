import { randomUUID } from 'node:crypto'
import { addDays } from '@zoltpos/closure/business-day'
import { readSetting, writeSetting } from '@zoltpos/local-db/settings'
import type { Db, Tx } from '@zoltpos/local-db/store'
import { zonedRfc3339 } from '@zoltpos/pos-core/time'
import type { FdmConfig } from './device/config'
import { isTerminal, posIdOf, profileKind, sharedPeriodId } from './role'
import type { FdmTill } from './till'

/** The business day that events are booked on, from its first event to its Z. */
export interface Period {
  id: string
  bookingDate: string
}

const HOUR = 3_600_000
const ZONE = 'Europe/Brussels'

export const isDate = (text: unknown): text is string =>
  typeof text === 'string' && /^\d{4}-\d{2}-\d{2}$/.test(text)

const isUuid = (text: string) => /^[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}$/.test(text)
export const isAnyUuid = (text: unknown): text is string =>
  typeof text === 'string' && isUuid(text.toLowerCase())

/** Belgian wall time. Throws while the till's clock can't be trusted: the module keeps what it is told for years. */
function fiscalTime({ app }: Pick<FdmTill, 'app'>, at: number): string {
  const problem = app.clockProblem()
  if (problem) throw new Error(`clock_${problem.reason}`)
  return zonedRfc3339(at, ZONE)
}

/** The same with milliseconds, as events carry it. */
export const posDateTimeOf = (till: Pick<FdmTill, 'app'>, at: number): string =>
  fiscalTime(till, at).replace(/(T\d\d:\d\d:\d\d)/, `$1.${String(at % 1000).padStart(3, '0')}`)

type DayConfig = Pick<FdmConfig, 'dayChangeHour'>

export const businessDate = (till: Pick<FdmTill, 'app'>, { dayChangeHour }: DayConfig, at: number): string =>
  fiscalTime(till, at - dayChangeHour * HOUR).slice(0, 10)

export function openPeriod(db: Db): Period | null {
  const id = readSetting(db, 'fdm.booking_period_id') ?? ''
  if (!isUuid(id) || id.startsWith('00000000-')) return null
  const date = readSetting(db, 'fdm.booking_date')
  if (isDate(date)) return { id, bookingDate: date }
  const first = db
    .prepare<{ booking_date: string }>(
      'SELECT booking_date FROM fdm_events WHERE booking_period_id = ? ORDER BY total_counter LIMIT 1',
    )
    .get(id)
  return first ? { id, bookingDate: first.booking_date } : null
}

/** The open period, else the one that an event at this time will open. A day that has its Z gets no more events. */
export function periodFor(till: FdmTill, config: DayConfig, at: number): Period {
  followMainZ(till)
  const open = openPeriod(till.db)
  if (open) return open
  const today = businessDate(till, config, at)
  const lastZ = till.settings.text('fdm.last_z_booking_date')
  const bookingDate = lastZ && today <= lastZ ? addDays(lastZ, 1) : today
  const posId = posIdOf(till.db)
  const shared = profileKind(till.db) && posId
  return { id: shared ? sharedPeriodId(posId, bookingDate) : randomUUID(), bookingDate }
}

export function storePeriod(tx: Tx, { id, bookingDate }: Period) {
  writeSetting(tx, 'fdm.booking_period_id', id)
  writeSetting(tx, 'fdm.booking_date', bookingDate)
}

export function closePeriod(tx: Tx, bookingDate: string) {
  writeSetting(tx, 'fdm.last_z_booking_date', bookingDate)
  tx.prepare("DELETE FROM settings WHERE key IN ('fdm.booking_period_id', 'fdm.booking_date')").run()
}

/** A terminal has no Z of its own: its day ends with the main till's. */
function followMainZ({ db }: Pick<FdmTill, 'db'>) {
  if (!isTerminal(db)) return
  const mainZ = readSetting(db, 'fdm.main_last_z_booking_date')
  if (!isDate(mainZ)) return
  const lastZ = readSetting(db, 'fdm.last_z_booking_date') ?? ''
  const open = openPeriod(db)
  const closes = open !== null && open.bookingDate <= mainZ
  if (!closes && lastZ >= mainZ) return
  const latest = [lastZ, mainZ].sort().at(-1)!
  db.write((tx) => (closes ? closePeriod(tx, latest) : writeSetting(tx, 'fdm.last_z_booking_date', latest)))
}

export const hasEvents = (db: Db, periodId: string): boolean =>
  db.prepare('SELECT 1 FROM fdm_events WHERE booking_period_id = ? LIMIT 1').get(periodId) !== undefined
