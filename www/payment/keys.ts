import type { Payment } from './payment'

const SCANNER_MS = 60

/**
 * Physical keys for the amount. A barcode scanner types faster than anybody and ends with Enter: what it reads is no
 * money, and must not close the ticket.
 */
export function paymentKeys(payment: () => Pick<Payment, 'press' | 'erase' | 'clear' | 'validate'>) {
  let lastAt = Number.NEGATIVE_INFINITY
  return (key: string, at: number) => {
    const scanned = at - lastAt < SCANNER_MS
    lastAt = at
    if (/^\d$/.test(key)) payment().press(key)
    else if (key === 'Backspace') payment().erase()
    else if (key === 'Enter') scanned ? payment().clear() : payment().validate()
  }
}
