import type { Fields } from '@zoltpos/pos-core/fields'

export interface WebAsk {
  /** What stands in the places of the path that begin with a colon. */
  params: string[]
  query: URLSearchParams
  header(name: string): string | undefined
  /** The members of a JSON body; none when there is no such body. */
  body: Fields
  /** Who asks, as far as the network tells. */
  client: string
}

export type WebAnswer = { status?: number; headers?: Record<string, string> } & (
  | { json: unknown }
  | { type: string; body: string | Buffer }
  /** Streamed; its hash is known, so that it needn't be read twice. */
  | { type: string; file: ServedFile }
)

export interface ServedFile {
  path: string
  size: number
  sha256: string
}

export interface Route {
  /** Largest body in bytes. */
  limit?: number
  /** Asked before the body is read: a stranger's isn't. */
  admits?(ask: Pick<WebAsk, 'header'>): boolean
  answer(ask: WebAsk): WebAnswer | Promise<WebAnswer>
}

/** By method and path, as in `GET /phone/pair/:id`. */
export type Routes = Record<string, Route>

export const JSON_TEXT = 'application/json; charset=utf-8'

export const BODY_LIMIT = 256 * 1024
export const SMALL_BODY_LIMIT = 16 * 1024
export const ORDER_BODY_LIMIT = 1024 * 1024
export const BULK_BODY_LIMIT = 64 * 1024 * 1024

export const refuse = (status: number, reason?: string): WebAnswer => ({
  status,
  json: { ok: false, ...(reason && { reason }) },
})

export function createRouter(routes: Routes) {
  const known = Object.entries(routes).map(([name, route]) => {
    const [method, path = ''] = name.split(' ')
    return { method, path, route, expression: new RegExp(`^${path.replace(/:\w+/g, '([^/]+)')}$`) }
  })
  return (method: string, pathname: string) => {
    for (const { method: wanted, path, route, expression } of known) {
      const match = method === wanted ? expression.exec(pathname) : null
      if (match) return { path, route, params: match.slice(1).map(decoded) }
    }
    return null
  }
}

export function decoded(text: string): string {
  try {
    return decodeURIComponent(text)
  } catch {
    return text
  }
}
