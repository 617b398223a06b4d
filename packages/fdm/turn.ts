import { beSceActive } from '@zoltpos/fiscal-engine/devices'
import { errandById } from '@zoltpos/local-db/errands'
import { FdmError } from '@zoltpos/pos-core/fiscal-belgium/fdm-error'
import { inTurn, perTill } from '@zoltpos/runtime/memory'
import type { FiscalAnswer } from '@zoltpos/till/fiscal'
import { assertConfigured, readConfig } from './device/config'
import { type Draft, emit, type Turn } from './journal/emission'
import { eventRow, type Journalled, signedAs } from './journal/journal'
import { settle } from './journal/settling'
import { closeStalePeriod } from './reports/report-pair'
import { rememberRole } from './role'
import type { FdmTill } from './till'

/** How often the module gave no answer, and what was said about it last. */
const silenceOf = perTill<{ times: number; error: FdmError | null }>(() => ({ times: 0, error: null }))

/** Runs one act after the other, for numbers, periods and unknown outcomes allow no second one. Null: the module is off. */
export async function inModuleTurn<T>(till: FdmTill, work: (turn: Turn) => Promise<T>): Promise<T | null> {
  if (!beSceActive(till.db)) return null
  const config = readConfig(till)
  const silence = silenceOf(till)
  const before = silence.times
  return inTurn(till, 'fdm', async () => {
    assertConfigured(config)
    rememberRole(till)
    // Who waited behind an event that got no answer would wait for its own just as long, and the next one longer still.
    if (silence.times > before) throw silence.error
    try {
      return await work({ till, config })
    } catch (error) {
      if (error instanceof FdmError && error.kind === 'timeout')
        Object.assign(silence, { times: silence.times + 1, error })
      throw error
    }
  })
}

/**
 * Signs a draft in the period of its day; null when there is nothing to sign. Whoever had to wait for the module may have
 * been answered in somebody else's turn, also without a signature of his own.
 */
export async function sign(turn: Turn, draft: Draft): Promise<Journalled | null> {
  const { till } = turn
  const first = draft()
  if (!first) return null
  const answer = first.errand && errandById<unknown, FiscalAnswer>(till.db, first.errand)?.answer
  if (answer) {
    const event = eventRow(till, answer.fdm?.eventId)
    return event && signedAs(event)
  }
  await closeStalePeriod(turn)
  const event = draft()
  return event && emit(turn, event)
}

/** The whole way of a simple event. Asked again after an unknown outcome, it is answered and not signed twice. */
export const signEvent = (till: FdmTill, draftOf: (turn: Turn) => Draft): Promise<Journalled | null> =>
  inModuleTurn(till, async (turn) => {
    const draft = draftOf(turn)
    return (await settle(turn, draft)).answer ?? sign(turn, draft)
  })
