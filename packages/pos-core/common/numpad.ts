/*
 * Keeps a typed amount as a string of digits that stand for cents, so no decimal point is ever
 * handled. Each function takes the entry and returns the next one or its value, and holds no state
 * itself.
 */
import { numberOf, toCents } from './money'

/** Typed digits, meaning cents; null while nothing is typed. */
export type CentsEntry = string | null

const MAX_DIGITS = 8
/**
 * The largest number of MAX_DIGITS digits; the two must change together.
 */
const MAX_CENTS = 99_999_999

export function numpadAppend(entry: CentsEntry, key: string): string {
  const digits = entry ?? ''
  if (!/^\d+$/.test(key)) return digits
  // The lookahead spares the last digit, so "00" becomes "0" and not an empty text. Zeros go
  // before the cut, so they don't use up places.
  return (digits + key).replace(/^0+(?=\d)/, '').slice(0, MAX_DIGITS)
}

export const numpadBackspace = (entry: CentsEntry): CentsEntry =>
  entry && entry.length > 1 ? entry.slice(0, -1) : null

/** The quick-cash buttons. */
export function numpadAddAmount(entry: CentsEntry, amount: number): string {
  const cents = numberOf(entry) + toCents(numberOf(amount))
  return String(Math.min(Math.max(cents, 0), MAX_CENTS))
}

export const numpadValue = (entry: CentsEntry): number | null =>
  entry === null ? null : numberOf(entry) / 100
