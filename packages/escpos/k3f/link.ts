import { createConnection } from 'node:net'
import { RtError } from '@zoltpos/pos-core/fiscal-italy/rt-error'
import type { Clock } from '@zoltpos/runtime/clock'
import { type DeviceLog, deviceLog } from '@zoltpos/runtime/device-log'
import type { Log } from '@zoltpos/runtime/log'
import { inTurn } from '@zoltpos/runtime/memory'
import { claimWhenFree } from '@zoltpos/till/peers'
import type { Till } from '@zoltpos/till/till'
import { ACK, k3fFrame, k3fParseFrame, NAK } from './frames'

export interface K3fAddress {
  host: string
  port?: number
  /** For the connection, and for each reply. */
  timeoutMs?: number
}

/** Sends one command, a code and its fields, and answers what the printer said to it. */
export type Exec = (command: string, timeoutMs?: number) => Promise<string>

/**
 * One conversation. After a lost answer its connection is gone, and all that follows fails too: who has more to say
 * asks for a new one with `renew`, which keeps a sound one and tells whether it was lost.
 */
type Conversation<T> = (exec: Exec, renew: () => Promise<boolean>) => Promise<T>

export interface K3fLink {
  key: string
  timeoutMs: number
  clock: Clock
  log: DeviceLog
  rawSession<T>(work: Conversation<T>): Promise<T>
  /** The same, after everything that this till has to say to the printer. */
  session<T>(work: Conversation<T>): Promise<T>
  /**
   * Has the printer to itself for a whole document: it puts every line on the one that is open, whichever till of the shop
   * sends it.
   */
  alone<T>(work: () => Promise<T>): Promise<T>
}

interface K3fConnection {
  exec: Exec
  isOpen(): boolean
  close(): void
}

export function k3fLink(address: K3fAddress, till: Pick<Till, 'clock' | 'log' | 'peers'>): K3fLink {
  const { host, port = 9100, timeoutMs = 10_000 } = address
  const key = `${host}:${port}`
  const open = () => connect({ host, port, timeoutMs }, till)

  async function rawSession<T>(work: Conversation<T>): Promise<T> {
    let connection = await open()
    const renew = async () => {
      const wasLost = !connection.isOpen()
      if (wasLost) connection = await open()
      return wasLost
    }
    try {
      return await work((command, patienceMs) => connection.exec(command, patienceMs), renew)
    } catch (error) {
      throw await explained(error, connection)
    } finally {
      connection.close()
    }
  }
  return {
    key,
    timeoutMs,
    clock: till.clock,
    log: deviceLog('rt', till),
    rawSession,
    session: (work) => k3fQueue(key, () => rawSession(work)),
    alone: (work) =>
      k3fQueue(key, async () => {
        const claim = await claimWhenFree(till, `printer ${key}`)
        if (!claim.ok) throw refusalIn('ERR213', 'claim')!
        return work().finally(claim.end)
      }),
  }
}

const LONGEST_REPLY = 64 * 1024

// Tickets, fiscal documents and the pole display reach the same printer by different ways.
const PRINTERS = { db: {} }

/** Runs the job after all that came before it for the same printer. */
const k3fQueue = <T>(key: string, job: () => Promise<T>): Promise<T> => inTurn(PRINTERS, key, job)

const fiscal = (code: string, message: string, retryable = false) =>
  new RtError(message, { code, kind: 'fiscal', retryable })

/** What the printer's own error numbers mean to whoever stands before it. */
const REFUSALS: Record<string, string | undefined> = {
  '03': 'comando o parametro non valido (reparto/IVA non programmati sulla stampante?)',
  '05': 'importo non coerente con il documento aperto',
  '99': 'errore generico — interrogare 1015 per il dettaglio',
  '213': 'stampante occupata (operazione telematica in corso) — riprovare',
}

function refusalIn(reply: string, code: string): RtError | null {
  const [, number] = /ERR(\d{2,3})/.exec(reply) ?? []
  if (!number) return null
  const meaning = REFUSALS[number] ? ` — ${REFUSALS[number]}` : ''
  return fiscal(`ERR_${number}`, `K3F error ERR${number} on ${code}${meaning}`, number === '213')
}

/** Cover and paper, as the answer to 1009 has them. */
export const readCover = (reply: string) => ({ isOpen: reply[4] === '1', isPaperOut: reply[5] === '1' })

/**
 * Whoever stands there can't do anything with a number, nor void a document on a printer without paper; the printer itself
 * knows when it lacks some.
 */
async function explained(cause: unknown, { exec }: K3fConnection): Promise<unknown> {
  if (!(cause instanceof RtError && /^(ERR_|DOCUMENT_LEFT_OPEN)/.test(cause.code))) return cause
  const { isOpen, isPaperOut } = readCover(await exec('1009').catch(() => ''))
  const refused = (message: string, code: string) => new RtError(message, { code, kind: 'device', cause })
  if (isPaperOut) return refused('Carta esaurita', 'PAPER_OUT')
  return isOpen ? refused('Coperchio aperto', 'COVER_OPEN') : cause
}

function connect(
  { host, port, timeoutMs }: Required<K3fAddress>,
  { clock, log }: { clock: Clock; log: Log },
): Promise<K3fConnection> {
  const socket = createConnection({ host, port, noDelay: true })
  let sequence = 0
  let isOpen = false
  let hear = (_bytes: Buffer) => {}
  let hangUp = () => {}

  function exec(command: string, patienceMs = timeoutMs): Promise<string> {
    const code = command.slice(0, 4)
    const closed = () => fiscal('CONNECTION_CLOSED', `K3F connessione chiusa durante ${code}`, true)
    if (!isOpen) return Promise.reject(closed())
    const frame = k3fFrame(sequence, command)
    sequence = (sequence % 99) + 1
    return new Promise<string>((resolve, reject) => {
      let bytes = Buffer.alloc(0)
      let wasRefused = false
      const end = (settle: () => void) => {
        stopTimer()
        hear = () => {}
        hangUp = () => {}
        settle()
      }
      // A reply that still comes would be taken for the answer to the next command.
      const giveUp = (error: RtError) => {
        isOpen = false
        socket.destroy()
        end(() => reject(error))
      }
      const stopTimer = clock.after(patienceMs, () =>
        giveUp(fiscal('REPLY_TIMEOUT', `K3F timeout waiting reply to ${code}`, true)),
      )
      hangUp = () => end(() => reject(closed()))
      hear = (more) => {
        bytes = Buffer.concat([bytes, more])
        if (bytes.includes(NAK)) {
          if (wasRefused) return end(() => reject(fiscal('NACK', 'K3F NACK twice on same frame')))
          wasRefused = true
          bytes = Buffer.alloc(0)
          socket.write(frame)
          return
        }
        const reply = k3fParseFrame(bytes)
        if (reply === null) return bytes.length > LONGEST_REPLY ? giveUp(closed()) : undefined
        socket.write(Buffer.of(ACK))
        const refusal = refusalIn(reply, code)
        end(() => (refusal ? reject(refusal) : resolve(reply)))
      }
      socket.write(frame)
    })
  }

  return new Promise((resolve, reject) => {
    const fail = (code: string, message: string, cause?: unknown) => {
      stopTimer()
      socket.destroy()
      reject(new RtError(message, { code, kind: 'network', retryable: true, cause }))
    }
    const stopTimer = clock.after(timeoutMs, () => fail('CONNECT_TIMEOUT', 'K3F connect timeout'))
    socket.on('error', (error) => {
      if (isOpen) log.warn('[rt] K3F socket:', error.message)
      else fail('CONNECT_FAILED', `K3F connect failed: ${error.message}`, error)
    })
    socket.on('data', (bytes) => hear(bytes))
    socket.on('close', () => {
      isOpen = false
      hangUp()
    })
    socket.on('connect', () => {
      stopTimer()
      isOpen = true
      resolve({
        exec,
        isOpen: () => isOpen,
        close() {
          isOpen = false
          socket.destroySoon()
        },
      })
    })
  })
}
