import { randomUUID } from 'node:crypto'
import { request } from 'node:https'
import type { Settings } from '@zoltpos/local-db/settings'
import { storedRecord } from '@zoltpos/local-db/stored-json'
import { fieldsOf, textOf } from '@zoltpos/pos-core/fields'
import type { Till } from '@zoltpos/till/till'
import { chargeFor, closeOpenCharge, PENDING_SESSION } from './open-charge'
import { isKnown, outcomeOf, type Reply, type VivaOutcome } from './viva-outcome'

const CURRENCY = '978'
const POLL_MS = 1500
const LIMIT_MS = 180_000
const REQUEST_MS = 8000
const LAST_PORT = 65_535

/** One call of the terminal's own interface. */
export type VivaLine = (method: 'GET' | 'POST', path: string, body?: object) => Promise<Reply>

/** Kept from before the terminal is asked until it has answered, so that a till that stops charges nobody twice. */
interface Session {
  sessionId: string
  ref: string
  cents: number
  /** The terminal has taken it. */
  acked: boolean
}

type Desk = Pick<Till, 'db' | 'settings' | 'clock'>

function isPrivateIpv4(host: string): boolean {
  const parts = host
    .match(/^(\d{1,3})\.(\d{1,3})\.(\d{1,3})\.(\d{1,3})$/)
    ?.slice(1)
    .map(Number)
  if (!parts || parts.some((part) => part > 255)) return false
  const [a = 0, b = 0] = parts
  return a === 10 || a === 127 || (a === 192 && b === 168) || (a === 172 && b >= 16 && b <= 31)
}

const isPort = (text: string) => /^\d+$/.test(text) && Number(text) >= 1 && Number(text) <= LAST_PORT

const httpsLine =
  (host: string, port: number): VivaLine =>
  (method, path, body) =>
    new Promise((answered, failed) => {
      const content = body && JSON.stringify(body)
      const call = request(
        {
          host,
          port,
          method,
          path,
          // Said aloud, because the environment could switch it off.
          rejectUnauthorized: true,
          timeout: REQUEST_MS,
          headers: {
            Accept: 'application/json',
            ...(content && {
              'Content-Type': 'application/json',
              'Content-Length': Buffer.byteLength(content),
            }),
          },
        },
        (response) => {
          let text = ''
          response.setEncoding('utf8').on('data', (part: string) => {
            text += part
          })
          response.on('error', failed)
          response.on('end', () => answered({ status: response.statusCode ?? 0, body: parsed(text) }))
        },
      )
      call.on('timeout', () => call.destroy(new Error('timeout')))
      call.on('error', failed)
      call.end(content)
    })

function parsed(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return null
  }
}

function pendingSession(settings: Settings): Session | null {
  const { sessionId, ref, cents, acked } = storedRecord(settings.get(PENDING_SESSION)) ?? {}
  if (typeof sessionId !== 'string' || typeof ref !== 'string' || typeof cents !== 'number') return null
  return { sessionId, ref, cents, acked: acked === true }
}

const keep = (settings: Settings, session: Session | null) =>
  settings.set(PENDING_SESSION, JSON.stringify(session))

/** The shop's card terminal, which takes one payment at a time. */
export function vivaTerminal(till: Desk, line: (host: string, port: number) => VivaLine = httpsLine) {
  const { settings } = till
  let paying = false

  function connection(): VivaLine | null {
    const host = settings.text('viva.local_host') || settings.text('viva.host')
    const port = settings.text('viva.local_port') || settings.text('viva.port')
    return settings.flag('viva.enabled') && isPrivateIpv4(host) && isPort(port)
      ? line(host, Number(port))
      : null
  }

  const config = () => ({
    host: settings.text('viva.host'),
    port: settings.text('viva.port'),
    localHost: settings.text('viva.local_host'),
    localPort: settings.text('viva.local_port'),
  })

  return {
    async pay(amount: unknown, reference: unknown): Promise<VivaOutcome> {
      const ask = connection()
      if (!ask) return { ok: false, code: 'NOT_CONFIGURED' }
      if (paying) return { ok: false, code: 'BUSY' }
      const cents = Math.round(Number(amount))
      if (!(cents > 0)) return { ok: false, code: 'TERMINAL_ERROR' }
      paying = true
      try {
        const ref = textOf(reference)
        return await chargeFor(till, ref, cents, () => charge(ask, till, cents, ref))
      } finally {
        paying = false
      }
    },
    /** Takes up a payment that a till which stopped had begun; null when the terminal can't say what became of it. */
    async resume(reference: unknown): Promise<VivaOutcome | null> {
      const ask = connection()
      const session = pendingSession(settings)
      if (!ask || paying || !session || session.ref !== textOf(reference)) return null
      paying = true
      try {
        const reply = await ask('GET', pathOf(session)).catch(() => null)
        if (reply?.status === 404) return forget(till, session)
        if (!reply || !isKnown(reply)) return null
        return await chargeFor(till, session.ref, session.cents, () => follow(ask, till, session))
      } finally {
        paying = false
      }
    },
    /** The payment itself ends with what the terminal then says of it. */
    async abort(): Promise<boolean> {
      const ask = connection()
      const session = pendingSession(settings)
      if (!ask || !session) return false
      const reply = await ask('POST', '/pos/v1/abort', { sessionId: session.sessionId }).catch(() => null)
      return reply?.status === 200
    },
    config,
    configure(given: unknown) {
      const host = textOf(fieldsOf(given).host).trim()
      const port = textOf(fieldsOf(given).port).trim()
      if ((host && !isPrivateIpv4(host)) || (port && !isPort(port))) return { ok: false as const }
      settings.set('viva.local_host', host)
      settings.set('viva.local_port', port)
      return { ok: true as const, config: config() }
    },
  }
}

async function charge(ask: VivaLine, till: Desk, cents: number, ref: string): Promise<VivaOutcome> {
  const { settings } = till
  const left = pendingSession(settings)
  const isResumed = left?.ref === ref && left.cents === cents
  const session = isResumed ? left : { sessionId: randomUUID(), ref, cents, acked: false }
  const acknowledge = () => {
    session.acked = true
    keep(settings, session)
  }
  if (!isResumed) keep(settings, session)
  else if (!session.acked) {
    const known = await ask('GET', pathOf(session)).catch(() => null)
    if (known && isKnown(known)) acknowledge()
  }

  if (!session.acked) {
    const reply = await ask('POST', '/pos/v1/sale', {
      sessionId: session.sessionId,
      amount: cents,
      currencyCode: CURRENCY,
      merchantReference: ref,
    }).catch(() => null)
    if (!reply) return { ok: false, code: 'UNREACHABLE' }
    if (reply.status === 409 || isKnown(reply)) acknowledge()
    else {
      const isBusy = fieldsOf(reply.body).state === 'BUSY_ERROR'
      if (!isBusy || !isResumed) keep(settings, null)
      return { ok: false, code: isBusy ? 'BUSY' : 'TERMINAL_ERROR' }
    }
  }

  return follow(ask, till, session)
}

const pathOf = ({ sessionId }: Session) => `/pos/v1/sessions/${encodeURIComponent(sessionId)}`

/** The terminal never heard of it, so no card has paid. */
function forget({ db, settings }: Desk, session: Session): VivaOutcome {
  keep(settings, null)
  db.write((tx) => closeOpenCharge(tx, session.ref))
  return { ok: false, code: 'CANCELLED' }
}

/** Asks until the card holder is done. */
async function follow(ask: VivaLine, { settings, clock }: Desk, session: Session): Promise<VivaOutcome> {
  const end = clock.now() + LIMIT_MS
  while (clock.now() < end) {
    await new Promise<void>((done) => clock.after(POLL_MS, done))
    const reply = await ask('GET', pathOf(session)).catch(() => null)
    const outcome = reply && outcomeOf(reply, session.cents)
    if (outcome) {
      keep(settings, null)
      return outcome
    }
  }
  return { ok: false, code: 'OUTCOME_UNKNOWN' }
}
