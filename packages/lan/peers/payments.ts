import type { Db } from '@zoltpos/local-db/store'
import { storedRecord } from '@zoltpos/local-db/stored-json'
import { stillDue } from '@zoltpos/pos-services/orders/due'
import { hasValidReceipt } from '@zoltpos/pos-services/orders/paid'
import type { Till } from '@zoltpos/till/till'
import type { PeerFetch } from './client'

/** Nobody at the counter waits longer for a till that doesn't answer. */
const PATIENCE_MS = 500

/**
 * One bill, one payment: before a till signs, it tells the others that it takes the money. Of two that do so at the
 * same moment the one with the lower id goes on, which both find out by themselves.
 */
export interface PaymentClaims {
  /** Null when another till takes the payment; else the function that says it is over. */
  claim(orderId: string): Promise<(() => void) | null>
  /** What another till is told that wants to take this payment. */
  answer(orderId: string, tillId: string): { taken: boolean }
}

interface Claim {
  /** The others have agreed, or didn't answer in time. */
  granted: boolean
  lost: boolean
}

interface ClaimOptions {
  id: string
  peers(): { url: string }[]
  fetch: PeerFetch
  scope(): string
}

export function createPaymentClaims(
  { db, clock }: Pick<Till, 'db' | 'clock'>,
  { id, peers, fetch, scope }: ClaimOptions,
): PaymentClaims {
  const claims = new Map<string, Claim>()

  async function isTaken(url: string, orderId: string) {
    const body = JSON.stringify({ company_id: scope(), order_id: orderId, till: id })
    const answer = await fetch(`${url}/peer/paying`, { method: 'POST', body, timeoutMs: PATIENCE_MS })
    return answer.ok && answer.verified && storedRecord(answer.text)?.taken === true
  }

  return {
    async claim(orderId) {
      const claim: Claim = { granted: false, lost: false }
      claims.set(orderId, claim)
      const end = () => void (claims.get(orderId) === claim && claims.delete(orderId))
      const taken = await Promise.all(peers().map(({ url }) => isTaken(url, orderId)))
      if (claim.lost || taken.includes(true)) {
        end()
        return null
      }
      claim.granted = true
      return end
    },

    answer(orderId, tillId) {
      const own = claims.get(orderId)
      if (!own) return { taken: isPaidHere(db, orderId, clock.now()) }
      if (own.granted || id < tillId) return { taken: true }
      own.lost = true
      return { taken: false }
    },
  }
}

/** By this till's own receipts: what it only heard of others may have changed since. */
const isPaidHere = (db: Db, orderId: string, now: number): boolean =>
  hasValidReceipt(db, orderId) && stillDue(db, orderId, now) <= 0
