import type { Socket } from 'node:net'
import type { Clock } from '@zoltpos/runtime/clock'
import { pause } from '@zoltpos/runtime/clock'
import { within } from '@zoltpos/runtime/within'
import { type CheckedResult, type JobTimes, runChecked } from './checked-job'
import { faultOf, QUERIES, type Status } from './status'
import { type StatusReader, statusReader } from './status-reader'

/** Prints one job on a connection of its own, which ends with it. */
export async function sendChecked(
  socket: Socket,
  bytes: Uint8Array,
  { clock, jobId, times }: { clock: Clock; jobId: string; times?: Partial<JobTimes> },
): Promise<CheckedResult> {
  const reader = readerOn(socket, clock)
  const write = (data: Uint8Array) => new Promise<void>((done) => socket.write(data, () => done()))
  const job = runChecked({ reader, write }, bytes, { clock, jobId, times })
  socket.once('close', () => job.abort({ ok: false, reason: 'offline' }))
  const result = await job.result
  reader.stop()
  socket.end()
  socket.destroy()
  return result
}

/** What the printer says when asked once, and how many answers it gave. */
export async function readStatusOnce(
  socket: Socket,
  { clock, waitMs }: { clock: Clock; waitMs: number },
): Promise<{ state: Status; answered: number }> {
  const reader = readerOn(socket, clock)
  const closed = new Promise<void>((done) => socket.once('close', done))
  const askAll = async () => {
    reader.state = {}
    reader.ask(...QUERIES)
    while (!reader.idle()) await pause(clock, 50)
  }
  await within(clock, waitMs, Promise.race([askAll(), closed]))
  // A single reading of a fault may be an answer that came late.
  if (faultOf(reader.state)) await within(clock, waitMs, Promise.race([askAll(), closed]))
  reader.stop()
  socket.destroy()
  return { state: reader.state, answered: reader.answered }
}

function readerOn(socket: Socket, clock: Clock): StatusReader {
  const reader = statusReader({ clock, send: (query) => void socket.write(query) })
  socket.on('data', (chunk) => reader.feed(chunk))
  return reader
}
