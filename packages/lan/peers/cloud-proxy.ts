import { netFetch } from '@zoltpos/cloud-sync/line/http'
import { type Fields, fieldsOf, textOf } from '@zoltpos/pos-core/fields'
import { decoded } from '../web/routes'

/** A request to the back office as a till without internet hands it over. */
export interface RelayedAsk {
  method: string
  path: string
  headers: Record<string, string>
  body?: string
}

interface RelayedAnswer {
  status: number
  body: string
  /** As the back office announced them; empty when it didn't. */
  sha256: string
  bytes: string
}

const METHODS = ['GET', 'POST', 'PUT', 'PATCH', 'DELETE']
/** They belong to the line between the two tills. */
const OF_THE_LINE = new Set([
  'host',
  'connection',
  'content-length',
  'transfer-encoding',
  'keep-alive',
  'upgrade',
])
const PATIENCE_MS = 20_000

/** Sends another till's request to this till's back office, under the other till's own token. */
export async function forwardToCloud(
  envelope: Fields,
  base: string,
  localAddress?: string,
): Promise<{ ok: true; answer: RelayedAnswer } | { ok: false; status: 400 | 502; reason: string }> {
  const method = textOf(envelope.method).toUpperCase() || 'GET'
  if (!METHODS.includes(method)) return { ok: false, status: 400, reason: 'bad_method' }
  const url = cloudAddress(base, textOf(envelope.path))
  if (!url) return { ok: false, status: 400, reason: 'bad_path' }
  const body = typeof envelope.body === 'string' && method !== 'GET' ? envelope.body : undefined
  const headers = Object.entries(fieldsOf(envelope.headers)).filter(
    (entry): entry is [string, string] =>
      typeof entry[1] === 'string' && !OF_THE_LINE.has(entry[0].toLowerCase()),
  )
  try {
    const signal = AbortSignal.timeout(PATIENCE_MS)
    const ask = { method, headers: Object.fromEntries(headers), body, localAddress, signal }
    const answer = await netFetch(url, ask)
    const { 'x-payload-sha256': sha256 = '', 'x-payload-bytes': bytes = '' } = answer.headers
    return { ok: true, answer: { status: answer.status, body: answer.bytes.toString('utf8'), sha256, bytes } }
  } catch {
    return { ok: false, status: 502, reason: 'proxy_failed' }
  }
}

/** Null for what leads out of the back office's `/api/`, in whatever way it is written. */
export function cloudAddress(base: string, path: string): string | null {
  if (!path.startsWith('/api/') || !URL.canParse(base + path)) return null
  const url = new URL(base + path)
  const root = new URL(`${base}/api/`)
  const inside = url.origin === root.origin && url.pathname.startsWith(root.pathname)
  return inside && !decoded(url.pathname).includes('..') ? url.href : null
}
