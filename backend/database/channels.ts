import type { DbRecovery } from '@zoltpos/local-db/key/recovery'
import { storageStatus } from '@zoltpos/local-db/protection'
import type { Till } from '@zoltpos/till/till'

/** Registered before the database is opened. A database that can't be opened puts its recovery here. */
export const recoveryStatusChannels = (start: { recovery: DbRecovery | null }) => ({
  'db-recovery:status': () => start.recovery?.status() ?? ({ needed: false } as const),
})

/** All that a till answers while its database can't be opened. */
export const recoveryChannels = (recovery: DbRecovery, app: AppProcess) => ({
  'db-recovery:start': () => recovery.start(),
  'db-recovery:poll': () => recovery.poll(),
  'db-recovery:retry': () => restart(app),
  'db-recovery:quit': () => app.exit(0),
  'app:relaunch': () => restart(app),
  'app:version': () => app.version,
})

export const storageChannels = (till: Pick<Till, 'db' | 'vault' | 'cloud'>) => ({
  'security:storage-status': () => storageStatus(till, till.cloud.token()),
})

interface AppProcess {
  version: string
  relaunch(): void
  exit(code: number): void
}

export function restart(app: AppProcess) {
  app.relaunch()
  app.exit(0)
}
