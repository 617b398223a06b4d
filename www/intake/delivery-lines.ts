import type { DeliveryFee, DeliveryOrder } from '@zoltpos/cloud-sync/orders/incoming'
import type { IntakeItem } from '@zoltpos/pos-core/intake'
import type { TextKey } from '../shell/i18n/keys'
import { matchDeliveryCombo, matchDeliveryProduct, modifierNotes } from '../state/delivery'

/** What the till knows of its own articles when it reads a platform's order. */
export interface IntakeCatalogue {
  products: {
    id: string
    name: string
    sku?: string | null
    barcode?: string | null
    vat_rate?: number | null
  }[]
  combos: { id: string; name: string; vat_rate?: number | null }[]
  defaultVat: number | null
  vatRates: number[]
}

/** A line's name → the rate that the cashier chose. */
export type ConfirmedRates = Record<string, number>

const known = (rate: number | null | undefined): number => {
  if (rate === null || rate === undefined) throw new Error('vat_unknown')
  return rate
}

/** The platform's lines at the platform's prices; a menu stands without its article, at its own rate. */
export function mapDeliveryLines(
  { lines }: Pick<DeliveryOrder, 'lines'>,
  { products, combos, defaultVat }: IntakeCatalogue,
  confirmed: ConfirmedRates = {},
): IntakeItem[] {
  return lines
    .filter(({ qty }) => Number(qty) > 0)
    .map((line) => {
      const product = matchDeliveryProduct(line, products)
      const combo = product ? undefined : matchDeliveryCombo(line, combos)
      const notes = modifierNotes(line.modifiers)
      return {
        product_id: product?.id ?? '',
        name: line.name,
        qty: Number(line.qty),
        unit_price: Number(line.unit_price) || 0,
        vat_rate: known(product?.vat_rate ?? combo?.vat_rate ?? confirmed[line.name] ?? defaultVat),
        ...(notes.length > 0 && { note: notes.join(', ') }),
      }
    })
}

export const feeLabel = (code: DeliveryFee['code']): TextKey => `delivery.fee_${code}`

/** One line for each fee of the platform, at the rate of the dearest dish. */
export function buildDeliveryFeeLines(
  { fees }: Pick<DeliveryOrder, 'fees'>,
  items: readonly IntakeItem[],
  { defaultVat, vatRates }: IntakeCatalogue,
  label: (code: DeliveryFee['code']) => string,
): IntakeItem[] {
  const amount = ({ qty, unit_price }: IntakeItem) => qty * unit_price
  const dearest = items.reduce<IntakeItem | undefined>(
    (best, item) => (best && amount(best) >= amount(item) ? best : item),
    undefined,
  )
  return (fees ?? [])
    .filter((fee) => fee.amount > 0)
    .map((fee) => ({
      product_id: '',
      name: label(fee.code),
      qty: 1,
      unit_price: fee.amount,
      vat_rate: fee.code === 'deposit' && vatRates.includes(0) ? 0 : known(dearest?.vat_rate ?? defaultVat),
    }))
}
