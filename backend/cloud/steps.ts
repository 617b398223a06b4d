/*
 * Lists the work that a till does for its back office unasked, each piece with a name, the job it
 * belongs to and a `run` that starts it. Nothing happens on loading; a step begins when its `run`
 * is called with a till. Steps that repeat are built by `every` on the shared `startLoop`, while
 * the others bring a start function of their own or set a timer.
 */
import { pushActivityBatch } from '@zoltpos/cloud-sync/activity'
import { zoltbookPullTimeclock } from '@zoltpos/cloud-sync/booking'
import { flushCancellations } from '@zoltpos/cloud-sync/cancellations'
import { startChangesLoop } from '@zoltpos/cloud-sync/changes'
import { syncCatalogueAtStart } from '@zoltpos/cloud-sync/master'
import { startOutbound } from '@zoltpos/cloud-sync/outbound'
import { finishPull } from '@zoltpos/cloud-sync/portions'
import { startPulls } from '@zoltpos/cloud-sync/pull'
import { pushTimeclockBatch } from '@zoltpos/cloud-sync/timeclock'
import { startLoop } from '@zoltpos/till/loop'
import type { Till } from '@zoltpos/till/till'
import type { Job } from '../start/jobs'

const SECOND = 1000
const MINUTE = 60 * SECOND

/**
 * `firstMs` is 0 unless given. Thus `network` asks for no delay before its first step, while
 * `activity` passes 30 s both as its delay and as its interval.
 */
const every = (name: string, job: Job, everyMs: number, step: (till: Till) => unknown, firstMs = 0) => ({
  name,
  job,
  // The till is bound here, so the loop can call a `step` that takes no arguments.
  run: (till: Till) => startLoop({ name, firstMs, everyMs, step: () => step(till) }, till),
})

/** What a till does for its back office by itself; the start sequence puts each in its place. */
export const cloudSteps = {
  network: every('network', 'failoverMonitor', 15 * SECOND, ({ cloud }) => cloud.checkNetwork()),
  cutShort: { name: 'catalogue cut short', job: 'cloudSync', run: finishPull },
  changes: { name: 'changes feed', job: 'peerSync', run: startChangesLoop },
  pulls: { name: 'pulls', job: 'cloudSync', run: startPulls },
  catalogue: {
    name: 'catalogue',
    job: 'bootCatalog',
    // Runs once, 3 s after the start by the till's clock. `void` drops the promise, so nobody
    // waits for the outcome.
    run: (till) => till.clock.after(3 * SECOND, () => void syncCatalogueAtStart(till)),
  },
  outboxes: { name: 'outboxes', job: 'receiptsUpload', run: startOutbound },
  cancellations: every('cancellations', 'cancellations', MINUTE, flushCancellations),
  activity: every('activity', 'activityPush', 30 * SECOND, pushActivityBatch, 30 * SECOND),
  timeclock: every('timeclock', 'timeclockPush', MINUTE, pushTimeclockBatch, MINUTE),
  bookingTimes: every("booking service's work times", 'zoltbookTimeclock', 5 * MINUTE, zoltbookPullTimeclock),
} satisfies Record<string, { name: string; job: Job; run(till: Till): unknown }>
