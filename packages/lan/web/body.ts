import type { IncomingMessage } from 'node:http'
import { type Fields, fieldsOf } from '@zoltpos/pos-core/fields'

interface ReadBody {
  ok: true
  fields: Fields
  /** Exactly as it came; none of a body that isn't JSON. */
  raw: Buffer
}

/** Stops reading at the limit: a stranger must not fill the till's memory. */
export async function readBody(
  request: IncomingMessage,
  limit: number,
): Promise<ReadBody | { ok: false; status: 400 | 413 | 415; reason: string }> {
  if (Number(request.headers['content-length'] ?? 0) > limit) return tooLarge
  const chunks: Buffer[] = []
  let size = 0
  for await (const chunk of request.iterator({ destroyOnReturn: false })) {
    size += chunk.length
    if (size > limit) return tooLarge
    chunks.push(chunk)
  }
  const bytes = Buffer.concat(chunks)
  const type = (request.headers['content-type'] ?? '').split(';')[0]!.trim().toLowerCase()
  const empty = Buffer.alloc(0)
  if (type === 'text/plain' || (!type && size === 0)) return { ok: true, fields: {}, raw: empty }
  if (type !== 'application/json') return { ok: false, status: 415, reason: 'unsupported_media_type' }
  if (size === 0) return { ok: true, fields: {}, raw: empty }
  try {
    return { ok: true, fields: fieldsOf(parseJsonSafe(bytes.toString('utf8'))), raw: bytes }
  } catch {
    return { ok: false, status: 400, reason: 'invalid_json' }
  }
}

const tooLarge = { ok: false, status: 413, reason: 'body_too_large' } as const

/** Without the members that could change what a record is. */
export function parseJsonSafe(text: string): unknown {
  // The slow way only where such a name can stand, written out or in escapes.
  if (!/__proto__|constructor|\\u/.test(text)) return JSON.parse(text)
  return JSON.parse(text, (name, value) =>
    name === '__proto__' || name === 'constructor' ? undefined : value,
  )
}
