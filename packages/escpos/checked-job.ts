import { ageMs, msLeft } from '@zoltpos/pos-core/age'
import type { Clock } from '@zoltpos/runtime/clock'
import { pause } from '@zoltpos/runtime/clock'
import { within } from '@zoltpos/runtime/within'
import { type Fault, faultOf, paperNearEnd, processIdRequest, QUERIES } from './status'
import type { StatusReader } from './status-reader'

/**
 * `confirmed`: the printer named the job. `status_ok`: it stayed healthy. `unconfirmed`: it never says anything.
 * `begun`: a part of the job may be on paper.
 */
export type CheckedResult =
  | { ok: true; printed: 'confirmed' | 'status_ok' | 'unconfirmed'; nearEnd?: boolean }
  | { ok: false; reason: Fault | 'timeout'; begun?: true }

export interface CheckedJob {
  result: Promise<CheckedResult>
  abort(result: CheckedResult): void
}

/** An open connection to a printer. */
export interface Line {
  reader: StatusReader
  write(bytes: Uint8Array): Promise<void>
}

export interface JobTimes {
  preStatusMs: number
  confirmMs: number
  pollMs: number
}

const TIMES: JobTimes = { preStatusMs: 1800, confirmMs: 12_000, pollMs: 400 }
const ANSWERS_MS = 2000
const LOOK_MS = 300
/** A printer that can't name its jobs counts as done after this long, if it was healthy all the while. */
const HEALTHY_AFTER_MS = 6000
const HEALTHY_FOR_MS = 1500

interface Work {
  jobId: string
  clock: Clock
  /** Sent behind the bytes. */
  trailer?: Uint8Array
  times?: Partial<JobTimes>
}

/** Writes nothing to a printer that can't print, and waits until it says that the job came out. */
export function runChecked(line: Line, bytes: Uint8Array, work: Work): CheckedJob {
  let over = false
  let begun = false
  const write: Line['write'] = (data) => {
    begun = true
    return line.write(data)
  }
  let abort: CheckedJob['abort'] = () => {}
  const aborted = new Promise<CheckedResult>((done) => {
    abort = done
  })
  const job = print({ reader: line.reader, write }, bytes, work, () => over)
  const result = Promise.race([aborted, job]).then(
    (end): CheckedResult => (end.ok || !begun ? end : { ...end, begun }),
  )
  void result.finally(() => {
    over = true
  })
  return { result, abort }
}

async function print(
  { reader, write }: Line,
  bytes: Uint8Array,
  { jobId, clock, trailer = new Uint8Array(), times }: Work,
  isOver: () => boolean,
): Promise<CheckedResult> {
  const { preStatusMs, confirmMs, pollMs } = { ...TIMES, ...times }
  const answersWithin = async (ms: number) => {
    const end = clock.now() + ms
    while (!reader.idle() && msLeft(end, ms, clock.now()) > 0 && !isOver()) await pause(clock, 25)
  }
  /** One reading may be an answer that came late; only a second one counts. */
  const confirmedFault = async (): Promise<Fault | null> => {
    if (!faultOf(reader.state)) return null
    reader.state = {}
    reader.ask(...QUERIES)
    await answersWithin(ANSWERS_MS)
    return faultOf(reader.state)
  }

  const heardBefore = reader.answered + reader.frames
  reader.ask(...QUERIES)
  await answersWithin(preStatusMs)
  const isHeard = reader.answered + reader.frames > heardBefore
  const before = isHeard ? await confirmedFault() : null
  if (before) return { ok: false, reason: before }
  if (isOver()) return { ok: false, reason: 'offline' }
  if (!isHeard) {
    const written = await within(
      clock,
      confirmMs,
      write(bytes).then(() => true),
    )
    return written ? { ok: true, printed: 'unconfirmed' } : { ok: false, reason: 'timeout' }
  }

  void write(Buffer.concat([bytes, trailer, processIdRequest(jobId)]))
  const writtenAt = clock.now()
  let healthySince: number | null = null
  while (!isOver()) {
    await pause(clock, pollMs - LOOK_MS)
    const isProcessed = reader.processed === jobId
    if (isProcessed) {
      reader.ask(2, 3, 4)
      await answersWithin(ANSWERS_MS)
    }
    const fault = await confirmedFault()
    if (fault) return { ok: false, reason: fault }
    const nearEnd = paperNearEnd(reader.state)
    if (isProcessed) return { ok: true, printed: 'confirmed', nearEnd }

    const now = clock.now()
    const healthyMs = healthySince === null ? 0 : ageMs(healthySince, now)
    if (ageMs(writtenAt, now) > confirmMs) {
      return healthyMs > HEALTHY_FOR_MS
        ? { ok: true, printed: 'status_ok', nearEnd }
        : { ok: false, reason: 'timeout' }
    }
    const answered = reader.answered
    reader.ask(2, 3, 4)
    await pause(clock, LOOK_MS)
    if (reader.processed === jobId || faultOf(reader.state)) continue
    // A printer that fell silent isn't healthy any more.
    healthySince = reader.answered > answered ? (healthySince ?? clock.now()) : null
    if (healthySince !== null && ageMs(writtenAt, clock.now()) > HEALTHY_AFTER_MS) {
      return { ok: true, printed: 'status_ok', nearEnd: paperNearEnd(reader.state) }
    }
  }
  return { ok: false, reason: 'offline' }
}
