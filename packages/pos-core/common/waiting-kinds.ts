/** Whatever waits for the back office, as the reset screen names it. */
export const WAITING_KINDS = [
  'receipts',
  'voids',
  'catalog',
  'emails',
  'cancellations',
  'activity',
  'timeclock',
  'customers',
  'combos',
  'closures',
  'loyalty',
  'floor',
  'paymentCorrections',
  'fdmJournal',
  'giftCards',
] as const

export type WaitingKind = (typeof WAITING_KINDS)[number]
