// Three texts for a moment, one function for each. No function here looks at the clock.

export type Instant = number | Date

export const pad2 = (value: number): string => String(value).padStart(2, '0')

/** The database's own form, in UTC: "2027-01-04 09:00:00". */
export const utcStamp = (at: Instant): string => isoStamp(at).slice(0, 19).replace('T', ' ')

/** ISO 8601 in UTC, with milliseconds: "2027-01-04T09:00:00.000Z". */
export const isoStamp = (at: Instant): string => new Date(at).toISOString()

/** The time on the till's wall: "2027-01-04 10:00:00". */
export function localStamp(at: Instant): string {
  const date = new Date(at)
  const time = [date.getHours(), date.getMinutes(), date.getSeconds()].map(pad2).join(':')
  return `${localDateISO(date)} ${time}`
}

/** The till's calendar date: "2027-01-04". */
export function localDateISO(at: Instant): string {
  const date = new Date(at)
  return `${String(date.getFullYear()).padStart(4, '0')}-${pad2(date.getMonth() + 1)}-${pad2(date.getDate())}`
}

/**
 * A local day as the database's UTC texts: from the first, up to but not including the second. A shop whose day
 * changes at night gives the hour at which it does. Nothing lies on a day that no calendar has.
 */
export function localDayBounds(day: string, hour = 0): { from: string; until: string } {
  const [year = 0, month = 1, date = 1] = day.split('-').map(Number)
  // Hours after midnight: some nights have one more or less.
  const changeAfter = (midnight: Date) => new Date(midnight.getTime() + hour * 3_600_000)
  const begin = changeAfter(new Date(year, month - 1, date))
  if (localDateISO(begin) !== day) return { from: '9999', until: '9999' }
  return {
    from: utcStamp(begin),
    until: utcStamp(changeAfter(new Date(year, month - 1, date + 1))),
  }
}

const STAMP = /^(\d{4}-\d\d-\d\d)(?:[T ](\d\d:\d\d(?::\d\d(?:\.\d+)?)?) ?(Z|[+-]\d\d:?\d\d)?)?$/i

/**
 * Milliseconds of a stored stamp, or null when it is none. Without a zone it is UTC, or local time where a person
 * typed it.
 */
export function readStamp(
  text: string | null | undefined,
  withoutZone: 'utc' | 'local' = 'utc',
): number | null {
  const [, date, time, zone] = STAMP.exec(text?.trim() ?? '') ?? []
  if (!date) return null
  const offset = zone
    ? zone.toUpperCase().replace(/(\d\d)(\d\d)$/, '$1:$2')
    : withoutZone === 'utc'
      ? 'Z'
      : ''
  const at = Date.parse(time ? `${date}T${time}${offset}` : date)
  return Number.isNaN(at) ? null : at
}

/** The local date of a stored stamp; a bare date stays as it is. */
export function sqliteUtcToLocalDate(text: string | null | undefined): string {
  const stamp = text?.trim() ?? ''
  const at = readStamp(stamp)
  if (at === null) return ''
  return stamp.length === 10 ? stamp : localDateISO(at)
}

/** "HH:MM" on the till's wall for a stored stamp. */
export function clockTimeOf(text: string | null | undefined): string {
  const at = readStamp(text)
  return at === null ? (text?.trim() ?? '').slice(11, 16) : localStamp(at).slice(11, 16)
}

function formatOffset(minutes: number): string {
  const size = Math.abs(minutes)
  return `${minutes < 0 ? '-' : '+'}${pad2(Math.floor(size / 60))}:${pad2(size % 60)}`
}

/** Wall-clock time in a zone with its offset: "2025-07-01T12:00:00+02:00". An unusable zone gives the till's own. */
export function zonedRfc3339(at: Instant, timeZone: string): string {
  const second = Math.floor(new Date(at).getTime() / 1000) * 1000
  const wall = wallClock(second, timeZone)
  if (!wall) {
    return localStamp(second).replace(' ', 'T') + formatOffset(-new Date(second).getTimezoneOffset())
  }
  return wall + formatOffset(Math.round((Date.parse(`${wall}Z`) - second) / 60_000))
}

// Building a formatter costs far more than using it.
const formatters = new Map<string, Intl.DateTimeFormat>()

function wallClock(at: number, timeZone: string): string | null {
  try {
    let formatter = formatters.get(timeZone)
    if (!formatter) {
      formatter = new Intl.DateTimeFormat('en-GB', {
        timeZone,
        hourCycle: 'h23',
        year: 'numeric',
        month: '2-digit',
        day: '2-digit',
        hour: '2-digit',
        minute: '2-digit',
        second: '2-digit',
      })
      formatters.set(timeZone, formatter)
    }
    const parts = Object.fromEntries(formatter.formatToParts(at).map((part) => [part.type, part.value]))
    return `${parts.year?.padStart(4, '0')}-${parts.month}-${parts.day}T${parts.hour}:${parts.minute}:${parts.second}`
  } catch {
    return null
  }
}
