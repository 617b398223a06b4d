// Nobody sells for more than this; a runaway number must not turn a total into infinity.
const LARGEST = 1e12

/** A number as records carry it: missing and unreadable ones count as 0. */
export function numberOf(value: unknown): number {
  const number = Number(value)
  return Number.isNaN(number) ? 0 : Math.min(Math.max(number, -LARGEST), LARGEST)
}

/** Whole cents of an amount in euros; an exact half goes up, also below zero. */
export const toCents = (amount: number): number => Math.round(amount * 100) + 0

/**
 * An amount in euros rounded to cents. The product is the binary one, so 1.005 gives 1.00: both halves of the
 * till and every stored receipt count on it.
 */
export const r2 = (amount: number): number => toCents(amount) / 100

/** A price for a gram, or for one of many, may have parts of a cent; what a division left has two decimals. */
export const priceDecimals = (price: number): number =>
  [2, 3, 4].find((decimals) => Math.abs(price - Number(price.toFixed(decimals))) < 1e-9) ?? 2

/** The amount as coins can pay it: the nearest multiple of the smallest coin, a half going up. */
export function roundToCashStep(amount: number, step?: number | null): number {
  const coin = toCents(numberOf(step))
  if (coin <= 1) return amount
  return (Math.round(toCents(amount) / coin) * coin) / 100 + 0
}
