/*
 * Turns the state of the customer display into two lines of at most 20 characters, a release, or
 * null. `veille` goes before any mode; after that the mode picks the texts, and words under
 * `state.pole` replace the Italian ones unless they are blank.
 */
import { fieldsOf, recordsOf, textOf } from '@zoltpos/pos-core/fields'
import { asciiFold } from '@zoltpos/pos-core/fiscal-italy/ascii'
import { numberOf } from '@zoltpos/pos-core/money'
import { pieceName } from './one-piece'

const WIDTH = 20

const poleFit = (text: string) => asciiFold(text).slice(0, WIDTH)

/**
 * Pads on the left only: BENVENUTI DA has 12 characters, so (20 - 12) / 2 = 4 spaces go before it.
 */
function poleCenter(text: string): string {
  const fitted = poleFit(text)
  return ' '.repeat(Math.floor((WIDTH - fitted.length) / 2)) + fitted
}

const poleRight = (text: string) => poleFit(text).padStart(WIDTH)
const euro = (amount: number) => `EUR ${amount.toFixed(2)}`

type PoleLines = [string, string]

/** What the guest reads for the state of the customer display; null leaves the pole as it is. */
export function poleLines(state: Record<string, unknown>): PoleLines | 'release' | null {
  const texts = fieldsOf(state.pole)
  const say = (name: string, otherwise: string) => poleCenter(textOf(texts[name]).trim() || otherwise)
  const shop = textOf(state.business_name).trim()
  const total = numberOf(state.total)

  if (state.veille === true) return 'release'
  switch (state.mode) {
    case 'closed':
      return [say('closed', 'CASSA CHIUSA'), shop ? poleCenter(shop) : ' '.repeat(WIDTH)]
    case 'thanks':
      return [say('thanks1', 'GRAZIE'), say('thanks2', 'ARRIVEDERCI')]
    case 'payment':
      // The raw field is tested because `total` has been through numberOf: without a real amount
      // the pole stays as it is.
      return typeof state.total === 'number' ? ['TOTALE', poleRight(euro(total))] : null
    case 'cart': {
      const last = recordsOf(state.cart)?.at(-1)
      if (!last) return null
      const qty = typeof last.qty === 'number' ? last.qty : 1
      return [poleFit(pieceName({ name: textOf(last.product_name), qty })), poleRight(euro(total))]
    }
    case 'idle':
      return shop ? [say('welcome', 'BENVENUTI DA'), poleCenter(shop)] : 'release'
    default:
      return null
  }
}
