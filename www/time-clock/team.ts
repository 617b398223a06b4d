import type { StaffMember } from '@zoltpos/pos-services/staff/staff'
import type { ListedPeriod, WorkPeriod, WorkSummary } from '@zoltpos/pos-services/timeclock/periods'
import { create } from 'zustand'
import { localIsoDate } from '../format/time'
import { api } from '../shell/api'

export type Period = 'today' | 'week' | 'month'

interface Team {
  period: Period
  staff: StaffMember[]
  /** Staff id → the session that runs. */
  open: Record<string, WorkPeriod>
  /** Linked to the shift service, which takes their clock-out too. */
  linked: ReadonlySet<string>
  summary: WorkSummary[]
  history: ListedPeriod[]
}

const NOTHING: Team = { period: 'week', staff: [], open: {}, linked: new Set(), summary: [], history: [] }

export const useTeamClock = create<Team>(() => NOTHING)

const { getState: now, setState: set } = useTeamClock

const isoDateDaysAgo = (days: number) => {
  const day = new Date()
  day.setHours(12)
  day.setDate(day.getDate() - days)
  return localIsoDate(day)
}

async function readLinked(): Promise<ReadonlySet<string>> {
  try {
    const ids: unknown = JSON.parse((await api.getSetting('cloud.zolttydle.linked_staff')) || '[]')
    return new Set(Array.isArray(ids) ? ids.map(String) : [])
  } catch {
    return new Set()
  }
}

/** Each part shows as soon as it is there; one that can't be read leaves what was shown. */
export async function loadTeamClock() {
  try {
    const members = await api.getStaff()
    const sessions = await Promise.all(members.map(({ id }) => api.tcCurrent(id)))
    const open = Object.fromEntries(
      sessions.flatMap((session) => (session ? [[session.staff_id, session]] : [])),
    )
    // Who was struck off the list at work still has to end that.
    set({ open, staff: members.filter(({ id, active }) => active || open[id]) })
    set({ linked: await readLinked() })
    const { period } = now()
    const summary = await api.tcSummary(period)
    if (period === now().period) set({ summary })
    set({ history: await api.tcList({ from: isoDateDaysAgo(7) }) })
  } catch (error) {
    console.error('[timeclock] load:', error)
  }
}

export function openTeamClock() {
  set(NOTHING)
  void loadTeamClock()
}

export function choosePeriod(period: Period) {
  set({ period })
  void loadTeamClock()
}
