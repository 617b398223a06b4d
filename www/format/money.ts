import { priceDecimals, r2 } from '@zoltpos/pos-core/money'
import { uiLocale } from './locale'

let currency = 'EUR'

/** From the fiscal profile; anything but a three-letter code leaves the present one. */
export function setCurrency(code: unknown) {
  const wanted = String(code ?? '')
    .trim()
    .toUpperCase()
  if (/^[A-Z]{3}$/.test(wanted)) currency = wanted
}

// Building a formatter costs far more than using it, and a full cart shows fifty amounts.
const formatters = new Map<string, Intl.NumberFormat>()

function formatter(code: string, decimals = 2) {
  const locale = uiLocale()
  const key = `${locale} ${code} ${decimals}`
  let found = formatters.get(key)
  if (!found) {
    found = new Intl.NumberFormat(locale, {
      style: 'currency',
      currency: code,
      minimumFractionDigits: decimals,
      maximumFractionDigits: decimals,
    })
    formatters.set(key, found)
  }
  return found
}

export function formatMoney(amount: number, code = currency, decimals = 2): string {
  try {
    return formatter(code, decimals).format(amount)
  } catch {
    return `${amount.toFixed(decimals)} ${code}`
  }
}

/** Of one piece or one gram, with the parts of a cent that it has. */
export const formatUnitPrice = (price: number): string => formatMoney(price, currency, priceDecimals(price))

/** For a text that names the currency itself. */
export const formatAmount = (amount: number): string =>
  amount.toLocaleString(uiLocale(), { minimumFractionDigits: 2, maximumFractionDigits: 2 })

/** "€5", for a button. */
export const formatWhole = (amount: number): string => formatMoney(amount).replace(/[.,]00(?!\d)/, '')

export function currencySymbol(): string {
  try {
    const parts = formatter(currency).formatToParts(0)
    return parts.find((part) => part.type === 'currency')?.value ?? currency
  } catch {
    return currency
  }
}

/** "1.250" and "1,250,000": no amount has a third decimal. */
const THOUSANDS = /^[1-9]\d{0,2}(?:[.,]\d{3})+(?!\d)/

/** What somebody typed, with a comma or a point; 0 for what is no number. */
export function typedMoney(text = ''): number {
  const plain = text.replace(/\s/g, '').replace(THOUSANDS, (whole) => whole.replace(/[.,]/g, ''))
  return r2(Number.parseFloat(plain.replace(',', '.')) || 0)
}
