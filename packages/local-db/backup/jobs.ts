/*
 * Carries out copy and encryption jobs on database files, either in the calling thread or in a
 * worker. runInThread hands the job over as `workerData`; the worker script calls runJob and sends
 * its logs and its result back as JobReport messages.
 */
import { Worker } from 'node:worker_threads'
import type { Log } from '@zoltpos/runtime/log'
import { databaseOpener } from '../file/connection'
import { vacuumFrom, writeCopy } from './copy'
import { encryptPlainBackups } from './old-backups'

/** Work on whole database files: too long for the thread that serves the sale. */
export type CopyJob = { nativeDir?: string; key: Uint8Array | null } & (
  | { kind: 'copy'; dbPath: string; target: string; plain: boolean }
  | { kind: 'encrypt-backups'; dir: string; limit: number }
)

export type JobReport =
  { done: number } | { failed: string } | { log: 'info' | 'warn' | 'error'; text: string }

/** Answers how many files it wrote. */
export function runJob(job: CopyJob, log: Log): number {
  const open = databaseOpener(job.nativeDir)
  // A Buffer arrives in a worker as a plain Uint8Array, so it is wrapped again.
  const key = job.key && Buffer.from(job.key)
  if (job.kind === 'encrypt-backups') return key ? encryptPlainBackups(job.dir, open, key, log, job.limit) : 0
  writeCopy(vacuumFrom(open, job.dbPath, key), { ...job, key }, open)
  return 1
}

export function runInThread(script: string | URL, job: CopyJob, log: Log): Promise<number> {
  return new Promise((resolve, reject) => {
    const thread = new Worker(script, { workerData: job })
    thread.on('message', (report: JobReport) => {
      if ('log' in report) log[report.log](report.text)
      else if ('done' in report) resolve(report.done)
      else reject(new Error(report.failed))
    })
    thread.once('error', reject)
    // After a result this reject does nothing, as a promise settles once; without a result it
    // keeps the caller from waiting forever.
    thread.once('exit', (code) => reject(new Error(`copy thread ended (${code})`)))
    thread.unref()
  })
}
