import { type Media, mediaOfCard, type PaymentLine } from '@zoltpos/pos-core/payments'

/** A card that a terminal charged, for an order whose ticket is not closed yet. */
export interface PendingCardAuth {
  orderId: string
  cents: number
  /** When, in milliseconds. */
  at: number
  label?: string
  media?: Media
  /** The cashier saw it on a terminal of its own; the till didn't hear it from one. */
  byHand?: boolean
  dishes?: PaymentLine['dishes']
}

type Stored = Record<string, Omit<PendingCardAuth, 'orderId'>>

/** In the browser's storage, so that a reload or a failed closing never charges the card again. */
export const CARD_AUTH_KEY = 'zoltpos.pendingCardAuth.v1'
const REUSE_MS = 12 * 3600_000

let cache: Map<string, PendingCardAuth> | undefined

export function loadCardAuths(): Map<string, PendingCardAuth> {
  if (cache) return cache
  cache = new Map()
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(CARD_AUTH_KEY) ?? '{}')
    for (const [orderId, auth] of Object.entries((stored ?? {}) as Stored)) {
      if (typeof auth?.cents !== 'number' || !(auth.cents > 0) || typeof auth.at !== 'number') continue
      const { cents, at, label, media, byHand, dishes } = auth
      cache.set(orderId, { orderId, cents, at, label, media, byHand, dishes })
    }
  } catch {
    // Without storage they last until the page closes.
  }
  return cache
}

function saveCardAuths() {
  const stored: Stored = {}
  for (const { orderId, ...auth } of loadCardAuths().values()) stored[orderId] = auth
  try {
    localStorage.setItem(CARD_AUTH_KEY, JSON.stringify(stored))
  } catch {
    // As above.
  }
}

export function rememberCardAuth(
  orderId: string | null | undefined,
  cents: number,
  at = Date.now(),
  details: Pick<PendingCardAuth, 'label' | 'media' | 'byHand' | 'dishes'> = {},
) {
  if (!orderId || !(cents > 0)) return
  loadCardAuths().set(orderId, { orderId, cents: Math.round(cents), at, ...details })
  saveCardAuths()
}

export const getCardAuth = (orderId: string | null | undefined): PendingCardAuth | null =>
  (orderId && loadCardAuths().get(orderId)) || null

export function forgetCardAuth(orderId: string | null | undefined) {
  if (orderId && loadCardAuths().delete(orderId)) saveCardAuths()
}

type CardAuthMatch =
  | { kind: 'none' }
  /** The card paid this very amount already. */
  | { kind: 'reuse'; cents: number }
  | { kind: 'mismatch'; authorizedCents: number }

export function matchCardAuth(
  orderId: string | null | undefined,
  cents: number,
  now = Date.now(),
): CardAuthMatch {
  const auth = getCardAuth(orderId)
  if (!auth) return { kind: 'none' }
  if (auth.cents === Math.round(cents) && now - auth.at <= REUSE_MS)
    return { kind: 'reuse', cents: auth.cents }
  return { kind: 'mismatch', authorizedCents: auth.cents }
}

export function cardAuthDetails(result: { cardLabel?: string | null; cardType?: string | null }) {
  const media = mediaOfCard(result.cardType)
  return { ...(result.cardLabel && { label: result.cardLabel }), ...(media && { media }) }
}

const UNCHARGED = new Set<unknown>([
  'DECLINED',
  'BUSY',
  'LESS_DUE',
  'PAID_ELSEWHERE',
  'TERMINAL_ERROR',
  'FDM_ORDER_IS_REAL',
  'FDM_ORDER_IS_TRAINING',
])

/** Nothing was charged: the terminal may be asked again. */
export const isRetryableTerminalCode = (code: unknown): boolean => UNCHARGED.has(code)
