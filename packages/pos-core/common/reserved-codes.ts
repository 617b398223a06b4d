/** Printed codes of 14 digits that are money, so no product may carry them. */
export function reservedCodeKind(code: unknown): 'gift_card' | 'coupon' | null {
  const text = String(code ?? '').trim()
  if (/^29\d{12}$/.test(text)) return 'gift_card'
  return /^28\d{12}$/.test(text) ? 'coupon' : null
}

/** Also what only looks like a gift card, a coupon, a deposit voucher or a held ticket: never a loyalty card. */
export const isReservedCode = (code: unknown): boolean =>
  /^(29\d{8,}|28\d{2,})$|^(vd|hold)/i.test(String(code ?? '').trim())
