import { type Fields, isRecord } from '@zoltpos/pos-core/fields'
import { perTill } from '@zoltpos/runtime/memory'
import { within } from '@zoltpos/runtime/within'
import type { CloudRequest } from '@zoltpos/till/cloud'
import type { Till } from '@zoltpos/till/till'
import { PATIENCE_MS } from '../line/online-flag'

/** `reason`: "no_pos_token", "net", "http_" and a status, or what the back office answered. */
export interface TenderRefusal {
  ok: false
  reason: string
}

export type Answer<T> = Promise<T | TenderRefusal>

/** What the back office said, or null when it was no JSON record. */
export interface Told {
  status: number
  json: Fields | null
}

export async function ask(
  { cloud }: Pick<Till, 'cloud'>,
  request: CloudRequest,
): Promise<Told | TenderRefusal> {
  if (!cloud.token()) return { ok: false, reason: 'no_pos_token' }
  const answer = await cloud.request(request)
  if (answer.status === 0) return { ok: false, reason: 'net' }
  const { status, json } = answer
  return { status, json: isRecord(json) ? json : null }
}

export const post = (till: Pick<Till, 'cloud'>, path: string, body: object) =>
  ask(till, { method: 'POST', path, body })

const LOST = { ok: false, reason: 'net' } as const
/** It goes on after the cashier has given up waiting: nobody can take back what he doesn't know of. */
const ACT = { method: 'POST', timeoutMs: 15_000, background: true } as const

interface Act<A> {
  answer: Promise<A>
  isAwaited: boolean
  isOver: boolean
}
const actsOf = perTill(() => new Map<string, Act<unknown>>())

/**
 * For what can't be undone: the cashier waits for a moment, and the act goes on without him. Asked again meanwhile it is
 * the same one; an answer that nobody waits for any more goes to `late`.
 */
export async function actPatiently<A>(
  till: Pick<Till, 'db' | 'cloud' | 'clock' | 'log'>,
  name: string,
  start: (how: typeof ACT) => Promise<A>,
  late: (answer: A) => void,
): Promise<A | typeof LOST> {
  const acts = actsOf(till)
  const known = acts.get(name) as Act<A> | undefined
  const isSame = known?.isAwaited === false
  if (!isSame && till.cloud.token() && !till.cloud.online()) return LOST
  const act: Act<A> = isSame ? known : { answer: start(ACT), isAwaited: false, isOver: false }
  if (!known) {
    acts.set(name, act)
    const forget = () => void acts.delete(name)
    act.answer.then(forget, forget)
  }
  act.isAwaited = true
  const answer = await within(till.clock, PATIENCE_MS, act.answer)
  act.isAwaited = false
  if (answer !== undefined) return answer
  act.answer
    .then((ended) => {
      if (act.isAwaited || act.isOver) return
      act.isOver = true
      late(ended)
    })
    .catch((error) => till.log.error('[tenders] late answer:', error))
  return LOST
}

export const byStatus = ({ status }: Told): TenderRefusal => ({ ok: false, reason: `http_${status}` })
export const byReason = (told: Told): TenderRefusal =>
  told.json?.reason ? { ok: false, reason: String(told.json.reason) } : byStatus(told)

const NOT_IMPLEMENTED = 501

/** Nobody said yes or no: the back office may have done it, whatever came back. */
export const isUnclear = (told: Told | TenderRefusal): boolean => {
  if ('ok' in told) return told.reason === 'net'
  const { status, json } = told
  return status < 300 ? typeof json?.ok !== 'boolean' : status >= 500 && status !== NOT_IMPLEMENTED
}

export const cleanCode = (code: unknown) => String(code ?? '').trim()
export const cardCode = (code: unknown) => cleanCode(code).toUpperCase()
