import type { FdmTill } from '@zoltpos/fdm/till'
import type { Lan } from '@zoltpos/lan/lan'
import type { BackupLoop } from '@zoltpos/local-db/backup/backups'
import type { Till } from '@zoltpos/till/till'
import type { Updates } from '@zoltpos/updates/updates'
import type { buildAssistance } from '../assistance/start'
import type { ClockGuard } from '../device/clock-guard'
import type { PerfProbe } from '../device/perf'
import type { DeviceStatus } from '../device/status'
import type { Registry } from '../ipc/registry'
import type { PrinterService } from '../printing/service'
import type { ResetActs } from '../settings/reset-local'
import type { Host } from '../shell/host'
import type { Run } from '../shell/run'
import type { CustomerDisplay } from '../windows/customer-display'
import type { MainWindow } from '../windows/main-window'
import type { DeviceMode } from './jobs'

/** What exists before the database is open. */
export interface Boot {
  host: Host
  registry: Registry
  run: Run
  env: NodeJS.ProcessEnv
  mainWindow: MainWindow
  clockGuard: ClockGuard
  /** The script that reads what this machine is made of, in a process of its own. */
  factsReader?: URL
  /** Address of the interface, with what its page needs to call back. */
  pageUrl(route?: string): string
  /** Lets a page of ours in that is no part of the interface, for these channels only. */
  guestPage(path: string, channels: readonly string[]): GuestPage
}

export interface GuestPage {
  url: string
  /** How its calls are told from all others. */
  senderId: number
  leave(): void
}

/** A till whose database is open: what the steps of the start work on. */
export interface Running extends Boot, Till, ReturnType<typeof buildAssistance> {
  /** The till as the Belgian fiscal module's work sees it. */
  fdm: FdmTill
  mode: DeviceMode
  printer: PrinterService
  /** Full screen, unless the shop chose a window. */
  kiosk: boolean
  customerDisplay: CustomerDisplay
  deviceStatus: () => Promise<DeviceStatus>
  perf: PerfProbe
  reset: ResetActs
  backups: BackupLoop
  updates: Updates
  lan: Lan
  /** Sends everything that waits for the back office. */
  sendAll(): Promise<unknown>
}
