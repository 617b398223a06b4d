import { ageMs } from '@zoltpos/pos-core/age'
import type { Stop } from '@zoltpos/runtime/clock'
import { within } from '@zoltpos/runtime/within'
import type { Till } from '@zoltpos/till/till'
import type { OnlineFlag } from './online-flag'

const AGAIN_MS = 3_000
const LONGEST_WAIT_MS = 8_000

type Pull = () => Promise<boolean>

/** Pulls that a screen asks for each time it shows a list: seldom enough, and nobody waits for a line that is dead. */
export function createThrottle(
  { clock, log }: Pick<Till, 'clock' | 'log'>,
  line: OnlineFlag,
  failover: () => Promise<void>,
) {
  const started = new Map<string, number>()
  const running = new Set<string>()

  async function pullTwice(name: string, pull: Pull): Promise<boolean> {
    let problem: unknown
    const run = () =>
      pull().catch((error) => {
        problem = error
        return false
      })
    let done = await run()
    if (!done) {
      await failover()
      done = await run()
    }
    if (done) line.set(true)
    else {
      if (problem) log.warn(`[cloud] sync '${name}' a échoué :`, problem)
      await line.check()
    }
    return done
  }

  /** The pull's answer, or whether the till is online when it takes long or the line turns out to be dead. */
  async function waitFor(pulled: Promise<boolean>): Promise<boolean> {
    const stops: Stop[] = []
    const lost = new Promise<false>((done) => {
      stops.push(
        line.onChange((online) => online || done(false)),
        line.whenSilent(() => done(false)),
      )
    })
    try {
      return (await within(clock, LONGEST_WAIT_MS, Promise.race([pulled, lost]))) ?? line.now()
    } finally {
      for (const stop of stops) stop()
    }
  }

  return async (name: string, pull: Pull): Promise<boolean> => {
    if (ageMs(started.get(name) ?? Number.NEGATIVE_INFINITY, clock.now()) < AGAIN_MS) return line.now()
    // Whoever scans while a large catalogue comes down must not wait for it at each article.
    if (running.has(name)) return line.now()
    started.set(name, clock.now())
    running.add(name)
    const pulled = pullTwice(name, pull).finally(() => running.delete(name))
    return line.now() ? waitFor(pulled) : false
  }
}
