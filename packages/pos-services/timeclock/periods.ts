import type { Db } from '@zoltpos/local-db/store'

export interface WorkPeriod {
  id: string
  staff_id: string
  clock_in: string
  /** Null while it runs. */
  clock_out: string | null
  notes: string | null
  created_at: string
  tenant_id: string
  cloud_pushed_at: string | null
  /** Who opened it; null for this till. */
  external_source: string | null
  break_minutes: number
  on_break_since: string | null
  push_rev: number
  fdm_in_signed: number
  fdm_out_signed: number
}

export type ListedPeriod = WorkPeriod & { staff_name: string; staff_color: string; staff_role: string }

export interface PeriodFilter {
  staffId?: string
  /** Local dates, both included. */
  from?: string
  to?: string
}

export interface WorkSummary {
  staff_id: string
  name: string
  color: string
  role: string
  sessions: number
  seconds: number | null
}

export function listPeriods(_db: Db, _filter?: PeriodFilter | null): ListedPeriod[] {
  throw new Error('not built: listPeriods')
}

export function summarisePeriods(_db: Db, _nowMs: number, _range?: string): WorkSummary[] {
  throw new Error('not built: summarisePeriods')
}
