/*
 * Collects what is typed on the keypad as text in the screen store and turns it into a quantity or
 * an article code. Enter empties the text before the lookup starts; an article's own barcode is
 * tried first, then scale and markdown labels.
 */
import { translator } from '../shell/i18n/translator'
import { addProductDirect, takePendingQty } from './adding'
import { useCartStore } from './cart'
import { tell } from './message'
import { openPayment } from './order'
import { findByBarcode, tryMarkdownBarcode, tryScaleBarcode } from './price-labels'
import { classifyScanCode } from './scan-codes'
import { usePosScreenStore } from './screen'

const screen = usePosScreenStore

export const kpAppend = (text: string) => screen.setState(({ entry }) => ({ entry: entry + text }))
export const kpBackspace = () => screen.setState(({ entry }) => ({ entry: entry.slice(0, -1) }))
export const kpClear = () => screen.setState({ entry: '', pendingQty: null })

/** What is typed becomes the quantity of the next article. */
export function kpQty() {
  // parseInt gives NaN for an empty entry, which fails the comparison below and leaves the store
  // as it was; "3x" gives 3.
  const qty = Number.parseInt(screen.getState().entry, 10)
  if (qty > 0) screen.setState({ pendingQty: qty, entry: '' })
}

/** Looks the typed code up; with nothing typed it goes on to the payment. */
export async function kpEnter(): Promise<void> {
  const { entry, pendingQty } = screen.getState()
  const code = entry.trim()
  if (code) {
    screen.setState({ entry: '' })
    return enterCode(code, takePendingQty())
  }
  // A quantity still waiting for its article keeps Enter from opening the payment.
  if (pendingQty === null && useCartStore.getState().items.length) await openPayment()
}

async function enterCode(code: string, qty: number) {
  const kind = classifyScanCode(code)
  if (kind) throw new Error(`not built: ${kind} codes at the register`)
  const product = await findByBarcode(code)
  if (!product) {
    if ((await tryScaleBarcode(code)) || (await tryMarkdownBarcode(code, qty))) return
    tell('err', translator.t('pos.scan_not_found', { code }), 2000)
    return
  }
  // addProductDirect is given no quantity, so it goes back into the store first.
  screen.setState({ pendingQty: qty })
  addProductDirect(product, product.matched_variant)
}
