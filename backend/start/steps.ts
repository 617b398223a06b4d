/*
 * Holds the steps that lead from an open database to a working device, in the order in which the
 * start runs them. A step either does its work before the next one begins, or starts a loop or a
 * timer that goes on by itself. Data of earlier releases is brought over and interrupted sales are
 * finished before the till's channels are registered, so calls from the screen come after that;
 * the main window opens near the end. The steps share one Running object, and several of them
 * leave the host something to do before it quits.
 */
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { startChangesLoop } from '@zoltpos/cloud-sync/line/changes'
import { pushTimeclockBatch } from '@zoltpos/cloud-sync/people/timeclock'
import { syncCatalogueAtStart } from '@zoltpos/cloud-sync/pull/master'
import { finishPull } from '@zoltpos/cloud-sync/pull/portions'
import { startPulls } from '@zoltpos/cloud-sync/pull/pull'
import { pushActivityBatch } from '@zoltpos/cloud-sync/receipts/activity'
import { flushCancellations } from '@zoltpos/cloud-sync/receipts/cancellations'
import { integrityTick } from '@zoltpos/cloud-sync/receipts/integrity-events'
import { startOutbound } from '@zoltpos/cloud-sync/send/outbound'
import { getOutboundPending } from '@zoltpos/cloud-sync/send/pending'
import { zoltbookPullTimeclock } from '@zoltpos/cloud-sync/shop/booking'
import { syncDesigns } from '@zoltpos/cloud-sync/shop/designs'
import { ensureIdleVideoCached } from '@zoltpos/cloud-sync/shop/idle-video'
import { syncPosSettings } from '@zoltpos/cloud-sync/shop/shared-settings'
import { releaseLostHolds } from '@zoltpos/cloud-sync/tenders/gift-holds'
import { VOUCHERS } from '@zoltpos/cloud-sync/tenders/vouchers'
import { autoClaimPosProfile } from '@zoltpos/fdm/device/profile-claim'
import { fdmTerminalTick } from '@zoltpos/fdm/reports/terminal-days'
import { beSceActive } from '@zoltpos/fiscal-engine/devices'
import { keepOpenPrices } from '@zoltpos/integrity/until-1.3/open-bills'
import { startBridgeLoop } from '@zoltpos/lan/bridge/push'
import { bridgeRoutes } from '@zoltpos/lan/bridge/routes'
import { startPeerSyncLoop } from '@zoltpos/lan/peers/cloud-events'
import { startPeerKeyLoop } from '@zoltpos/lan/peers/key'
import { startLanPeer } from '@zoltpos/lan/peers/poll'
import { dropGivenUp } from '@zoltpos/local-db/errands'
import { cloudBases } from '@zoltpos/local-db/key/cloud-post'
import { startDbKeyServices } from '@zoltpos/local-db/key/services'
import { protectStaffNumbers } from '@zoltpos/local-db/protection'
import { bringOver } from '@zoltpos/local-db/schema/until-1.3/bring-over'
import { resumeCooks } from '@zoltpos/pos-services/kitchen/cooks'
import { printInterrupted } from '@zoltpos/pos-services/kitchen/print'
import { resumeUnread } from '@zoltpos/pos-services/kitchen/unread'
import { startPhoneOrderLoop } from '@zoltpos/pos-services/orders/outside/phone-queue'
import { settleCards } from '@zoltpos/pos-services/orders/peers/paid-there'
import { noteCompany } from '@zoltpos/receipt/merchant'
import { startLoop } from '@zoltpos/runtime/loop'
import { letOthers } from '@zoltpos/runtime/turns'
import { finishLateAnswers, finishWhatWasCutShort } from '@zoltpos/sale-flow/cut-short'
import { CARD } from '@zoltpos/terminals/card-charges'
import { pollCriticalVersion } from '@zoltpos/updates/critical'
import { startUpdates } from '@zoltpos/updates/updater'
import { bringConsentOver, startAssistance } from '../assistance/start'
import { tillChannels } from '../channels'
import { startAutoZ, tellInterruptedZ } from '../closures/auto-z'
import { publishTerminalReports } from '../closures/terminal-reports'
import { reportDevice } from '../device/facts'
import { designsDir, idleDir } from '../device/folders'
import { PERF_FIRST_MS, PERF_SAMPLE_MS } from '../device/perf'
import { answerPrinterScans } from '../device/printers'
import { answerFiscalRequests } from '../fiscal/remote-requests'
import { kdsService } from '../kds/service'
import { startListeners } from '../opos/listeners'
import { followBackOffice } from '../printing/devices'
import { pollRemotePrintJobs } from '../printing/remote-jobs'
import { findDeepLink, openRemoteCaisse } from '../windows/remote-till'
import { openRestrictedWindow } from '../windows/restricted'
import { primaryBase } from './addresses'
import { settleEarlierReceipts } from './earlier-receipts'
import { type Job, jobRuns, skippedJobs } from './jobs'
import type { Running } from './running'
import { correctDiscountedTotals } from './until-1.3/discounted-totals'

export interface Step {
  name: string
  /** Runs only on a device that does this job. */
  job?: Job
  /** What it writes was left by an earlier start, and on a full disk is left to a later one. */
  canWait?: true
  /**
   * The start awaits a returned promise, and its rejection ends the start unless the step can wait
   * and the disk is full. Work that must not hold up the rest is therefore begun with void or from
   * a timer.
   */
  run?(till: Running): unknown
}

const SECOND = 1000
const MINUTE = 60 * SECOND

/** Work that repeats; its first run and its period in milliseconds. */
const loop = (
  name: string,
  job: Job | undefined,
  firstMs: number,
  everyMs: number,
  step: (till: Running) => Promise<unknown> | unknown,
): Step => ({
  name,
  job,
  // The whole till is passed on because the loop takes its clock and its log from there.
  run: (till) => startLoop({ name, firstMs, everyMs, step: () => step(till) }, till),
})

/** Written by every device, also where the work is off: who reads a log sees how far the start came. */
const says = (line: string): Step => ({ name: line, run: ({ log }) => log.info(line) })

/** From the open database to the window, in this order. */
export const steps: Step[] = [
  { name: 'database key', run: startKeyServices },
  {
    name: 'device mode',
    // Switches nothing off itself: the start skips those jobs step by step, and this only writes
    // down which ones.
    run({ mode, log }) {
      if (mode !== 'kds') return
      log.info('[kds] mode écran cuisine — travaux de caisse coupés :', skippedJobs(mode).join(', '))
    },
  },
  { name: 'secure storage', run: protectStaffNumbers },
  { name: 'fiscal time', run: startFiscalClock },
  {
    name: 'data of an earlier release',
    canWait: true,
    // The four share one canWait. If the disk fills up in the second, the third and fourth are
    // left to a later start as well, and that start runs all four again, so each has to bear data
    // that it has already treated.
    run(till) {
      settleEarlierReceipts(till)
      till.db.write(bringOver)
      keepOpenPrices(till)
      correctDiscountedTotals(till)
    },
  },
  { name: 'who sells', run: (till) => till.db.write((tx) => noteCompany(tx, till.clock.now())) },
  { name: 'sales cut short', run: (till) => void finishWhatWasCutShort(till) },
  loop('late answers of fiscal devices', undefined, 10 * SECOND, 10 * SECOND, finishLateAnswers),
  loop('cards that nobody waits for', undefined, 5 * SECOND, MINUTE, settleCards),
  { name: 'errands given up', canWait: true, run: (till) => dropGivenUp(till, [CARD, ...VOUCHERS]) },
  { name: 'gift cards reserved for nobody', canWait: true, run: releaseLostHolds },
  { name: 'catalogue cut short', job: 'cloudSync', run: finishPull },
  { name: 'channels', run: registerChannels },
  { name: 'first answers', run: answerWhoWaits },
  loop('network', 'failoverMonitor', 0, 15 * SECOND, ({ cloud }) => cloud.checkNetwork()),
  { name: 'consent to remote assistance', canWait: true, run: bringConsentOver },
  {
    name: 'OPOS listeners',
    // The timer returns at once, so the start goes on. The listeners begin 4 s later, and what
    // they return is handed to beforeQuit only then.
    run: (till) => till.clock.after(4 * SECOND, () => till.host.beforeQuit(startListeners(till))),
  },
  { name: 'peer key', job: 'peerKey', run: (till) => startPeerKeyLoop(till, till.lan.key) },
  { name: 'updates', job: 'updater', run: ({ host, updates }) => host.beforeQuit(startUpdates(updates)) },
  {
    name: 'folders',
    run({ host }) {
      // With recursive, a folder that already exists is no error, so this can run on each start.
      for (const name of ['products', 'backups']) mkdirSync(join(host.dataDir, name), { recursive: true })
    },
  },
  loop('backup', 'localBackup', 2 * MINUTE, 10 * MINUTE, ({ backups }) => backups.check()),
  { name: 'local web server', job: 'lanServer', run: startLanServer },
  { name: 'remote assistance', job: 'rdp', run: startAssistance },
  { name: 'outboxes', job: 'receiptsUpload', run: startOutbound },
  {
    name: "a former till's outboxes",
    job: 'kdsLoop',
    // Only for a kitchen display that has unsent rows from its time as a till; with a total of 0
    // nothing starts. A till does not do kdsLoop and has its outboxes from the step above.
    run: (till) => getOutboundPending(till.db).total > 0 && startOutbound(till),
  },
  says('[cloud] drainage sortant armé (démarrage + retour réseau + filet 60 s)'),
  { name: 'unread kitchen tickets', job: 'receiptsUpload', run: resumeUnread },
  { name: 'kitchen paper', canWait: true, run: printInterrupted },
  { name: 'news for cooks', canWait: true, run: resumeCooks },
  { name: 'pulls', job: 'cloudSync', run: startPulls },
  loop('fiscal tests', 'fiscalTest', 5 * SECOND, 5 * SECOND, answerFiscalRequests),
  loop('critical version', 'criticalVersion', 4 * SECOND, 5 * MINUTE, pollCriticalVersion),
  { name: 'phone orders', job: 'phoneOrders', run: startPhoneOrderLoop },
  { name: 'bridge till', job: 'lanBridge', run: startBridgeLoop },
  loop('cancellations', 'cancellations', 0, MINUTE, flushCancellations),
  loop('printer scans', 'printerScanRelay', 5 * SECOND, 5 * SECOND, answerPrinterScans),
  says('[cloud] pull-sync loop started (every 1 min)'),
  loop('activity', 'activityPush', 30 * SECOND, 30 * SECOND, pushActivityBatch),
  says('[cloud] activity push loop started (every 30s)'),
  { name: 'peer events', job: 'peerSync', run: startPeerSyncLoop },
  { name: 'changes feed', job: 'peerSync', run: startChangesLoop },
  { name: 'tills on the local network', job: 'lanPeer', run: (till) => startLanPeer(till, till.lan) },
  loop('idle video', 'cloudSync', 10 * SECOND, MINUTE, (till) =>
    ensureIdleVideoCached({ ...till, folder: idleDir(till.host) }),
  ),
  loop('designs', undefined, 30 * SECOND, 6 * 60 * MINUTE, (till) =>
    syncDesigns(till, designsDir(till.host)),
  ),
  loop('telemetry', 'telemetry', 10 * SECOND, MINUTE, reportDevice),
  says('[cloud] telemetry loop started (every 60s)'),
  loop('timeclock', 'timeclockPush', MINUTE, MINUTE, pushTimeclockBatch),
  says('[cloud] timeclock push loop started (every 60s)'),
  {
    name: 'catalogue',
    job: 'bootCatalog',
    // Begins 3 s after this step, and with void, so neither the remaining steps nor the window
    // wait for the catalogue.
    run: (till) => till.clock.after(3 * SECOND, () => void syncCatalogueAtStart(till)),
  },
  { name: 'customer display', job: 'customerDisplay', run: followDisplays },
  loop('integrity', undefined, 20 * SECOND, 5 * MINUTE, integrityTick),
  loop('performance', undefined, PERF_FIRST_MS, PERF_SAMPLE_MS, ({ perf }) => perf.sample()),
  loop("booking service's work times", 'zoltbookTimeclock', 0, 5 * MINUTE, zoltbookPullTimeclock),
  {
    name: 'printer monitor',
    job: 'printerMonitor',
    // The call to watch happens here, during the start; only what it returns is kept for quitting.
    run: ({ host, printer }) => host.beforeQuit(printer.watch()),
  },
  { name: 'kitchen display', job: 'kdsLoop', run: startKitchenDisplay },
  { name: 'keep awake', job: 'keepAwake', run: ({ host }) => host.keepAwake() },
  loop('remote print jobs', 'remotePrintJobs', 6 * SECOND, 6 * SECOND, pollRemotePrintJobs),
  { name: 'Z cut short', job: 'zAuto', canWait: true, run: tellInterruptedZ },
  { name: 'automatic Z', job: 'zAuto', run: startAutoZ },
  loop('printer settings', 'posSettingsSync', 0, 45 * SECOND, followBackOffice),
  loop('shared settings', 'posSettingsSync', 0, 45 * SECOND, syncPosSettings),
  loop('fiscal profile', 'posSettingsSync', 0, 45 * SECOND, ({ fdm }) => autoClaimPosProfile(fdm)),
  loop('fiscal terminals', 'fdmTerminals', MINUTE, MINUTE, async (till) =>
    publishTerminalReports(till, await fdmTerminalTick(till.fdm)),
  ),
  { name: 'window', run: openMainWindow },
  // Above the till's window, which would cover the question.
  { name: 'autostart question', run: (till) => void askAutostart(till).catch(() => {}) },
  {
    name: 'deep link',
    // Not awaited, so a link on the command line does not keep the start from ending.
    run({ host, log }) {
      const link = findDeepLink(process.argv)
      if (link) void openRemoteCaisse(host, log, link)
    },
  },
]

function registerChannels(till: Running) {
  till.registry.register(tillChannels(till))
}

/** The screen asks while the till starts. Its connection, its request and what follows come in a turn each. */
async function answerWhoWaits() {
  // Each await lets calls that have arrived run before the remaining steps take the thread again.
  // It has to follow the step that registers the channels, or those calls would find no handler.
  for (let turn = 0; turn < 3; turn++) await letOthers()
}

/** Before anything reads the time on the wall: a shop with the Belgian module lives in its zone. */
function startFiscalClock({ db, clockGuard, clock, log }: Running) {
  const step = async () => {
    // Asked in each round and not once at the start, so a module that becomes active later is
    // noticed within about 5 s.
    if (!beSceActive(db)) return
    clockGuard.problem()
    await clockGuard.refreshServerTime(false)
  }
  // The loop's own first round comes only after 5 s, so one is begun here. An async function runs
  // up to its first await at once, so the clock guard is consulted before the next step; the void
  // spares the start the wait for the server's time.
  void step()
  startLoop({ name: 'fiscal time', firstMs: 5 * SECOND, everyMs: 5 * SECOND, step }, { clock, log })
}

function startKitchenDisplay(till: Running) {
  const step = () => kdsService(till).step()
  // The first round is due at once and the others every 3 s. What startLoop returns goes to
  // beforeQuit, so the loop ends with the app.
  till.host.beforeQuit(startLoop({ name: 'kitchen display', firstMs: 0, everyMs: 3 * SECOND, step }, till))
}

function startKeyServices({ db, clock, log, host, cloud, env, settings }: Running) {
  startDbKeyServices({
    db,
    clock,
    log,
    appVersion: host.version,
    // Token and addresses are passed as functions because they can change while the till runs, for
    // instance when a token is set after the start; each call reads the current ones.
    token: () => cloud.token(),
    bases: () => cloudBases([cloud.base(), ...cloud.nodes(), primaryBase(env, settings)], host.packaged),
  })
}

async function askAutostart({ host, settings }: Running) {
  // null means that no answer is stored yet. A stored no is not null, so it ends the asking just
  // as a yes does.
  if (host.platform !== 'win32' || settings.get('autostart_asked') !== null) return
  const YES = 0
  // The answer is the position in buttons, 0 for Oui and 1 for Non; with cancel at 1, a dismissed
  // question counts as a no.
  const choice = await host.ask({
    title: 'ZoltPOS',
    message: 'Lancer ZoltPOS au démarrage de Windows ?',
    detail: 'La caisse s’ouvrira automatiquement à l’ouverture de session.',
    buttons: ['Oui', 'Non'],
    preset: YES,
    cancel: 1,
  })
  // The answer is stored only after the system has accepted the choice. If startAtLogin fails, the
  // setting stays null, and the question comes back at the next start.
  await host.startAtLogin(choice === YES)
  settings.set('autostart_asked', choice === YES)
}

function followDisplays({ clock, customerDisplay, host, log }: Running) {
  // The catch sits inside, so this promise does not reject and the extension below still follows
  // when the display could not be opened.
  const ensure = () => customerDisplay.ensure().catch((error) => log.warn('[display]', error))
  const extend = () => customerDisplay.ensureExtended().catch(() => {})
  // First the display at 1.5 s, then its extension at 3 s. When screens are plugged in or out, the
  // same order is kept by chaining the two.
  clock.after(1.5 * SECOND, () => void ensure())
  clock.after(3 * SECOND, () => void extend())
  host.onDisplaysChanged(() => void ensure().then(extend))
}

/**
 * Runs as a step of the start and again when the main window reports that it has opened, so
 * startServer has to bear a call while the server already runs. Because of the catch, a failure is
 * logged and does not end the start.
 */
async function startLanServer(till: Running) {
  try {
    await till.lan.startServer(till, bridgeRoutes(till))
  } catch (error) {
    // It sells without phones and other tills too.
    till.log.error('[server] failed to start:', error)
  }
}

/**
 * Ties the local server to the windows: it stops when the last one is closed and is started again
 * when the main window opens.
 */
function openMainWindow(till: Running) {
  const { host, mainWindow, kiosk, customerDisplay, lan, mode } = till
  // Some systems keep a till without windows running: nobody would see what phones order there.
  host.onAllWindowsClosed(() => void lan.stopServer().catch(() => {}))
  // The promise is returned so that the start waits for it; the autostart question may come only
  // after the window.
  return mainWindow.open({
    fullScreen: kiosk,
    // A kitchen display does not do lanServer, so there the check stops before any server is
    // started.
    opened: () => jobRuns('lanServer', mode) && void startLanServer(till),
    // An address that the main window does not accept is opened in a restricted window instead.
    refused: (url) => void openRestrictedWindow(till, url),
    // As long as the customer display is open, not all windows are closed, so it has to go with
    // the main one for the server to stop.
    closed: () => customerDisplay.close(),
  })
}
