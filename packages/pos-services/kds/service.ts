import type { KdsConfig } from './config'
import type { KdsTicket } from './ticket'

/** What the kitchen screen draws. */
export interface KdsSnapshot {
  tickets: KdsTicket[]
  lastOkAt: number | null
  online: boolean
  error: string | null
  serverTime: string | null
  receivedAt: number | null
  /** When this device first saw each listed ticket. */
  firstSeen: Record<string, number>
  /** Rises with each poll that found arrivals. */
  arrivalSeq: number
  arrivals: string[]
  printErrors: Record<string, string>
  config: KdsConfig
}

export type KdsAnswer = { ok: true } | { ok: false; reason: string }

export interface KdsHistory {
  ok: boolean
  reason?: string
  tickets: KdsTicket[]
  serverTime: string | null
  receivedAt: number
}

/** The kitchen display: one for the process, built by the start sequence. */
export interface KdsService {
  snapshot(): KdsSnapshot
  setStatus(ticketId: string, status: string): Promise<KdsAnswer>
  history(hours?: number): Promise<KdsHistory>
  reprint(ticketId: string): Promise<KdsAnswer>
  config(): KdsConfig
  saveConfig(value: unknown): Promise<{ ok: true; cloud: boolean }>
}
