import type { PeerEvent, PeerState } from '@zoltpos/pos-core/events'
import type { Fields } from '@zoltpos/pos-core/fields'
import type { Clock } from '@zoltpos/runtime/clock'
import { pause } from '@zoltpos/runtime/clock'

interface PeerQuestion {
  query?: Record<string, string>
  /** For what changes something there. */
  body?: object
  timeoutMs?: number
}

export type Claim =
  /**
   * `copies`: an order as each of the others has it. `cancelled`: what those say that cancelled it. `end` says that the
   * claim is over. `refunded`: one of them has given money back for it since it had ended.
   */
  | { ok: true; copies: object[]; cancelled?: PeerEvent[]; refunded?: true; end(): void }
  | { ok: false; reason: 'busy' | 'paid_elsewhere'; refunded?: true }

/** The shop's other tills, on the local network or through the back office. */
export interface PeersDoor {
  /** The company whose tills may talk to this one; empty when unknown. */
  scope(): string
  broadcast(events: PeerEvent[], states: PeerState[]): Promise<{ ok: boolean }>
  /** Tills heard on the local network within the last 20 s. */
  list(): { id: string; url: string }[]
  /** Whether one of them has a bill open on the table, as far as this till has heard. */
  holdTable(tableId: string): boolean
  /** What a till of the shop answers, who has signed it; null for anything else. Never throws. */
  ask(url: string, question?: PeerQuestion): Promise<Fields | null>
  /** What another till of the shop sealed with their common key; undefined for anything else. */
  open(sealed: string): unknown
  /** What only a till of the shop can write under a text; null while there is no such door. */
  mark(text: string): string | null
  isMark(mark: string, text: string): boolean
  /** Addresses under which this till's web server can be reached; empty while it is stopped. */
  urls(): string[]
  /** Serves a document for an hour; null when no web server runs. */
  publishPdf(bytes: Buffer, fileName: string): { token: string; url: string } | null
  /** Tells the tills around that this one acts on an order, or on a device that they share. */
  claim(id: string): Promise<Claim>
  /** Drops the shop's key when it was bound to another token or company. */
  checkKey(): void
  forgetKey(): void
}

const AGAIN_MS = 250
const TRIES = 60

/** The same, after another till that acts on it now. */
export async function claimWhenFree(
  { peers, clock }: { peers: PeersDoor; clock: Clock },
  id: string,
): Promise<Claim> {
  for (let tries = 1; ; tries++) {
    const claim = await peers.claim(id)
    if (claim.ok || claim.reason !== 'busy' || tries === TRIES) return claim
    await pause(clock, AGAIN_MS)
  }
}

export const noPeers: PeersDoor = {
  scope: () => '',
  broadcast: async () => ({ ok: false }),
  list: () => [],
  holdTable: () => false,
  ask: async () => null,
  open: () => undefined,
  mark: () => null,
  isMark: () => false,
  urls: () => [],
  publishPdf: () => null,
  claim: async () => ({ ok: true, copies: [], end: () => {} }),
  checkKey: () => {},
  forgetKey: () => {},
}
