/**
 * "42", or "1/2026" for a receipt of another year, as the till writes them. Not every tablet's number pad has a slash.
 * Null when it is neither: half a year would find a receipt of this one.
 */
export function readReceiptNumber(text: string): { number: number; year?: number } | null {
  const [, digits = '', year] = /^[\s#]*(\d+)\s*(?:[/.,-]\s*(\d+))?/.exec(text) ?? []
  const number = Number(digits)
  if (number <= 0) return null
  if (!year) return { number }
  return /^(20)?\d\d$/.test(year) ? { number, year: 2000 + (Number(year) % 100) } : null
}
