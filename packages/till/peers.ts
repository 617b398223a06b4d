import type { PeerEvent, PeerState } from '@zoltpos/pos-core/events'
export interface PeerAnswer {
  ok: boolean
  status: number
  text: string
  /** The answer carried a valid signature of the shop's peer key. */
  verified: boolean
}

export type OrderClaim =
  /** `copies`: the order as each of the others has it. `end` says that it is over. */
  { ok: true; copies: object[]; end(): void } | { ok: false; reason: 'busy' | 'paid_elsewhere' }

/** The shop's other tills, on the local network or through the back office. */
export interface PeersDoor {
  /** The company whose tills may talk to this one; empty when unknown. */
  scope(): string
  broadcast(events: PeerEvent[], states: PeerState[]): Promise<{ ok: boolean }>
  /** Tills heard on the local network within the last 20 s. */
  list(): { id: string; url: string }[]
  fetch(url: string, options?: { method?: string; body?: string; timeoutMs?: number }): Promise<PeerAnswer>
  /** What another till of the shop sealed with their common key; undefined for anything else. */
  open(sealed: string): unknown
  /** Addresses under which this till's web server can be reached; empty while it is stopped. */
  urls(): string[]
  /** Serves a document for an hour; null when no web server runs. */
  publishPdf(bytes: Buffer, fileName: string): { token: string; url: string } | null
  /** Tells the tills around that this one acts on an order. */
  claimOrder(orderId: string): Promise<OrderClaim>
  /** Drops the shop's key when it was bound to another token or company. */
  checkKey(): void
  forgetKey(): void
}

export const noPeers: PeersDoor = {
  scope: () => '',
  broadcast: async () => ({ ok: false }),
  list: () => [],
  fetch: async () => ({ ok: false, status: 0, text: '', verified: false }),
  open: () => undefined,
  urls: () => [],
  publishPdf: () => null,
  claimOrder: async () => ({ ok: true, copies: [], end: () => {} }),
  checkKey: () => {},
  forgetKey: () => {},
}
