import { parentPort, workerData } from 'node:worker_threads'
import { messageOf } from '@zoltpos/pos-core/message-of'
import type { CopyJob, JobReport } from './backup/jobs'
import { runJob } from './backup/jobs'

// The whole file is one thread that does one job and ends.
const report = (message: JobReport) => parentPort?.postMessage(message)
const line = (level: 'info' | 'warn' | 'error') => (text: unknown) =>
  report({ log: level, text: String(text) })
const log = { info: line('info'), warn: line('warn'), error: line('error') }

try {
  report({ done: runJob(workerData as CopyJob, log) })
} catch (error) {
  report({ failed: messageOf(error) })
}
