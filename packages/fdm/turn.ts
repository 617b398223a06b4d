import { beSceActive } from '@zoltpos/fiscal-engine/devices'
import { inTurn } from '@zoltpos/runtime/memory'
import { assertConfigured, readConfig } from './config'
import { type Draft, emit, settle, type Turn } from './emission'
import type { Journalled } from './journal'
import { closeStalePeriod } from './report-pair'
import { rememberRole } from './role'
import type { FdmTill } from './till'

/** Runs one act after the other, for numbers, periods and unknown outcomes allow no second one. Null: the module is off. */
export async function inModuleTurn<T>(till: FdmTill, work: (turn: Turn) => Promise<T>): Promise<T | null> {
  if (!beSceActive(till.db)) return null
  const config = readConfig(till)
  return inTurn(till, 'fdm', () => {
    assertConfigured(config)
    rememberRole(till)
    return work({ till, config })
  })
}

/** Signs a draft in the period of its day; null when there is nothing to sign. */
export async function sign(turn: Turn, draft: Draft): Promise<Journalled | null> {
  if (!draft()) return null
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
