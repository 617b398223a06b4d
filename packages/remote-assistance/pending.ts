/*
 * Turns the back office's untyped answer into requests, a session and a grant, and decides what
 * follows for the host and for the next poll. The parser drops or defaults what it can't use, so
 * planHostAction compares complete sessions only. Nothing here keeps state; the caller passes in
 * the held session and the failure count.
 */
import { type Fields, fieldsOf, isRecord, numberOr, recordsOf } from '@zoltpos/pos-core/fields'
import type { RdpGrant, RdpRequest, RdpSession } from '@zoltpos/pos-core/remote-assistance'

export interface RdpPending {
  requests: RdpRequest[]
  session: RdpSession | null
  grant: RdpGrant
}

const text = (value: unknown) => (typeof value === 'string' && value ? value : null)

/** What the back office has for this till; null when its answer is none. */
export function parsePendingResponse(body: unknown): RdpPending | null {
  if (!isRecord(body) || body.ok === false) return null
  return {
    requests: (recordsOf(body.requests) ?? []).flatMap(requestOf),
    session: sessionOf(fieldsOf(body.session)),
    grant: grantOf(fieldsOf(body.grant)),
  }
}

function requestOf(told: Fields): RdpRequest[] {
  // A decision is sent under this id, so a request without one is left out, and the others remain.
  const id = text(told.id)
  if (!id) return []
  return [
    {
      id,
      technician_name: text(told.technician_name),
      technician_org: text(told.technician_org),
      technician_role: told.technician_role === 'super_admin' ? 'super_admin' : 'technician',
      company_name: text(told.company_name),
      created_at: text(told.created_at) ?? '',
      expires_in: Math.max(0, numberOr(told.expires_in, 0)),
    },
  ]
}

function sessionOf(told: Fields): RdpSession | null {
  const [request_id, room, password, signaling_url] = [
    text(told.request_id),
    text(told.room),
    text(told.password),
    text(told.signaling_url),
  ]
  // All or nothing: a session lacking one of these counts as none, which stops a host that is
  // running.
  if (!request_id || !room || !password || !signaling_url) return null
  return {
    request_id,
    room,
    password,
    signaling_url,
    technician_name: text(told.technician_name),
    technician_org: text(told.technician_org),
    decision: text(told.decision),
    until: text(told.until),
    ice: (recordsOf(told.ice) ?? []).filter(({ urls }) => isUrls(urls)),
  }
}

const isUrls = (urls: unknown) =>
  typeof urls === 'string' || (Array.isArray(urls) && urls.every((url) => typeof url === 'string'))

/**
 * Only a literal true makes a grant active; empty fields give an inactive one, which is also the
 * state before the first answer.
 */
export const grantOf = (told: Fields): RdpGrant => ({
  active: told.active === true,
  until: text(told.until),
  granted_by: text(told.granted_by),
})

const DECISIONS = ['approve_once', 'approve_store_4h', 'deny'] as const

export type RdpDecision = (typeof DECISIONS)[number]

export const isRdpDecision = (value: unknown): value is RdpDecision =>
  DECISIONS.some((decision) => decision === value)

/**
 * Other fields, such as until, may change without the host being restarted.
 */
const isSameRoom = (a: RdpSession, b: RdpSession) =>
  a.request_id === b.request_id && a.room === b.room && a.password === b.password

/** What has to happen to the screen's sharing now. */
export function planHostAction(
  held: RdpSession | null,
  polled: RdpSession | null,
  consent: boolean,
): 'start' | 'restart' | 'stop' | 'none' {
  // Withdrawn consent comes first, so a session still listed can't start or go on.
  if (!consent || !polled) return held ? 'stop' : 'none'
  if (!held) return 'start'
  return isSameRoom(held, polled) ? 'none' : 'restart'
}

/**
 * Doubles with each failure up to the limit: 5, 10, 20, 40, then 60 seconds.
 */
const POLL_MS = 5_000
const SLOWEST_MS = 60_000

/** Null: without consent nobody asks. */
export const pollIntervalMs = (enabled: boolean, failures: number): number | null =>
  enabled ? Math.min(SLOWEST_MS, POLL_MS * 2 ** Math.min(4, failures)) : null
