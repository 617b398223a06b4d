import { createHash } from 'node:crypto'
import { type IncomingMessage, request as plainRequest } from 'node:http'
import { request as secureRequest } from 'node:https'
import { fieldsOf } from '@zoltpos/pos-core/fields'
import { bytesOf } from '@zoltpos/runtime/requests'
import { sharedLookup } from './lookup'

export interface HttpAsk {
  method?: string
  headers?: Record<string, string>
  body?: string
  signal: AbortSignal
  /** Called before anybody can get it: never without a line. */
  leaving?: () => void
  /** Called once an answer begins. */
  heard?: () => void
  /** The machine's own address to ask from; the system's choice when absent. */
  localAddress?: string
  /** A longer answer is none. */
  mostBytes?: number
}

export interface HttpAnswer {
  /** A status from 200 to 299. */
  ok: boolean
  status: number
  /** Names in lower case. */
  headers: Record<string, string>
  bytes: Buffer
}

/** An answer that isn't what the back office announced. */
export class PayloadIntegrityError extends Error {
  constructor(readonly detail: string) {
    super(`payload_integrity: ${detail}`)
  }
}

/** No catalogue is longer, pictures included. One that never ends would fill the memory. */
const LONGEST_ANSWER = 128 * 1024 * 1024

/** One request; rejects when no whole, sound answer came back before the signal. */
export async function netFetch(
  url: string,
  { mostBytes = LONGEST_ANSWER, heard, ...ask }: HttpAsk,
): Promise<HttpAnswer> {
  const response = await netOpen(url, ask)
  heard?.()
  const bytes = await bytesOf(response, mostBytes)
  if (!response.complete) throw new Error('response_incomplete')
  const received = namesAndTexts(response.headers)
  const flaw = integrityFailure(received, bytes)
  if (flaw) throw new PayloadIntegrityError(flaw)
  const status = response.statusCode ?? 0
  return { ok: status >= 200 && status <= 299, status, headers: received, bytes }
}

/** The beginning of an answer, for whoever doesn't keep it in memory. */
export function netOpen(
  url: string,
  { body, leaving, ...ask }: Omit<HttpAsk, 'mostBytes' | 'heard'>,
): Promise<IncomingMessage> {
  const isSecure = url.startsWith('https:')
  const send = isSecure ? secureRequest : plainRequest
  return new Promise((resolve, reject) => {
    const request = send(url, { ...ask, lookup: sharedLookup })
      .on('response', resolve)
      .on('error', reject)
    const leave = () => {
      try {
        leaving?.()
      } catch (error) {
        request.destroy(error as Error)
      }
    }
    request
      .on('socket', (socket) =>
        socket.connecting ? socket.once(isSecure ? 'secureConnect' : 'connect', leave) : leave(),
      )
      .end(body)
  })
}

const namesAndTexts = (headers: IncomingMessage['headers']) =>
  Object.fromEntries(Object.entries(headers).map(([name, value]) => [name, [value].flat().join(', ')]))

/** What the receiver needs to notice a body that was cut or changed on the way. */
export function signPayload(body: string): Record<string, string> {
  return { 'X-Payload-Bytes': String(Buffer.byteLength(body)), 'X-Payload-Sha256': sha256(body) }
}

/** What is wrong with a body, by the headers that came with it; null when it is sound. */
export function integrityFailure(headers: Record<string, string>, body: Buffer): string | null {
  const { 'x-payload-bytes': size, 'x-payload-sha256': hash } = headers
  if (size && size !== String(body.length)) {
    return `réponse tronquée : ${size} octets annoncés, ${body.length} reçus`
  }
  if (hash && hash.toLowerCase() !== sha256(body)) return 'empreinte SHA-256 de la réponse non conforme'
  return null
}

const sha256 = (data: string | Buffer) => createHash('sha256').update(data).digest('hex')

/** Whole seconds to wait, from 1 to 120; 5 when the answer names none. */
export function retryAfterSeconds(headers: Record<string, string>): number {
  const seconds = Number(headers['retry-after'])
  return seconds > 0 && Number.isFinite(seconds) ? Math.min(120, Math.max(1, Math.round(seconds))) : 5
}

/** Any device may answer at that address; only the back office says that it is well. */
export const isHealthy = (answer: HttpAnswer): boolean => answer.ok && fieldsOf(jsonOf(answer)).ok === true

/** The body as JSON; undefined when it is none. */
export function jsonOf({ bytes }: HttpAnswer): unknown {
  try {
    return JSON.parse(bytes.toString('utf8'))
  } catch {
    return undefined
  }
}
