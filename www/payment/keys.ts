import type { StoreApi } from 'zustand'
import type { Payment } from './payment'

const SCANNER_MS = 60
/** Nobody gives an amount this long that fast; two quick keys in a row are a practised hand. */
const SCANNED_KEYS = 6
const DOUBLE_PRESS_MS = 400

/**
 * Physical keys for the amount. A barcode scanner types faster than anybody and ends with Enter: what it reads is no
 * money, and must not close the ticket. An Enter that is hit twice takes one payment, and none when the first one
 * answered a question.
 */
export function paymentKeys({ getState: payment, subscribe }: StoreApi<Payment>) {
  let last = { key: '', at: Number.NEGATIVE_INFINITY }
  let fast = 0
  const isAsking = ({ busy, naming }: Payment) => busy || naming
  subscribe((now, before) => {
    if (isAsking(before) && !isAsking(now)) last = { key: 'Enter', at: performance.now() }
  })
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
