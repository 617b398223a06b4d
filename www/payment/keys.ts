import type { StoreApi } from 'zustand'
import { createScanRecognizer } from '../shell/keys'
import type { Payment } from './payment'

const DOUBLE_PRESS_MS = 400

/**
 * Physical keys for the amount. A barcode scanner types faster than anybody and ends with Enter: what it reads is no
 * money, and must not close the ticket. An Enter that is hit twice takes one payment, and none when the first one
 * answered a question.
 */
export function paymentKeys({ getState: payment, subscribe }: StoreApi<Payment>) {
  let last = { key: '', at: Number.NEGATIVE_INFINITY }
  const isReading = createScanRecognizer()
  const isAsking = ({ busy, naming }: Payment) => busy || naming
  subscribe((now, before) => {
    if (isAsking(before) && !isAsking(now)) last = { key: 'Enter', at: performance.now() }
  })
  return (key: string, at: number) => {
    const again = key === last.key && at - last.at < DOUBLE_PRESS_MS
    const scanned = isReading(at)
    last = { key, at }
    if (/^\d$/.test(key)) payment().press(key)
    else if (key === 'Backspace') payment().erase()
    else if (key !== 'Enter' || again) return
    else if (scanned) payment().clear()
    else payment().validate()
  }
}
