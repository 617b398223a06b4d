import { fork } from 'node:child_process'
import { fileURLToPath } from 'node:url'
import type { FactFamily, Facts } from '@zoltpos/cloud-sync/shop/machine-facts'
import { sendTelemetry } from '@zoltpos/cloud-sync/shop/telemetry'
import { fiscalStateForCloud } from '@zoltpos/fdm/device/state-for-cloud'
import { inTurn } from '@zoltpos/runtime/memory'
import { jobRuns } from '../start/jobs'
import type { Running } from '../start/running'

/** Tells the back office what this device is and how it does. */
export const reportDevice = (till: Running) =>
  sendTelemetry(till, {
    version: till.host.version,
    // Starting one holds the till up, all of them at once would be felt.
    read: (family) => inTurn(till, 'machine facts', () => readApart(till.factsReader, family)),
    fiscalState: () => ({
      ...fiscalStateForCloud(till.settings),
      clock_relay: jobRuns('fiscalTest', till.mode),
    }),
  })

/** A disk of another machine that is gone answers never. */
const LIMIT_MS = 60_000

// The reader starts dozens of programs, and each costs a process as large as the till tens of milliseconds.
const readApart = (script: URL | undefined, family: FactFamily) =>
  new Promise<Facts>((resolve, reject) => {
    if (!script) return resolve({})
    const reader = fork(fileURLToPath(script), [family], {
      execArgv: [],
      timeout: LIMIT_MS,
      stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
    })
    reader.once('message', (facts) => resolve(facts as Facts))
    reader.once('error', reject)
    reader.once('disconnect', () => resolve({}))
    // Nobody waits for it when the till ends.
    reader.unref()
    reader.channel?.unref()
  })
