import type { Clock, Stop } from '@zoltpos/runtime/clock'
import { QUERIES, type Query, type Status, stateFromAsb, statusQuery } from './status'

const ANSWER_MS = 400
const MISSES_UNTIL_MUTE = 2

export interface StatusReader {
  state: Status
  /** Answers to queries so far. */
  answered: number
  /** Status frames that the printer sent by itself. */
  frames: number
  /** The last job that the printer says it has printed. */
  processed: string | null
  ask(...queries: readonly Query[]): void
  /** True when no answer is awaited. */
  idle(): boolean
  /** The first query that the printer still answers. */
  firstAnswering(): Query | undefined
  feed(bytes: Iterable<number>): void
  /** Nothing more is asked. */
  stop(): void
}

interface Options {
  clock: Clock
  send(bytes: Uint8Array): void
  /** Whether frames that the printer sends by itself count; they are always recognised. */
  useFrames?: boolean
  /** After each frame, and once the answers to all questions are in. */
  changed?(by: 'frame' | 'answers'): void
}

/** Asks a printer for its status, one question at a time, and finds the answers in what it sends. */
export function statusReader({ clock, send, useFrames = false, changed }: Options): StatusReader {
  const queue: Query[] = []
  const misses = new Map<Query, number>()
  let asked: Query | null = null
  let stopTimer: Stop = () => {}
  let hasNews = false
  let frame: number[] = []
  let id: number[] = []

  const isMute = (query: Query) => (misses.get(query) ?? 0) >= MISSES_UNTIL_MUTE

  function next() {
    asked = queue.shift() ?? null
    if (!asked) {
      const isTold = !hasNews
      hasNews = false
      if (!isTold) changed?.('answers')
      return
    }
    const query = asked
    const missed = () => {
      misses.set(query, (misses.get(query) ?? 0) + 1)
      next()
    }
    // In two steps: a till that was held up for longer finds the answer waiting after the first.
    stopTimer = clock.after(ANSWER_MS / 2, () => {
      stopTimer = clock.after(ANSWER_MS / 2, missed)
    })
    send(statusQuery(query))
  }

  /** A printer that speaks again may answer what it was too busy for; one more silence mutes it again. */
  function alive() {
    for (const [query, count] of misses) if (count >= MISSES_UNTIL_MUTE) misses.set(query, 1)
  }

  function readFrame(byte: number) {
    frame.push(byte)
    if (frame.length < 4) return
    const bytes = frame
    frame = []
    alive()
    if (!useFrames) return
    reader.state = stateFromAsb(bytes)
    reader.frames++
    changed?.('frame')
  }

  function readId(byte: number) {
    id.push(byte)
    if (id.length === 2 && byte !== 0x22) id = []
    if (id.length < 7) return
    if (byte === 0) {
      reader.processed = String.fromCharCode(...id.slice(2, 6))
      alive()
    }
    id = []
  }

  function readAnswer(query: Query, byte: number) {
    stopTimer()
    alive()
    misses.delete(query)
    reader.state = { ...reader.state, [`s${query}`]: byte }
    reader.answered++
    hasNews = true
    next()
  }

  const reader: StatusReader = {
    state: {},
    answered: 0,
    frames: 0,
    processed: null,
    ask(...queries) {
      for (const query of queries) if (!isMute(query) && !queue.includes(query)) queue.push(query)
      if (!asked) next()
    },
    idle: () => !asked && queue.length === 0,
    firstAnswering: () => QUERIES.find((query) => !isMute(query)),
    feed(bytes) {
      for (const byte of bytes) {
        if (frame.length > 0) readFrame(byte)
        else if (id.length > 0 || byte === 0x37) readId(byte)
        else if ((byte & 0x93) === 0x10) frame.push(byte)
        else if ((byte & 0x93) === 0x12 && asked) readAnswer(asked, byte)
      }
    },
    stop() {
      stopTimer()
      queue.length = 0
      asked = null
    },
  }
  return reader
}
