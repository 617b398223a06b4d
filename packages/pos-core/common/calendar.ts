/*
 * Reads, checks, formats and shifts the dates and clock times that forms keep as text. Text goes
 * through a parser that answers null for what is no real date or time, and the numbers go back to
 * text with leading zeros, so that dates can be compared as plain strings. Whatever depends on the
 * calendar itself, such as month lengths and weekdays, goes through one UTC date builder, so the
 * time zone of the machine has no say in it.
 */
import { type Instant, localDateISO, pad2 } from './time'

// Calendar dates and clock times as forms hold them: "2027-01-04", "09:30".

interface Ymd {
  y: number
  /** 1 to 12 */
  m: number
  d: number
}

export const twoDigits = pad2

/**
 * Day 0 of the next month is the last day of this one: for February 2024 that is day 0 of March,
 * so 29. December works too, as month 13 rolls over into the next year.
 */
export const daysInMonth = (y: number, m: number): number => utcDate(y, m + 1, 0).getUTCDate()

export function parseYmd(text: string | null | undefined): Ymd | null {
  // Anchored at the start alone, so a time may follow the date.
  const match = /^(\d{4})-(\d\d)-(\d\d)/.exec(text ?? '')
  if (!match) return null
  const [y, m, d] = match.slice(1).map(Number) as [number, number, number]
  // The range of the month has to be checked first: daysInMonth would roll month 13 over into
  // January and answer 31.
  return m >= 1 && m <= 12 && d >= 1 && d <= daysInMonth(y, m) ? { y, m, d } : null
}

export const formatYmd = (y: number, m: number, d: number): string =>
  `${String(y).padStart(4, '0')}-${twoDigits(m)}-${twoDigits(d)}`

export function parseHm(text: string | null | undefined): { h: number; min: number } | null {
  const match = /^(\d{1,2}):(\d\d)/.exec(text ?? '')
  if (!match) return null
  const h = Number(match[1])
  const min = Number(match[2])
  return h <= 23 && min <= 59 ? { h, min } : null
}

export const formatHm = (h: number, min: number): string => `${twoDigits(h)}:${twoDigits(min)}`

/** Weeks of seven cells from Monday on; null where the month has no day. */
export function monthGrid(y: number, m: number): (number | null)[][] {
  // getUTCDay counts from Sunday as 0; the shift makes Monday 0 and Sunday 6, which is the number
  // of empty cells before day 1.
  const blanks = (weekday(y, m, 1) + 6) % 7
  const days = daysInMonth(y, m)
  const rows = Math.ceil((blanks + days) / 7)
  return Array.from({ length: rows }, (_, row) =>
    Array.from({ length: 7 }, (_, column) => {
      // With 6 blanks, as in June 2025, row 5 and column 0 give 35 - 6 + 1 = 30.
      const day = row * 7 + column - blanks + 1
      return day >= 1 && day <= days ? day : null
    }),
  )
}

export function addMonths(y: number, m: number, by: number): { y: number; m: number } {
  // Months counted through from year 0. January 2024 less one is 24287; floored by 12 that is
  // 2023, and the remainder 11 makes December.
  const index = y * 12 + (m - 1) + by
  const year = Math.floor(index / 12)
  return { y: year, m: index - year * 12 + 1 }
}

export const todayYmd = (now: Instant): string => localDateISO(now)

/** Bounds may carry a time; only their date counts. */
export const ymdInRange = (date: string, min?: string | null, max?: string | null): boolean =>
  !(min && date < min.slice(0, 10)) && !(max && date > max.slice(0, 10))

export function formatYmdLocal(text: string | null | undefined, locale: string | undefined): string {
  const date = parseYmd(text)
  if (!date) return ''
  try {
    // Counted in UTC, so that no time zone shifts the day.
    return new Intl.DateTimeFormat(locale, {
      day: '2-digit',
      month: '2-digit',
      year: 'numeric',
      timeZone: 'UTC',
    }).format(utcDate(date.y, date.m, date.d))
  } catch {
    return `${twoDigits(date.d)}/${twoDigits(date.m)}/${String(date.y).padStart(4, '0')}`
  }
}

const weekday = (y: number, m: number, d: number) => utcDate(y, m, d).getUTCDay()

// `Date.UTC` takes the years 0 to 99 for 1900 to 1999.
function utcDate(y: number, m: number, d: number): Date {
  // Starts at midnight UTC, and setUTCFullYear takes the year as it stands. Days and months out of
  // range roll over, which daysInMonth relies on.
  const date = new Date(0)
  date.setUTCFullYear(y, m - 1, d)
  return date
}
