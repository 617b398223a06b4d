import { uiLocale } from './locale'

/** 2, 0.25 or 1.5: weighed goods and shares of a dish have three decimals at most. */
export const quantityText = (qty: number): string =>
  qty.toLocaleString(uiLocale(), { maximumFractionDigits: 3, useGrouping: false })
