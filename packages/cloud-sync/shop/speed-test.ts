import { ageMs } from '@zoltpos/pos-core/age'
import { utcStamp } from '@zoltpos/pos-core/time'
import { perTill } from '@zoltpos/runtime/memory'
import type { CloudRequest } from '@zoltpos/till/cloud'
import type { Till } from '@zoltpos/till/till'

const EVERY_MS = 30 * 60_000
const DOWN_BYTES = 1_048_576
const UP_BYTES = 524_288
const FRESH = { 'Cache-Control': 'no-store' }

interface SpeedTest {
  /** Each undefined when it could not be measured. */
  ping_ms?: number
  down_mbps?: number
  up_mbps?: number
  /** When it was done, in UTC. */
  at: string
}

type Measured = Pick<Till, 'db' | 'cloud' | 'clock'>

const memoryOf = perTill(() => ({ startedAt: Number.NEGATIVE_INFINITY, last: null as SpeedTest | null }))

/** The last speed test that was completed. A new one starts behind it when half an hour has passed. */
export function speedTest(till: Measured): SpeedTest | null {
  const memory = memoryOf(till)
  if (ageMs(memory.startedAt, till.clock.now()) > EVERY_MS) {
    memory.startedAt = till.clock.now()
    void runSpeedTest(till).then((result) => {
      memory.last = result
    })
  }
  return memory.last
}

export async function runSpeedTest({ cloud, clock }: Measured): Promise<SpeedTest> {
  /** Milliseconds; undefined without an answer that was meant, as a refusal is quick and short. */
  const timed = async (ask: CloudRequest) => {
    const begun = performance.now()
    const { ok } = await cloud.request({ ...ask, measured: true })
    return ok ? performance.now() - begun : undefined
  }
  const pings: number[] = []
  for (let n = 0; n < 3; n++) {
    const ms = await timed({ path: '/api/health', headers: FRESH, timeoutMs: 8_000 })
    if (ms !== undefined) pings.push(ms)
  }
  const ping = pings.sort((a, b) => a - b)[Math.floor(pings.length / 2)]
  const path = '/api/diag/speedtest'
  const down = await timed({ path: `${path}?size=${DOWN_BYTES}`, headers: FRESH, timeoutMs: 20_000 })
  const up = await timed({ method: 'POST', path, bytes: '\0'.repeat(UP_BYTES), timeoutMs: 20_000 })
  return {
    ping_ms: ping === undefined ? undefined : Math.round(ping),
    down_mbps: megabits(DOWN_BYTES, down),
    up_mbps: megabits(UP_BYTES, up),
    at: utcStamp(clock.now()),
  }
}

const megabits = (bytes: number, ms: number | undefined) =>
  ms === undefined ? undefined : Math.round((bytes * 80) / 1000 / ms) / 10
