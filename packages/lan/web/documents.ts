/*
 * Keeps PDFs in one map under random tokens: `publish` stores the bytes and answers the token, and
 * the route looks it up for whoever asks. No timer runs; what has expired is dropped at the next
 * publishing or fetching.
 */
import { randomBytes } from 'node:crypto'
import { msLeft } from '@zoltpos/pos-core/age'
import type { Clock } from '@zoltpos/runtime/clock'
import type { Routes } from './routes'

const PDF_TTL_MS = 3_600_000

/** Receipts that a customer fetches with a QR code. They live in memory, for an hour. */
export function createDocuments(clock: Clock) {
  const documents = new Map<string, { bytes: Buffer; fileName: string; expires: number }>()
  const purgeExpired = () => {
    for (const [token, { expires }] of documents)
      if (msLeft(expires, PDF_TTL_MS, clock.now()) === 0) documents.delete(token)
  }

  const routes: Routes = {
    'GET /pdf/:token': {
      answer({ params: [token = ''] }) {
        // Must come before the lookup, or an expired document would still be served.
        purgeExpired()
        const document = documents.get(token)
        if (!document) return { status: 404, type: 'text/plain', body: 'Documento non trovato o scaduto' }
        return {
          type: 'application/pdf',
          headers: { 'Content-Disposition': `inline; filename="${document.fileName}"` },
          body: document.bytes,
        }
      },
    },
  }

  return {
    routes,
    /** Answers the token of its address. */
    publish(bytes: Buffer, fileName: string): string {
      purgeExpired()
      // 32 hexadecimal characters, which need no escaping in a path.
      const token = randomBytes(16).toString('hex')
      // Fetching doesn't prolong it: published at 1,000, it is gone from 3,601,000 on.
      documents.set(token, { bytes, fileName, expires: clock.now() + PDF_TTL_MS })
      return token
    },
    clear: () => documents.clear(),
  }
}

export type Documents = ReturnType<typeof createDocuments>
