import { type Fields, isRecord } from '@zoltpos/pos-core/fields'
import type { CloudRequest } from '@zoltpos/till/cloud'
import type { Till } from '@zoltpos/till/till'

/** `reason`: "no_pos_token", "net", "http_" and a status, or what the back office answered. */
export interface TenderRefusal {
  ok: false
  reason: string
}

export type Answer<T> = Promise<T | TenderRefusal>

/** What the back office said, or null when it was no JSON record. */
export interface Told {
  status: number
  json: Fields | null
}

export async function ask(
  { cloud }: Pick<Till, 'cloud'>,
  request: CloudRequest,
): Promise<Told | TenderRefusal> {
  if (!cloud.token()) return { ok: false, reason: 'no_pos_token' }
  const answer = await cloud.request({ timeoutMs: 15_000, ...request })
  if (answer.status === 0) return { ok: false, reason: 'net' }
  const { status, json } = answer
  return { status, json: isRecord(json) ? json : null }
}

export const post = (till: Pick<Till, 'cloud'>, path: string, body: object) =>
  ask(till, { method: 'POST', path, body })

export const byStatus = ({ status }: Told): TenderRefusal => ({ ok: false, reason: `http_${status}` })
export const byReason = (told: Told): TenderRefusal =>
  told.json?.reason ? { ok: false, reason: String(told.json.reason) } : byStatus(told)

const NOT_IMPLEMENTED = 501

/** Nobody said yes or no: the back office may have done it, whatever came back. */
export const isUnclear = (told: Told | TenderRefusal): boolean => {
  if ('ok' in told) return told.reason === 'net'
  const { status, json } = told
  return status < 300 ? typeof json?.ok !== 'boolean' : status >= 500 && status !== NOT_IMPLEMENTED
}

export const cleanCode = (code: unknown) => String(code ?? '').trim()
export const cardCode = (code: unknown) => cleanCode(code).toUpperCase()
