import { connect, type Socket } from 'node:net'
import { messageOf } from '@zoltpos/pos-core/message-of'
import { ANY_CARD, parseTcpTarget, type Source, sourceCandidates, type Target } from './address'

const PROBE_MS = 2500
const SEND_MS = 5000

export function openSocket({ host, port }: Target, from: Source, timeoutMs: number): Promise<Socket> {
  return new Promise((opened, failed) => {
    const socket = connect({ host, port, ...(from !== ANY_CARD && { localAddress: from }) })
    const fail = (error: Error) => {
      socket.destroy()
      failed(error)
    }
    socket.setTimeout(timeoutMs, () => fail(new Error('timeout')))
    socket.on('error', fail)
    socket.once('connect', () => {
      socket.setTimeout(0)
      socket.removeAllListeners('timeout')
      opened(socket)
    })
  })
}

interface Reaching {
  sources?(host: string): readonly Source[]
  /** For each of them. */
  timeoutMs?: number
  /** False: something else matters more now. */
  goesOn?(): boolean
}

/** Many printers take one caller at a time. Whoever they refuse has sent nothing, and may call again. */
export const wasRefused = (error: unknown): boolean =>
  ['ECONNREFUSED', 'ECONNRESET'].includes((error as NodeJS.ErrnoException).code ?? '')

/** Opens a connection from the first of this device's addresses that reaches the printer. */
export async function reach(
  address: string,
  { sources = sourceCandidates, timeoutMs = SEND_MS, goesOn = () => true }: Reaching = {},
): Promise<Socket> {
  const target = parseTcpTarget(address)
  if (!target) throw new Error('bad_tcp_address')
  const attempts: string[] = []
  let refusal: string | undefined
  for (const from of sources(target.host)) {
    if (!goesOn()) break
    try {
      return await openSocket(target, from, timeoutMs)
    } catch (error) {
      const { code } = error as NodeJS.ErrnoException
      if (wasRefused(error)) refusal = code
      attempts.push(`${from ?? 'auto'}→${code ?? messageOf(error)}`)
    }
  }
  const message = `imprimante injoignable ${target.host}:${target.port} (${attempts.join(', ')})`
  throw Object.assign(new Error(message), { code: refusal })
}

/** Sends without asking whether it was printed. */
export async function sendEscPosTcp(address: string, bytes: Uint8Array, options?: Reaching): Promise<void> {
  const socket = await reach(address, options)
  try {
    await new Promise<void>((sent, failed) => {
      socket.setTimeout(SEND_MS, () => failed(new Error('timeout')))
      socket.once('error', failed)
      // What the printer says must be read, or closing would cut off what it hasn't taken yet.
      socket.resume()
      socket.end(bytes, sent)
    })
  } finally {
    socket.destroy()
  }
}

export async function probeEscPosTcp(address: string): Promise<boolean> {
  const target = parseTcpTarget(address)
  if (!target) return false
  const attempts = sourceCandidates(target.host).map(async (from) => {
    ;(await openSocket(target, from, PROBE_MS)).destroy()
  })
  return Promise.any(attempts).then(
    () => true,
    () => false,
  )
}
