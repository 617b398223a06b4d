import type { Clock } from '@zoltpos/runtime/clock'
import type { PeerAsk } from './client'

/** What follows the first change is told together. */
const TOGETHER_MS = 100

/**
 * The tills around are told that something has changed, and look at once: until their next look somebody would seat
 * guests at a table that is taken, or add a dish to a bill that is paid.
 */
export interface Bell {
  ring(): void
  /** Another till has rung. */
  heard(): void
  answer(look: () => void): void
}

interface BellOptions {
  peers(): { url: string }[]
  ask: PeerAsk
}

export function createBell({ clock }: { clock: Clock }, { peers, ask }: BellOptions): Bell {
  let isResting = false
  let isMissed = false
  let look = () => {}
  const ring = () => {
    if (isResting) {
      isMissed = true
      return
    }
    isResting = true
    isMissed = false
    clock.after(TOGETHER_MS, () => {
      isResting = false
      if (isMissed) ring()
    })
    for (const { url } of peers()) void ask(`${url}/peer/news`, { body: {} })
  }
  return {
    ring,
    heard: () => look(),
    answer(then) {
      look = then
    },
  }
}
