import type { ShopFault } from '@zoltpos/pos-core/events'
import type { Fields } from '@zoltpos/pos-core/fields'
import type { Stop } from '@zoltpos/runtime/clock'

/** The tenant's back office, reached with the till's token. */
export interface CloudDoor {
  /** Null also while it isn't known to be that of the company whose data the till holds. */
  token(): string | null
  /** Null for a till that its shop knows, and for one that never had a token. */
  shopFault(): ShopFault | null
  online(): boolean
  onOnlineChange(listener: (online: boolean) => void): Stop
  /** Scheme and host that requests go to now. */
  base(): string
  /** This machine's address that leads there; undefined for the system's own choice. */
  localAddress(): string | undefined
  /** Servers of the company's cluster, its home first; none without a cluster. */
  nodes(): string[]
  onBackup(): boolean
  /** End of the pause that the back office asked for, in milliseconds; 0 when there is none. */
  busyUntil(): number
  /** Never throws: no token, no network and a refusal are answers. */
  request(ask: CloudRequest): Promise<CloudAnswer>
  /** What time it is there; null while no answer has told. */
  time(): number | null
  /** Starts sending what waits in an outbox; nobody waits for it. */
  flush(outbox: Outbox): void
  /** Whether the address in use answers right now. */
  reachable(): Promise<boolean>
  /**
   * Runs a pull that a screen waits for: at most once in 3 s for each name, else the answer is whether the till is
   * online. A pull that fails is tried once more, on another address if one answers.
   */
  throttled(name: string, pull: () => Promise<boolean>): Promise<boolean>
  /** Finds the address that answers and whose a new token is, and corrects the online flag; the network loop calls it. */
  checkNetwork(): Promise<void>
}

export interface CloudRequest {
  method?: 'GET' | 'POST' | 'PATCH'
  /** Path with its query, from `/api/` on. */
  path: string
  /** Sent as JSON. */
  body?: unknown
  /** Sent as it is, in place of a body. */
  bytes?: string
  headers?: Record<string, string>
  /** 3 s, in the background 10 s. Whoever waits for longer does so only while the back office is well. */
  timeoutMs?: number
  /** Nobody waits for the answer: it has all its time, also on a line that seems dead. */
  background?: boolean
  /** Called before anybody can get it: never without a line. */
  leaving?: () => void
  /** The answer is only measured, and need not be a record. */
  measured?: boolean
}

export type CloudAnswer =
  | { ok: true; status: number; json: Fields; headers?: Record<string, string> }
  /** `status` 0: nothing was answered (`no_pos_token`, `network_error`, `no_answer`). */
  | { ok: false; status: number; reason: string; json?: unknown; headers?: Record<string, string> }

export type Outbox =
  | 'receipts'
  | 'catalog'
  | 'customers'
  | 'loyalty'
  | 'giftHolds'
  | 'giftRefunds'
  | 'cancellations'
  | 'closures'
  | 'timeclock'
  | 'floor'
  | 'settings'
  | 'integrity'

/** A till that was never connected. */
export const noCloud: CloudDoor = {
  token: () => null,
  shopFault: () => null,
  online: () => false,
  onOnlineChange: () => () => {},
  base: () => '',
  localAddress: () => undefined,
  nodes: () => [],
  onBackup: () => false,
  busyUntil: () => 0,
  request: async () => ({ ok: false, status: 0, reason: 'no_pos_token' }),
  time: () => null,
  flush: () => {},
  reachable: async () => false,
  throttled: async () => false,
  checkNetwork: async () => {},
}
