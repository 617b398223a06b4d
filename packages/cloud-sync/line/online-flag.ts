import type { Stop } from '@zoltpos/runtime/clock'
import { within } from '@zoltpos/runtime/within'
import type { Till } from '@zoltpos/till/till'

/** Somebody waits for the answer. */
export const PATIENCE_MS = 3_000
/** After so much silence it is found out whether anybody is there. */
const SILENCE_MS = 2_000

/** Whether the back office answers, and who hears when that changes. */
export function createOnlineFlag(
  { events, clock }: Pick<Till, 'events' | 'clock'>,
  reachable: () => Promise<boolean>,
) {
  const listeners = new Set<(online: boolean) => void>()
  let online = true
  let looking: Promise<void> | null = null

  function set(value: boolean) {
    if (value === online) return
    online = value
    events.emit('cloud:online-change', online)
    for (const listener of listeners) listener(online)
  }

  const check = async () => set(await reachable())

  /** For somebody who waits: whether anybody is there. A look that takes longer goes on, and corrects the flag. */
  async function answersWithin(ms: number): Promise<boolean> {
    looking ??= check().finally(() => {
      looking = null
    })
    return (
      (await within(
        clock,
        ms,
        looking.then(() => online),
      )) ?? false
    )
  }

  return {
    now: () => online,
    set,
    check,
    answersWithin,
    /** Tells whoever waits that it is in vain; not while the back office is well and only takes its time. */
    whenSilent: (step: () => void): Stop =>
      clock.after(SILENCE_MS, async () => {
        if (!(await answersWithin(PATIENCE_MS - SILENCE_MS))) step()
      }),
    onChange(listener: (online: boolean) => void): Stop {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
  }
}

export type OnlineFlag = ReturnType<typeof createOnlineFlag>
