import type { ClosureTotals } from '@zoltpos/closure/totals'
import type { Till } from '@zoltpos/till/till'

export interface ClosureAsk {
  /** "z" closes the day; anything else only reads it. */
  type?: string
  staffId?: string | null
  /** A business day; without one, today's. */
  date?: string
  /** Asked for by a person. */
  manual?: boolean
  /** Closes although another till sent no data. */
  allowMissingTerminals?: boolean
}

export type ClosureAnswer =
  | { ok: true; print_failed: boolean; totals: ClosureTotals; fdm: FdmReportRef | null }
  | {
      ok: false
      reason: string
      totals: ClosureTotals
      fiscal_error?: true
      code?: string
      retryable?: boolean
      message?: string
    }

export interface FdmReportRef {
  turnoverEventId: string
  userEventId: string
  bookingDate: string
  reportNo: number | null
}

export const closureChannels = (_till: Till) => ({
  'closure:do': async (_ask?: ClosureAsk): Promise<ClosureAnswer> => {
    throw new Error('not built: closure:do')
  },
})
