/*
 * Builds a till for tests around a database that the caller supplies. Settings work on that
 * database, the vault gets no secure storage, and the devices, back office and other tills are the
 * closed doors of their own modules. Whatever a test passes in takes the place of these.
 */
import type { Errand } from '@zoltpos/local-db/errands'
import { createSettings, type Sealing } from '@zoltpos/local-db/settings'
import type { Store } from '@zoltpos/local-db/store'
import { createVault, noSecureStorage } from '@zoltpos/local-db/vault'
import { type HandClock, handClock } from '@zoltpos/runtime/clock'
import { type LogMemory, memoryLog } from '@zoltpos/runtime/log'
import { noCloud } from './cloud'
import { type EventMemory, memoryEvents } from './events'
import { noFiscalDevices } from './fiscal'
import { noPeers } from './peers'
import { closedPrinter } from './printer'
import type { Till } from './till'

/**
 * Both ways return the text unchanged, so what settings seal stays readable in the test's
 * database.
 */
const plain: Sealing = { seal: (text) => text, open: (stored) => stored }

/**
 * Narrower than a till, so that a test reads `events.sent` without a cast.
 */
export interface TestTill extends Till {
  clock: HandClock
  events: EventMemory
  log: LogMemory
}

/** A till on a real database with every door closed; a test opens the ones it is about. */
export function testTill(db: Store, doors: Partial<Till> = {}): TestTill {
  // Clock, events and log come after the spread, so each falls back to a fresh one even when given
  // as undefined; the casts check nothing, so pass only the kinds that `TestTill` names.
  return {
    db,
    settings: createSettings(db, plain),
    vault: createVault(noSecureStorage, { platform: 'linux', log: memoryLog() }),
    fiscal: noFiscalDevices,
    cloud: noCloud,
    printer: closedPrinter,
    peers: noPeers,
    ...doors,
    clock: (doors.clock as HandClock) ?? handClock(),
    events: (doors.events as EventMemory) ?? memoryEvents(),
    log: (doors.log as LogMemory) ?? memoryLog(),
  }
}

/** For tests that ask a fiscal device directly. */
export const noErrand: Errand = {
  id: 0,
  kind: 'test',
  subject: '',
  asked: null,
  trail: null,
  told: false,
  answer: null,
  record: null,
  at: 0,
}
