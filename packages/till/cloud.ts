/** The tenant's back office, reached with the till's token. */
export interface CloudDoor {
  token(): string | null
  online(): boolean
  /** Scheme and host that requests go to now. */
  base(): string
  onBackup(): boolean
  /** Never throws: no token, no network and a refusal are answers. */
  request(ask: CloudRequest): Promise<CloudAnswer>
  /** Starts sending what waits in an outbox; nobody waits for it. */
  flush(outbox: Outbox): void
}

export interface CloudRequest {
  method?: 'GET' | 'POST'
  /** Path with its query, from `/api/` on. */
  path: string
  body?: unknown
  timeoutMs?: number
}

export type CloudAnswer =
  | { ok: true; status: number; json: unknown }
  /** `status` 0: nothing was answered (`no_pos_token`, `network_error`). */
  | { ok: false; status: number; reason: string; json?: unknown }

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
  online: () => false,
  base: () => '',
  onBackup: () => false,
  request: async () => ({ ok: false, status: 0, reason: 'no_pos_token' }),
  flush: () => {},
}
