/*
 * Gives the till's screens their fiscal channels: settings, certificates, tests of the fiscal
 * module, journal, reports, exports and the point-of-sale profile. Most channels pass straight on
 * to the fiscal packages, with the fiscal till, its database or the whole till as the callee
 * needs. What takes more than one step stands in the functions below: saving settings, exporting,
 * checking terminals and choosing a report's day. Export and terminal check turn errors into an
 * answer with a message or failure, so their callers read the result instead of catching.
 */
import { dayBoundaryHour } from '@zoltpos/closure/business-day'
import { fetchEstablishmentReport } from '@zoltpos/cloud-sync/receipts/establishment-report'
import { fetchPosProfile } from '@zoltpos/cloud-sync/shop/pos-profile'
import { testFdm } from '@zoltpos/fdm/device/connection-test'
import { claimPosProfile } from '@zoltpos/fdm/device/profile-claim'
import { exportFdmData } from '@zoltpos/fdm/journal/export'
import { type JournalAsk, journalList, reportList } from '@zoltpos/fdm/journal/journal-lists'
import { hasPending } from '@zoltpos/fdm/journal/pending'
import { fdmRemovedLines } from '@zoltpos/fdm/journal/removed-lines'
import { replay } from '@zoltpos/fdm/journal/settling'
import type { TerminalStatus } from '@zoltpos/fdm/report-notes'
import { lookForTerminals } from '@zoltpos/fdm/reports/terminal-events'
import { isMainPos, posIdOf } from '@zoltpos/fdm/role'
import { applyBeConfig, type BeConfigInput, beConfigSnapshot, importBeCerts } from '@zoltpos/fdm/settings'
import type { FdmTill } from '@zoltpos/fdm/till'
import { inModuleTurn } from '@zoltpos/fdm/turn'
import { beSceActive, isTraining } from '@zoltpos/fiscal-engine/devices'
import { applyItConfig, type ItConfigInput, itConfigSnapshot } from '@zoltpos/fiscal-printers/config'
import { messageOf } from '@zoltpos/pos-core/message-of'
import { zonedRfc3339 } from '@zoltpos/pos-core/time'
import { fdmFailure } from '@zoltpos/till/fiscal'
import type { Till } from '@zoltpos/till/till'
import type { Host } from '../shell/host'

type BelgianTill = Till & { fdm: FdmTill; host: Pick<Host, 'documentsDir' | 'openPath'> }

/**
 * Both parts are optional, so a caller can send the settings of one country alone.
 */
interface FiscalConfig {
  be?: BeConfigInput
  it?: ItConfigInput
}

export const belgianChannels = (till: BelgianTill) => ({
  'fdm:config:get': () => ({ be: beConfigSnapshot(till.fdm), it: itConfigSnapshot(till.settings) }),
  'fdm:config:set': (config: FiscalConfig) => {
    // Passed to both sides of then below: the settings are saved whether the replay succeeds or
    // fails. Otherwise a module that can't be reached would keep the till in training.
    const set = () => setConfig(till, config)
    // Compared with false on purpose: settings that don't mention training leave it as it is and
    // need no replay.
    const leavesTraining = config.be?.training === false && isTraining(till.db)
    // No guest can be served until the answer that is missing is here, and nobody else may ask for it.
    return leavesTraining && hasPending(till.db) ? inModuleTurn(till.fdm, replay).then(set, set) : set()
  },
  'fdm:certs:import': (files: string[]) => importBeCerts(till.fdm, files),
  'fdm:test': () => testFdm(till.fdm),
  'fdm:reports': (ask?: Pick<JournalAsk, 'limit'>) => reportList(till.fdm, ask),
  'fdm:journal': (ask?: JournalAsk) => journalList(till.db, ask),
  'fdm:export': () => exportForInspector(till),
  'fdm:order-removed': (orderId: string) => fdmRemovedLines(till.fdm, orderId),
  'fdm:terminals:check': () => checkTerminals(till.fdm),
  'fdm:establishment-report': async (asked?: { date?: string }) => {
    const date = reportDate(till, asked?.date)
    return { date, ...(await fetchEstablishmentReport(till, date)) }
  },
  'fdm:profile:get': async () => ({
    profileId: till.settings.text('fdm.profile_id'),
    profileLabel: till.settings.text('fdm.profile_label'),
    cloud: await fetchPosProfile(till),
  }),
  'fdm:profile:claim': (profileId?: string | null) =>
    claimPosProfile(till.fdm, typeof profileId === 'string' ? profileId : null),
})

/**
 * The order counts: both parts are stored before the printer is loaded again and the clock is
 * checked, since those two depend on the new settings. What the Belgian part refused goes back to
 * the caller and doesn't stop the rest.
 */
function setConfig(till: BelgianTill, { be, it }: FiscalConfig) {
  const refused = applyBeConfig(till.fdm, be)
  applyItConfig(till, it ?? {})
  // Tickets may come out of the fiscal printer.
  till.printer.reload()
  // From here on the till keeps the fiscal zone's time.
  if (beSceActive(till.db)) till.fdm.app.clockProblem()
  return { ok: true, refused } as const
}

async function exportForInspector({ fdm, host }: BelgianTill) {
  try {
    const written = await exportFdmData(fdm, host.documentsDir)
    // Not waited for: the files are written by now, and the answer shouldn't hang on a file
    // window.
    void host.openPath(written.dir)
    return { ok: true, ...written } as const
  } catch (error) {
    return { ok: false, message: messageOf(error) } as const
  }
}

async function checkTerminals(till: FdmTill) {
  // Typed here, so that both answers carry the same kind of list.
  const none: TerminalStatus[] = []
  try {
    // Terminals are looked up only on an active main till that has an id. Another till gets a good
    // answer with an empty list, which main: false explains.
    const main = beSceActive(till.db) && isMainPos(till.db) && posIdOf(till.db) !== ''
    return { ok: true, main, terminals: main ? await lookForTerminals(till) : none } as const
  } catch (error) {
    return { ...fdmFailure(error), main: false, terminals: none }
  }
}

/** The day that somebody asks for, else the last one that was closed, else the running one. */
function reportDate({ db, settings, clock }: Till, asked: unknown) {
  // Checks the form alone. It is needed for the stored setting as well as for the caller's value,
  // as neither is known to be text.
  const isDate = (text: unknown): text is string =>
    typeof text === 'string' && /^\d{4}-\d{2}-\d{2}$/.test(text)
  const lastZ = settings.get('fdm.last_z_booking_date')
  if (isDate(asked)) return asked
  // Hours before the day boundary belong to the day before. With a boundary at 5, 03:00 on 5
  // January counts back to 22:00 on 4 January, and the 4th is reported.
  return isDate(lastZ) ? lastZ : belgianDay(clock.now() - dayBoundaryHour(db) * 3_600_000)
}

/**
 * The first ten characters are the date on the clock in Brussels, not in UTC: 23:30 UTC on 4
 * January is already 5 January there.
 */
const belgianDay = (at: number) => zonedRfc3339(at, 'Europe/Brussels').slice(0, 10)
