interface Cover {
  price: unknown
  /** Null when nobody counted the guests. */
  guests: number | null
  vatRate: unknown
}

/** "2,50" as well as "2.50". */
const priceOf = (price: unknown) =>
  typeof price === 'number' ? price : Number.parseFloat(String(price ?? '').replace(',', '.'))

const isCharged = ({ price, guests }: Cover) =>
  priceOf(price) > 0 && Number.isFinite(priceOf(price)) && !!guests && guests >= 1

const isRate = (rate: unknown): rate is number =>
  typeof rate === 'number' && Number.isFinite(rate) && rate >= 0

/** The line that a table's guests pay for bread and linen; null where there is none. */
export function coverChargeLine(cover: Cover) {
  const { price, guests, vatRate } = cover
  if (!isCharged(cover) || !isRate(vatRate)) return null
  const unit_price = Math.round(priceOf(price) * 100) / 100
  return { qty: Math.trunc(guests!), unit_price, vat_rate: vatRate }
}

/** The guests would pay a cover, but nobody knows at which rate. */
export const coverVatMissing = (cover: Cover) => isCharged(cover) && !isRate(cover.vatRate)
