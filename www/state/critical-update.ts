/*
 * Tracks the version the back office demands and what somebody decided about it: put off, planned,
 * wanted at once, or nothing. load reads both from the settings, while each decision changes the
 * store at once and is then saved, so it survives a restart. criticalUpdateView turns that state
 * into a full question, a badge or nothing. subscribeCriticalUpdate repeats load every minute for
 * as long as there is a subscriber.
 */
import { create } from 'zustand'
import { api } from '../shell/api'
import { uiAlert, uiError } from './dialogs'
import { installUpdate } from './updates'

/**
 * load reads these in the order they stand here and unpacks the answers by position, so a new or
 * moved key has to change there too.
 */
const CRITICAL_UPDATE_KEYS = {
  version: 'update.critical_version',
  decidedFor: 'update.critical_decided_for',
  decision: 'update.critical_decision',
  dueAt: 'update.critical_due_at',
}
const CRITICAL_SNOOZE_MS = 4 * 3600_000
export const CRITICAL_SCHEDULE_OPTIONS = ['in_1h', 'in_4h', 'tonight'] as const
const REFRESH_MS = 60_000

type CriticalSchedule = (typeof CRITICAL_SCHEDULE_OPTIONS)[number]
type Decision = 'later' | 'scheduled' | 'now' | ''

interface CriticalUpdate {
  current: string
  /** The version that the back office asks for at least. */
  critical: string
  /** Until when somebody put the question off, and for when the update is planned. */
  snoozed: number | null
  scheduled: number | null
  /** Somebody wants it at once: it comes as soon as the till is free. */
  wanted: boolean
  /**
   * The time of the last load or decision, in milliseconds, to hold the due times against.
   */
  now: number
  load(): Promise<void>
  snooze(): void
  schedule(option: CriticalSchedule): void
  installNow(): void
  reopen(): void
}

export const useCriticalUpdateStore = create<CriticalUpdate>((set, get) => {
  // A decision taken while the settings are read counts more than what they said.
  let decisions = 0
  // Sets all three outcomes together, so a new decision wipes the one before and at most one
  // stands. The store changes before the save starts; the promise ends when the save has.
  const decide = (decision: Decision, dueAt: number | null) => {
    decisions++
    const now = Date.now()
    set({
      now,
      snoozed: decision === 'later' ? dueAt : null,
      scheduled: decision === 'scheduled' ? dueAt : null,
      wanted: decision === 'now',
    })
    return saveCriticalDecision(get().critical, decision, dueAt)
  }
  return {
    current: '',
    critical: '',
    snoozed: null,
    scheduled: null,
    wanted: false,
    now: Date.now(),
    async load() {
      const before = decisions
      try {
        const [running, critical, decidedFor, decision, due] = await Promise.all([
          api.invoke('update:get-version') as Promise<string | { version?: string } | null>,
          ...Object.values(CRITICAL_UPDATE_KEYS).map((key) => api.getSetting(key)),
        ])
        // The answers were asked for before somebody decided, so they are dropped whole; otherwise
        // a fresh snooze would vanish from the screen.
        if (before !== decisions) return
        const dueAt = Number(due) > 0 && Number.isFinite(Number(due)) ? Number(due) : null
        // A decision holds only for the version it was made for: one saved for 2.1 counts as none
        // once 2.2 is demanded, and the question returns.
        const decided = critical && decidedFor === critical ? decision : ''
        set({
          current: typeof running === 'string' ? running : (running?.version ?? ''),
          critical: critical || '',
          snoozed: decided === 'later' ? dueAt : null,
          scheduled: decided === 'scheduled' ? dueAt : null,
          wanted: decided === 'now',
          now: Date.now(),
        })
      } catch {
        // The next minute asks again.
      }
    },
    snooze: () => void decide('later', Date.now() + CRITICAL_SNOOZE_MS),
    schedule: (option) => void decide('scheduled', criticalDueTime(option, Date.now())),
    // Installing begins only after the attempt to save the decision has ended.
    installNow() {
      void decide('now', null)
        .then(installUpdate)
        .then(({ ok, waits, text }) => {
          if (!ok) void (waits ? uiAlert(text) : uiError(text))
        })
    },
    reopen: () => void decide('', null),
  }
})

/**
 * Uses allSettled so that a setting that can't be saved neither stops the others nor rejects,
 * which would keep installNow from installing.
 */
async function saveCriticalDecision(version: string, decision: Decision, dueAt: number | null) {
  const values = [
    [CRITICAL_UPDATE_KEYS.decidedFor, version],
    [CRITICAL_UPDATE_KEYS.decision, decision],
    [CRITICAL_UPDATE_KEYS.dueAt, dueAt ? String(dueAt) : ''],
  ] as const
  await Promise.allSettled(values.map(([key, value]) => api.setSetting(key, value)))
}

/**
 * "tonight" is 22:00 on the till's own clock: at 21:00 that is an hour away, at exactly 22:00 it
 * is already tomorrow's.
 */
export function criticalDueTime(option: CriticalSchedule, now: number): number {
  if (option !== 'tonight') return now + (option === 'in_1h' ? 1 : 4) * 3600_000
  const tonight = new Date(now)
  tonight.setHours(22, 0, 0, 0)
  if (tonight.getTime() <= now) tonight.setDate(tonight.getDate() + 1)
  return tonight.getTime()
}

export function criticalUpdateView(state: {
  behind: boolean
  snoozedUntil: number | null
  scheduledAt: number | null
  wanted: boolean
  now: number
}): 'none' | 'badge' | 'full' {
  if (!state.behind) return 'none'
  if (state.wanted) return 'badge'
  // The later of the two times counts and a missing one is 0. With a snooze until 5000 the badge
  // shows at 4999 and the full question is back at 5000.
  return Math.max(state.snoozedUntil ?? 0, state.scheduledAt ?? 0) > state.now ? 'badge' : 'full'
}

let subscribers = 0
let timer: ReturnType<typeof setInterval> | undefined

/** Keeps the store fresh while somebody looks at it. Answers the function that ends it. */
export function subscribeCriticalUpdate() {
  const load = () => void useCriticalUpdateStore.getState().load()
  if (subscribers++ === 0) {
    load()
    timer = setInterval(load, REFRESH_MS)
  }
  // Ending twice must count once; otherwise one of two subscribers could bring the count to 0 and
  // stop the timer for the other.
  let released = false
  return () => {
    if (released) return
    released = true
    if (--subscribers === 0) clearInterval(timer)
  }
}
