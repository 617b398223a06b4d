/*
 * Keeps one connection to a receipt printer open, reopens it when it falls, and reports changes of
 * its state. `connect` finds a socket and `attach` ties it to a status reader; the socket's
 * `close` event leads to `dropped`, which clears up and plans the next attempt. Tickets and raw
 * bytes share one queue, `last`, so they can't mix on the line. While `job` is set, the reader's
 * reports are held back until the ticket is done. A timer questions a quiet printer and destroys
 * the socket if nothing comes back.
 */
import type { Socket } from 'node:net'
import type { Clock, Stop } from '@zoltpos/runtime/clock'
import { within } from '@zoltpos/runtime/within'
import { ANY_CARD, type Source, type Target } from './address'
import { type CheckedJob, type CheckedResult, type JobTimes, runChecked } from './checked-job'
import { ASB_ENABLE, type Fault, faultOf, paperNearEnd, QUERIES } from './status'
import { type StatusReader, statusReader } from './status-reader'
import { openSocket } from './tcp'

const CONNECT_MS = 4000
const RECONNECT_MS = [1000, 2000, 5000, 10_000, 30_000]
const SILENCE_MS = 30_000
/** With a fault on a printer that reports nothing by itself, somebody waits for it to be seen as mended. */
const FAULT_RECHECK_MS = 5000
const ANSWER_MS = 5000
const WAIT_FOR_LINE_MS = 5000
const WRITE_MS = 5000

export interface LinkState {
  online: boolean
  fault: Fault | null
  nearEnd: boolean
}

export interface PrinterLink {
  sendTicket(bytes: Uint8Array): Promise<CheckedResult>
  /** False when the printer can't be reached. */
  sendRaw(bytes: Uint8Array): Promise<boolean>
  stop(): void
}

interface Options {
  target: Target
  clock: Clock
  jobId(): string
  sources?(): readonly Source[]
  changed(state: LinkState): void
  times?: Partial<JobTimes>
}

interface Connection {
  socket: Socket
  reader: StatusReader
}

/** A permanent line to one printer, which reports its troubles on it and gets one job after the other. */
export function startLink(options: Options): PrinterLink {
  const { target, clock, jobId, sources = () => [ANY_CARD], changed, times } = options
  let connection: Connection | null = null
  let state: LinkState = { online: false, fault: null, nearEnd: false }
  let job: CheckedJob | null = null
  let busy = false
  let stopped = false
  let connecting = false
  let failures = 0
  let waiting: (() => void)[] = []
  let last: Promise<unknown> = Promise.resolve()
  let stopReconnect: Stop | null = null
  let stopSilence: Stop = () => {}
  let stopAnswer: Stop | null = null

  // Merges a partial state and calls `changed` only if a value differs, with a copy, so the
  // listener can't alter the state held here.
  function show(next: Partial<LinkState>) {
    const before = state
    state = { ...state, ...next }
    const keys = ['online', 'fault', 'nearEnd'] as const
    if (keys.some((key) => before[key] !== state[key])) changed({ ...state })
  }

  async function connect() {
    stopReconnect?.()
    stopReconnect = null
    // `connecting` covers the time in which a socket is being opened but `connection` is still
    // null; without it a waiting job could start a second attempt.
    if (stopped || connecting || connection) return
    connecting = true
    const socket = await firstSocket()
    connecting = false
    // `stop` may have been called during the opening. It can only destroy an attached socket, so
    // this one has to be closed here.
    if (socket && stopped) socket.destroy()
    else if (socket) attach(socket)
    else reconnectLater()
  }

  async function firstSocket(): Promise<Socket | null> {
    // The sources are read anew at each attempt and tried in order; the first that gets a socket
    // wins.
    for (const from of sources()) {
      if (stopped) return null
      const socket = await openSocket(target, from, CONNECT_MS).catch(() => null)
      if (socket) return socket
    }
    return null
  }

  function reconnectLater() {
    if (stopped || stopReconnect) return
    // The index is taken before the count goes up: the pauses are 1, 2, 5 and 10 seconds, then 30
    // from the fifth failure on. A successful `attach` starts the row again.
    const delay = RECONNECT_MS[Math.min(failures, RECONNECT_MS.length - 1)]!
    failures++
    stopReconnect = clock.after(delay, () => void connect())
  }

  function attach(socket: Socket) {
    failures = 0
    socket.setNoDelay(true)
    socket.setKeepAlive(true, 10_000)
    let isDoubtful = false
    const reader = statusReader({
      clock,
      useFrames: true,
      send: (query) => void write(socket, query),
      changed: (by) => {
        // During a job the state is shown at its end instead. Once the printer has sent frames by
        // itself, its answers to questions no longer change what is shown.
        if (job || (by === 'answers' && reader.frames > 0)) return
        const fault = faultOf(reader.state)
        // An answer that came late looks like the next one's, and an alarm about nothing helps nobody.
        isDoubtful = by === 'answers' && fault !== null && fault !== state.fault && !isDoubtful
        if (!isDoubtful) return show({ fault, nearEnd: paperNearEnd(reader.state) })
        // Drops the suspicious state and asks everything again. `isDoubtful` is now true, so a
        // fault in the next report passes the check above and is shown, while a report without one
        // clears the doubt.
        reader.state = {}
        reader.ask(...QUERIES)
      },
    })
    connection = { socket, reader }
    socket.on('data', (chunk) => {
      stopAnswer?.()
      stopAnswer = null
      reader.feed(chunk)
      watchSilence()
    })
    socket.once('close', dropped)
    show({ online: true, fault: null, nearEnd: false })
    void write(socket, ASB_ENABLE)
    reader.ask(...QUERIES)
    wake()
  }

  // `connection` is cleared first, so that a job which ends because of the abort finds no line to
  // show a state for or to watch. After `stop`, the last call plans nothing.
  function dropped() {
    connection?.reader.stop()
    connection = null
    stopSilence()
    stopAnswer?.()
    stopAnswer = null
    job?.abort({ ok: false, reason: 'offline' })
    show({ online: false })
    reconnectLater()
  }

  // Each write restarts the silence timer, so the printer is questioned only after a quiet
  // stretch.
  function write(socket: Socket, bytes: Uint8Array): Promise<void> {
    watchSilence()
    return new Promise((written) => socket.write(bytes, () => written()))
  }

  // A printer that has sent no frame is known by its answers alone, so its fault may be mended
  // without a word; the silence timer then runs 5 seconds instead of 30.
  const faultIsGuessed = () => state.fault !== null && connection?.reader.frames === 0

  function watchSilence() {
    stopSilence()
    stopSilence = clock.after(faultIsGuessed() ? FAULT_RECHECK_MS : SILENCE_MS, keepAlive)
  }

  /** A line that died without a word is found by a question that nobody answers. */
  function keepAlive() {
    if (!connection || stopAnswer) return
    const { reader, socket } = connection
    const query = reader.firstAnswering()
    // Silence proves nothing during a job, or from a printer that has never said anything. Only
    // the timer restarts then, or a mute printer would be cut off again and again.
    if (busy || !query || reader.answered + reader.frames === 0) return watchSilence()
    if (faultIsGuessed()) reader.ask(...QUERIES)
    else reader.ask(query)
    // Any incoming data cancels this timer. If it runs out, destroying the socket raises `close`,
    // and `dropped` does the rest.
    stopAnswer = clock.after(ANSWER_MS, () => {
      stopAnswer = null
      socket.destroy()
    })
  }

  function wake() {
    for (const go of waiting) go()
    waiting = []
  }

  async function ensureConnected(): Promise<Connection | null> {
    if (connection || stopped) return connection
    // A pending pause is cut short, because a job shouldn't sit out up to 30 seconds. If an
    // attempt is already under way, the job just waits for it.
    if (stopReconnect) void connect()
    await new Promise<void>((go) => {
      waiting.push(go)
      clock.after(WAIT_FOR_LINE_MS, go)
    })
    return connection
  }

  /** One job after the other, whatever became of the one before. */
  function enqueue<T>(work: () => Promise<T>): Promise<T> {
    const result = last.then(async () => {
      busy = true
      try {
        return await work()
      } finally {
        busy = false
        if (connection) watchSilence()
      }
    })
    // The caller gets the failure through `result`; the queue keeps a promise that can't reject,
    // or one failed job would block those behind it.
    last = result.catch(() => {})
    return result
  }

  void connect()
  return {
    sendTicket: (bytes) =>
      enqueue(async () => {
        const line = await ensureConnected()
        if (!line) return { ok: false, reason: 'offline' }
        // A printer that reports by itself would have said that it is mended; any other is asked again by the job.
        if (state.fault && !faultIsGuessed()) return { ok: false, reason: state.fault }
        job = runChecked({ reader: line.reader, write: (data) => write(line.socket, data) }, bytes, {
          jobId: jobId(),
          clock,
          trailer: ASB_ENABLE,
          times,
        })
        const result = await job.result
        job = null
        // The line may have dropped and been replaced meanwhile; the old reader must not overwrite
        // the state of the new connection.
        if (connection === line) {
          show({ fault: faultOf(line.reader.state), nearEnd: paperNearEnd(line.reader.state) })
        }
        return result
      }),
    sendRaw: (bytes) =>
      enqueue(async () => {
        const line = await ensureConnected()
        if (!line) return false
        // A printer that takes no more bytes must not hold up the tickets behind.
        const written = write(line.socket, bytes).then(() => true)
        // A write that isn't done after 5 seconds counts as false, though its bytes may still
        // leave the socket's buffer later.
        return (await within(clock, WRITE_MS, written)) ?? false
      }),
    // The flag goes up before the socket is destroyed, so that its `close` event starts no new
    // attempt. `wake` releases jobs that wait for a line; they find none and answer that the
    // printer is offline.
    stop() {
      stopped = true
      stopReconnect?.()
      stopReconnect = null
      job?.abort({ ok: false, reason: 'offline' })
      connection?.socket.destroy()
      wake()
    },
  }
}
