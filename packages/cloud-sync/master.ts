import type { Till } from '@zoltpos/till/till'

export type MasterResult =
  { ok: true; applied: number; skipped?: true } | { ok: false; applied: 0; reason: string }

export async function ensureMasterFresh(till: Till): Promise<boolean> {
  if (!till.cloud.token()) return false
  throw new Error('not built: ensureMasterFresh')
}

export async function syncMasterOnce(_till: Till): Promise<MasterResult> {
  throw new Error('not built: syncMasterOnce')
}

/** Once, 3 s after start: the till's own catalogue goes up the first time, the back office's comes down. */
export async function syncCatalogueAtStart(_till: Till): Promise<void> {
  throw new Error('not built: syncCatalogueAtStart')
}
