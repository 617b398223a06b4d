/*
 * Keeps what is typed as text in the screen store until a key gives it a meaning: a quantity, a
 * code to look up, or with nothing typed the way to the payment.
 */
import { MOST_UNITS } from '@zoltpos/pos-core/cart-lines'
import { translator } from '../../shell/i18n/translator'
import { takePendingQty } from '../cart/adding'
import { useCartStore } from '../cart/cart'
import { tell } from '../message'
import { openPayment } from '../order'
import { usePosScreenStore } from '../screen'
import { enterCode } from './codes'

const screen = usePosScreenStore

export const kpAppend = (text: string) => screen.setState(({ entry }) => ({ entry: entry + text }))
export const kpBackspace = () => screen.setState(({ entry }) => ({ entry: entry.slice(0, -1) }))
export const kpClear = () => screen.setState({ entry: '', pendingQty: null })

/** What is typed becomes the quantity of the next article. */
export function kpQty() {
  // An empty entry or one without leading digits gives NaN, which fails both comparisons, so
  // nothing changes. Zero is ignored too.
  const qty = Number.parseInt(screen.getState().entry, 10)
  if (qty > MOST_UNITS) {
    screen.setState({ entry: '' })
    tell('err', translator.t('retail.qty.invalid'), 3000)
  } else if (qty > 0) screen.setState({ pendingQty: qty, entry: '' })
}

/** Looks the typed code up; with nothing typed it goes on to the payment. */
export async function kpEnter(): Promise<void> {
  const { entry, pendingQty } = screen.getState()
  const code = entry.trim()
  if (code) {
    screen.setState({ entry: '' })
    return enterCode(code, takePendingQty())
  }
  // A quantity that still waits for its article holds the payment back, and so does an empty cart.
  if (pendingQty === null && useCartStore.getState().items.length) await openPayment()
}
