import { type Media, type PaymentLine, sumPayments } from './payments'

/** What a shop may protect with a supervisor's PIN. */
export type ShopRight =
  | 'ticket_cancel'
  | 'close_x'
  | 'close_z'
  | 'refund'
  | 'refund_voucher'
  | 'vidange'
  | 'discount'
  | 'item_void'
  | 'drawer_open'
  | 'reprint'
  | 'hold_resume'
  | 'change_lang'

/** What is protected in every shop. */
export type FixedRight =
  'quit_app' | 'hold_ticket' | 'ticket_reopen' | 'payment_check' | 'payment_other' | 'kds_settings'

type Paid = readonly Pick<PaymentLine, 'media' | 'amount'>[]

const sumOf = (lines: Paid, wanted: Media) => sumPayments(lines.filter(({ media }) => media === wanted))

/** A receipt that was paid otherwise than it says: for more of what no payment takes without a supervisor, he is asked, too. */
export const rightsToCorrect = (before: Paid, after: Paid): FixedRight[] =>
  (['check', 'other'] as const)
    .filter((media) => sumOf(after, media) > sumOf(before, media))
    .map((media) => `payment_${media}` as const)

/** The settings that say what this shop protects; the first that can be read counts. */
export const PROTECTED_BY = ['supervisor.actions', 'cloud.supervisor.actions'] as const

const DEFAULT_SUPERVISOR_ACTIONS: readonly ShopRight[] = [
  'ticket_cancel',
  'close_x',
  'close_z',
  'hold_resume',
  'refund_voucher',
  'vidange',
  'refund',
]

/** Settings that cannot be read protect what is protected by default, never nothing. */
export function protectedActions(stored: readonly (string | null)[]): readonly string[] {
  for (const text of stored) {
    try {
      const actions = JSON.parse(text ?? '')
      if (Array.isArray(actions)) return actions.map(String)
    } catch {
      // The next one.
    }
  }
  return DEFAULT_SUPERVISOR_ACTIONS
}
