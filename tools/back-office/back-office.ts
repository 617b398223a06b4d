/** A small back office for development and tests: a demo shop behind the same paths as the real one. */
export interface BackOffice {
  /** Plain HTTP. */
  url: string
  /** The same over HTTPS, signed by an authority that ends with the process. */
  secureUrl: string
  authority: string
  token: string
  requests: ReceivedRequest[]
  fault(fault: Fault): () => void
  close(): Promise<void>
}

export interface ReceivedRequest {
  method: string
  /** Without its query. */
  path: string
  query: Record<string, string>
  headers: Record<string, string>
  body: unknown
  status: number
}

export interface Fault {
  /** Every path when absent; a text matches the beginning. */
  path?: string | RegExp
  method?: string
  /** How many requests it hits; all until it is taken back when absent. */
  times?: number
  status?: number
  json?: unknown
  delayMs?: number
  /** "drop": the line closes without an answer; "cut": in the middle of one; "falsify": a changed body. */
  line?: 'drop' | 'cut' | 'falsify'
}

export async function startBackOffice(_options: { port?: number } = {}): Promise<BackOffice> {
  throw new Error('not built: startBackOffice')
}
