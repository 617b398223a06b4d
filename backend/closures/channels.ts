import type { Till } from '@zoltpos/till/till'
import { type ClosureAnswer, type ClosureAsk, closeX, closeZ } from './close'

/** `afterZ` runs once the day is closed; a backup is due then. */
export const closureChannels = (till: Till, afterZ: () => void = () => {}) => ({
  /** `type` "z" closes the day; anything else only reads it. */
  'closure:do': async (ask?: (ClosureAsk & { type?: string }) | null): Promise<ClosureAnswer> => {
    if (ask?.type !== 'z') return closeX(till, ask ?? {})
    const answer = await closeZ(till, ask)
    if (answer.ok) afterZ()
    return answer
  },
})
