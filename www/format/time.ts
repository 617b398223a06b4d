import { localDateISO, readStamp } from '@zoltpos/pos-core/time'
import { translator } from '../shell/i18n/translator'
import { dateLocale } from './locale'

/** A stamp of the main process: a bare date is local midnight, a time without a zone is UTC. */
export function parseServerTimestamp(value: string | null | undefined): Date {
  const text = value?.trim() ?? ''
  const [, y, m, d] = /^(\d{4})-(\d\d)-(\d\d)$/.exec(text) ?? []
  if (y) return new Date(Number(y), Number(m) - 1, Number(d))
  const at = readStamp(text)
  return new Date(at ?? (text || Number.NaN))
}

const DATE: Intl.DateTimeFormatOptions = { day: '2-digit', month: '2-digit', year: 'numeric' }
const WEEKDAY: Intl.DateTimeFormatOptions = { weekday: 'short', day: 'numeric' }
const TIME: Intl.DateTimeFormatOptions = { hour: '2-digit', minute: '2-digit' }

const formatters = new Map<string, Intl.DateTimeFormat>()

function format(value: string | null | undefined, form: Intl.DateTimeFormatOptions) {
  const date = parseServerTimestamp(value)
  if (Number.isNaN(date.getTime())) return value ?? ''
  const key = `${dateLocale()} ${form.hour} ${form.weekday}`
  let formatter = formatters.get(key)
  if (!formatter) {
    formatter = new Intl.DateTimeFormat(dateLocale(), form)
    formatters.set(key, formatter)
  }
  return formatter.format(date)
}

export const formatUiDate = (value: string | null | undefined) => format(value, DATE)
export const formatTime = (value: string | null | undefined) => format(value, TIME)
export const formatDateTime = (value: string | null | undefined) =>
  Number.isNaN(parseServerTimestamp(value).getTime())
    ? (value ?? '')
    : `${formatUiDate(value)} ${formatTime(value)}`

/** When somebody comes for an order: a time as it was typed, or a stamp in the shop's own time. */
export function pickupParts(value: string | null | undefined): { day: string; time: string } {
  const [, day = '', time] = /^(\d{4}-\d\d-\d\d)[T ](\d\d:\d\d)/.exec(value ?? '') ?? []
  return { day: day === localIsoDate() ? '' : formatUiDate(day), time: time ?? value ?? '' }
}

/** The same in few letters: "12:30" today, else "Sun 3 12:30". */
export function pickupBrief(value: string | null | undefined): string {
  const { day, time } = pickupParts(value)
  return day ? `${format(value?.slice(0, 10), WEEKDAY)} ${time}` : time
}

export const localIsoDate = (date: Date = new Date()) => localDateISO(date)

/** How long somebody has to wait: "45 seconds", "2 minutes". */
export function formatWait(seconds: unknown): string {
  const wait = Math.max(1, Math.ceil(Number(seconds) || 0))
  return wait < 60
    ? translator.t('common.wait_seconds', { count: wait })
    : translator.t('common.wait_minutes', { count: Math.ceil(wait / 60) })
}

/** The age of an order or ticket: "45m", "2h 5m". */
export function formatElapsed(value: string | null | undefined, now = Date.now()): string {
  const minutes = Math.max(0, Math.floor((now - parseServerTimestamp(value).getTime()) / 60_000))
  if (Number.isNaN(minutes)) return ''
  if (minutes === 0) return translator.t('common.just_now')
  return minutes < 60 ? `${minutes}m` : `${Math.floor(minutes / 60)}h ${minutes % 60}m`
}
