import { businessDay, dayBoundaryHour } from '@zoltpos/closure/business-day'
import type { Till } from '@zoltpos/till/till'
import { type ClosureAnswer, type ClosureAsk, closeX, closeZ } from './close'
import { pastReports, printPastReport } from './past-reports'

/** `afterZ` runs once the day is closed; a backup is due then. */
export const closureChannels = (till: Till, afterZ: () => void = () => {}) => ({
  /** `type` "z" closes the day; anything else only reads it. */
  'closure:do': async (ask?: (ClosureAsk & { type?: string }) | null): Promise<ClosureAnswer> => {
    if (ask?.type !== 'z') return closeX(till, ask ?? {})
    const answer = await closeZ(till, ask)
    if (answer.ok) afterZ()
    return answer
  },
  /** Which business day it is. */
  'closure:today': () => businessDay(till.clock.now(), dayBoundaryHour(till.db)),
  'closure:reports': (day: string) => pastReports(till, day),
  'closure:print-report': (id: string) => printPastReport(till, id),
})
