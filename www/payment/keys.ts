import type { StoreApi } from 'zustand'
import type { Payment } from './payment'

const DOUBLE_PRESS_MS = 400

/**
 * Physical keys for the amount. What a barcode reader types is no money, and its Enter (`isCode`) must not close the
 * ticket. An Enter that is hit twice takes one payment, and none when the first one answered a question.
 */
export function paymentKeys({ getState: payment, subscribe }: StoreApi<Payment>) {
  let last = { key: '', at: Number.NEGATIVE_INFINITY }
  const isAsking = ({ busy, naming }: Payment) => busy || naming
  subscribe((now, before) => {
    if (isAsking(before) && !isAsking(now)) last = { key: 'Enter', at: performance.now() }
  })
  return (key: string, at: number, isCode: boolean) => {
    const again = key === last.key && at - last.at < DOUBLE_PRESS_MS
    last = { key, at }
    if (/^\d$/.test(key)) payment().press(key)
    else if (key === 'Backspace') payment().erase()
    else if (key !== 'Enter' || again) return
    else if (isCode) payment().clear()
    else payment().validate()
  }
}
