import type { Settings } from '@zoltpos/local-db/settings'
import type { Store } from '@zoltpos/local-db/store'
import type { Vault } from '@zoltpos/local-db/vault'
import type { Clock } from '@zoltpos/runtime/clock'
import type { Log } from '@zoltpos/runtime/log'
import type { CloudDoor } from './cloud'
import type { Events } from './events'
import type { FiscalDoor } from './fiscal'
import type { PeersDoor } from './peers'
import type { PrinterDoor } from './printer'

/** Built once by the start sequence and handed down; a function takes the part of it that it needs. */
export interface Till {
  db: Store
  settings: Settings
  vault: Vault
  clock: Clock
  events: Events
  log: Log
  fiscal: FiscalDoor
  cloud: CloudDoor
  printer: PrinterDoor
  peers: PeersDoor
}
