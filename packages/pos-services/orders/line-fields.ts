/** A gift card's number as a line that sells it may carry it; null for anything else. */
export const giftCardCode = (code: unknown): string | null =>
  typeof code === 'string' && /^\d{6,20}$/.test(code) ? code : null
