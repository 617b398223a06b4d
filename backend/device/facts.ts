import { Worker } from 'node:worker_threads'
import type { FactFamily, Facts } from '@zoltpos/cloud-sync/shop/machine-facts'
import { sendTelemetry } from '@zoltpos/cloud-sync/shop/telemetry'
import { fiscalStateForCloud } from '@zoltpos/fdm/device/state-for-cloud'
import { jobRuns } from '../start/jobs'
import type { Running } from '../start/running'

/** Tells the back office what this device is and how it does. */
export const reportDevice = (till: Running) =>
  sendTelemetry(till, {
    version: till.host.version,
    read: (family) => readInThread(till.factsWorker, family),
    fiscalState: () => ({
      ...fiscalStateForCloud(till.settings),
      clock_relay: jobRuns('fiscalTest', till.mode),
    }),
  })

const readInThread = (script: URL | undefined, family: FactFamily) =>
  new Promise<Facts>((resolve, reject) => {
    if (!script) return resolve({})
    const thread = new Worker(script, { workerData: family })
    thread.once('message', resolve)
    thread.once('error', reject)
    thread.once('exit', () => resolve({}))
    // Nobody waits for it when the till ends.
    thread.unref()
  })
