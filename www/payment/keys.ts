import type { Payment } from './payment'

const SCANNER_MS = 60
/** Nobody gives an amount this long that fast; two quick keys in a row are a practised hand. */
const SCANNED_KEYS = 6
const DOUBLE_PRESS_MS = 400

/**
 * Physical keys for the amount. A barcode scanner types faster than anybody and ends with Enter: what it reads is no
 * money, and must not close the ticket. An Enter that is held or hit twice takes one payment.
 */
export function paymentKeys(payment: () => Pick<Payment, 'press' | 'erase' | 'clear' | 'validate'>) {
  let last = { key: '', at: Number.NEGATIVE_INFINITY }
  let fast = 0
  return (key: string, at: number) => {
    const pause = at - last.at
    const again = key === last.key && pause < DOUBLE_PRESS_MS
    fast = pause < SCANNER_MS ? fast + 1 : 0
    last = { key, at }
    if (/^\d$/.test(key)) payment().press(key)
    else if (key === 'Backspace') payment().erase()
    else if (key !== 'Enter' || again) return
    else if (fast >= SCANNED_KEYS) payment().clear()
    else payment().validate()
  }
}
