import { randomUUID } from 'node:crypto'
import { request } from 'node:https'
import { logActivity } from '@zoltpos/local-db/activity'
import { answerErrand, errandById, noteTrail } from '@zoltpos/local-db/errands'
import { writeSetting } from '@zoltpos/local-db/settings'
import { fieldsOf, textOf } from '@zoltpos/pos-core/fields'
import { pause } from '@zoltpos/runtime/clock'
import { bodyOf, LONGEST_ANSWER } from '@zoltpos/runtime/requests'
import type { Till } from '@zoltpos/till/till'
import {
  type ChargeErrand,
  chargeFor,
  forgetCharge,
  isCharging,
  PENDING_SESSION,
  unheardCharges,
  unsettledCharge,
} from './card-charges'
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

type Desk = Pick<Till, 'db' | 'settings' | 'clock' | 'log'>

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
          const status = response.statusCode ?? 0
          bodyOf(response, LONGEST_ANSWER).then((text) => answered({ status, body: parsed(text) }), failed)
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

function sessionIn(stored: unknown): Session | null {
  const { sessionId, ref, cents, acked } = fieldsOf(stored)
  if (typeof sessionId !== 'string' || typeof ref !== 'string' || typeof cents !== 'number') return null
  return { sessionId, ref, cents, acked: acked === true }
}

/** The errand keeps its own session; the latest one is also what the cashier can stop. */
const keep = ({ db }: Desk, errand: ChargeErrand, session: Session | null) =>
  db.write((tx) => {
    noteTrail(tx, errand.id, session)
    writeSetting(tx, PENDING_SESSION, JSON.stringify(session))
  })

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
      const cents = Math.round(Number(amount))
      if (!(cents > 0)) return { ok: false, code: 'TERMINAL_ERROR' }
      return chargeFor(till, textOf(reference), cents, async (errand) => {
        if (paying) return { ok: false, code: 'BUSY' } as const
        paying = true
        try {
          return await charge(ask, till, errand)
        } finally {
          paying = false
        }
      })
    },
    /** Takes up a payment that a till which stopped had begun; null when the terminal can't say what became of it. */
    async resume(reference: unknown): Promise<VivaOutcome | null> {
      const ask = connection()
      const errand = unsettledCharge(till.db, textOf(reference))
      const session = sessionIn(errand?.trail)
      if (!ask || !errand || !session) return null
      const reply = await ask('GET', pathOf(session)).catch(() => null)
      // One that it has taken may have paid before the terminal forgot it.
      if (reply?.status === 404 && !session.acked) {
        till.db.write((tx) => forgetCharge(tx, errand))
        return { ok: false, code: 'CANCELLED' }
      }
      return reply && isKnown(reply) ? this.pay(session.cents, errand.subject) : null
    },
    /**
     * Finds out about cards that nobody waits for any more: the page or the till is gone, or the cashier saw no payment.
     * Whoever closes or cancels their orders has to know, or has done so already: answers what has paid.
     */
    async settle(): Promise<ChargeErrand[]> {
      const paid: ChargeErrand[] = []
      const ask = connection()
      if (!ask) return paid
      for (const errand of unheardCharges(till.db)) {
        const session = sessionIn(errand.trail)
        if (!session || isCharging(till, errand.subject)) continue
        const reply = await ask('GET', pathOf(session)).catch(() => null)
        if (!reply) return paid
        const outcome = outcomeOf(reply, session.cents)
        // Who waited for the terminal, too, may have written that payment down meanwhile.
        const isUnheard = errandById(till.db, errand.id)?.answer === null
        if (!outcome || !isUnheard || isCharging(till, errand.subject)) continue
        noteUnheard(till, errand, outcome)
        if (outcome.ok) paid.push(errand)
      }
      return paid
    },
    /** The payment itself ends with what the terminal then says of it. */
    async abort(): Promise<boolean> {
      const ask = connection()
      const session = sessionIn(settings.json(PENDING_SESSION))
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

function noteUnheard(till: Desk, errand: ChargeErrand, outcome: VivaOutcome) {
  if (outcome.ok) {
    till.db.write((tx) => answerErrand(tx, errand.id, outcome))
    const details = { cents: errand.asked.cents, label: outcome.cardLabel }
    logActivity(till, { action: 'card.paid_unheard', entity: 'order', entity_id: errand.subject, details })
  } else if (outcome.code !== 'AMOUNT_MISMATCH') till.db.write((tx) => forgetCharge(tx, errand))
}

async function charge(ask: VivaLine, till: Desk, errand: ChargeErrand): Promise<VivaOutcome> {
  const ref = errand.subject
  const { cents } = errand.asked
  const latest = sessionIn(till.settings.json(PENDING_SESSION))
  const left = sessionIn(errand.trail) ?? (latest?.ref === ref && latest.cents === cents ? latest : null)
  const session = left ?? { sessionId: randomUUID(), ref, cents, acked: false }
  keep(till, errand, session)
  const acknowledge = () => {
    session.acked = true
    keep(till, errand, session)
  }
  // An earlier request may have reached the terminal.
  let isNew = !left
  if (left && !session.acked) {
    const known = await ask('GET', pathOf(session)).catch(() => null)
    if (known && isKnown(known)) acknowledge()
    isNew = known?.status === 404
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
      const isRefused = reply.status >= 400 && reply.status < 500
      // It may have begun the sale, whatever else it says.
      if (!isBusy && !(isRefused && isNew)) return { ok: false, code: 'OUTCOME_UNKNOWN' }
      if (!isBusy || !left) keep(till, errand, null)
      return { ok: false, code: isBusy ? 'BUSY' : 'TERMINAL_ERROR' }
    }
  }

  return follow(ask, till, errand, session)
}

const pathOf = ({ sessionId }: Session) => `/pos/v1/sessions/${encodeURIComponent(sessionId)}`

/** Asks until the card holder is done. */
async function follow(
  ask: VivaLine,
  { db, clock }: Desk,
  { id }: ChargeErrand,
  session: Session,
): Promise<VivaOutcome> {
  const end = clock.now() + LIMIT_MS
  while (clock.now() < end) {
    await pause(clock, POLL_MS)
    const reply = await ask('GET', pathOf(session)).catch(() => null)
    const outcome = reply && outcomeOf(reply, session.cents)
    if (!outcome) continue
    db.write((tx) => {
      writeSetting(tx, PENDING_SESSION, 'null')
      if (outcome.ok) answerErrand(tx, id, outcome)
      // Something was taken, but the session is over: only the cashier can settle that.
      else noteTrail(tx, id, outcome.code === 'AMOUNT_MISMATCH' ? {} : null)
    })
    return outcome
  }
  return { ok: false, code: 'OUTCOME_UNKNOWN' }
}
