import { request as httpRequest } from 'node:http'
import { request as httpsRequest } from 'node:https'
import type { Clock } from './clock'
import { bodyOf, LONGEST_ANSWER } from './requests'

/** What the till shows a device, and whom it trusts. */
export interface ClientTls {
  cert?: string
  key?: string
  /** Only certificates of this authority, in place of the system's. */
  ca?: string
}

export interface HttpAnswer {
  status: number
  text: string
}

interface Terms {
  clock: Clock
  timeoutMs: number
  tls?: ClientTls
  /** From here on the device may do what it was told, whether it answers or not. */
  onSent?(): void
}

/** Posts once. Throws when there is no whole answer in time; the time counts for all of it, not for each byte. */
export function httpPost(
  url: string,
  body: string,
  headers: Record<string, string>,
  { clock, timeoutMs, tls, onSent = () => {} }: Terms,
): Promise<HttpAnswer> {
  const target = new URL(url)
  const secure = target.protocol === 'https:'
  if (tls && !secure) return Promise.reject(new Error('mTLS : URL HTTPS obligatoire'))
  return new Promise((done, failed) => {
    const options = {
      method: 'POST',
      headers: { ...headers, 'Content-Length': String(Buffer.byteLength(body)) },
      // A kept line may be closed by the device just as the till writes on it; nobody would know if it signed.
      agent: false,
      ...(secure && { ...tls, minVersion: 'TLSv1.2' as const, rejectUnauthorized: true }),
    }
    const request = (secure ? httpsRequest : httpRequest)(target, options, (answer) => {
      const status = answer.statusCode ?? 0
      bodyOf(answer, LONGEST_ANSWER).then((text) => end(() => done({ status, text })), fail)
    })
    const stopTimer = clock.after(timeoutMs, () =>
      request.destroy(Object.assign(new Error(`timeout after ${timeoutMs}ms`), { name: 'TimeoutError' })),
    )
    const end = (settle: () => void) => {
      stopTimer()
      settle()
    }
    const fail = (error: unknown) => end(() => failed(error))
    request.on('socket', (socket) => socket.on('connect', onSent))
    request.on('error', fail)
    request.end(body)
  })
}
