/*
 * Brings a device from a closed database to a running till. It opens the database, builds the
 * services around it and then runs the steps of the start one after another; if the database is
 * unavailable, it offers the recovery in a window instead. The services share one database, one
 * settings object, one clock, one event source and one log. Some of them need each other, so they
 * are joined by functions that must not be called before all of them exist. A start that threw can
 * be ended with a message to the user.
 */
import { hostname } from 'node:os'
import { dirname, join } from 'node:path'
import { createCloud } from '@zoltpos/cloud-sync/line/cloud'
import { syncOnce } from '@zoltpos/cloud-sync/pull/pull'
import {
  drainAllOutboxes,
  flushOutbound,
  flushOutbox,
  retirePosOnCloud,
} from '@zoltpos/cloud-sync/send/outbound'
import { getOutboundPending, getRefused } from '@zoltpos/cloud-sync/send/pending'
import { belgianModule } from '@zoltpos/fdm/module'
import type { FdmTill } from '@zoltpos/fdm/till'
import { italianPrinter } from '@zoltpos/fiscal-printers/door'
import { createLan, DISCOVERY_PORT } from '@zoltpos/lan/lan'
import { backupDatabase, createBackupLoop } from '@zoltpos/local-db/backup/backups'
import { DbUnavailableError, initDatabase } from '@zoltpos/local-db/database'
import type { DbRecovery } from '@zoltpos/local-db/key/recovery'
import { startDbRecoveryMode } from '@zoltpos/local-db/recovery-mode'
import { createSettings } from '@zoltpos/local-db/settings'
import type { Store } from '@zoltpos/local-db/store'
import { createVault } from '@zoltpos/local-db/vault'
import { isDiskFull } from '@zoltpos/pos-core/disk-full'
import { messageOf } from '@zoltpos/pos-core/message-of'
import { settingOn } from '@zoltpos/pos-core/setting-switch'
import { type Clock, systemClock } from '@zoltpos/runtime/clock'
import type { Log } from '@zoltpos/runtime/log'
import type { Events } from '@zoltpos/till/events'
import type { FiscalDoor } from '@zoltpos/till/fiscal'
import { buildChannel, PRODUCT_VARIANTS } from '@zoltpos/updates/build'
import { RELEASE_KEYS } from '@zoltpos/updates/release'
import { createUpdates } from '@zoltpos/updates/updates'
import { buildAssistance } from '../assistance/start'
import { recoveryChannels, recoveryStatusChannels } from '../database/channels'
import { createPerfProbe } from '../device/perf'
import { createDeviceStatus } from '../device/status'
import { type UnderWay, watched } from '../ipc/under-way'
import { createPrinterService } from '../printing/service'
import type { Host } from '../shell/host'
import { updateMachine } from '../updates/machine'
import { isAppUrl } from '../windows/addresses'
import { createCustomerDisplay } from '../windows/customer-display'
import { backupBase, primaryBase, updateApi } from './addresses'
import { jobRuns, readDeviceMode } from './jobs'
import type { Boot, Running } from './running'
import { steps } from './steps'

export interface Start extends Boot {
  events: Events
  log: Log
  /**
   * The system clock unless one is given; a test gives one that it turns by hand.
   */
  clock?: Clock
  /** The script that copies the database in a thread of its own. */
  copyWorker?: URL
}

/** Opens the database and starts the till, or its recovery when the key is lost. */
export async function startTill(start: Start): Promise<Running | null> {
  const { host, registry, log } = start
  // The status channels receive this object before the database is tried. They share it by
  // reference, so the recovery filled in further down is visible to them, and null means that
  // there is none.
  const state: { recovery: DbRecovery | null } = { recovery: null }
  registry.register(recoveryStatusChannels(state))
  let db: Store
  try {
    db = openDatabase(start)
  } catch (error) {
    // Only an unavailable database leads to the recovery; any other error goes on to the caller.
    if (!(error instanceof DbUnavailableError)) throw error
    state.recovery = recoveryOf(start, error.failure)
    registry.register(recoveryChannels(state.recovery, host))
    await start.mainWindow.open({ fullScreen: false })
    // null tells the caller that no till runs. The steps are not reached, so no loop starts and
    // the till's channels stay unregistered.
    return null
  }
  const till = assemble(start, db)
  for (const { name, job, canWait, run } of steps) {
    // A step without a job runs in both modes.
    if (job && !jobRuns(job, till.mode)) continue
    try {
      // Awaited, so a step that returns its promise holds back the next one, while a step that
      // returns nothing lets its work go on beside the others.
      await run?.(till)
    } catch (error) {
      log.error(`[boot] ${name}`)
      // Both conditions must hold to go on: a step that can wait still ends the start on any other
      // error, and a full disk ends it in a step that cannot wait.
      if (!canWait || !isDiskFull(error)) throw error
      log.error('[boot] disk full, left to a later start:', error)
    }
  }
  return till
}

const backupsOf = (host: Host) => join(host.dataDir, 'backups')

/**
 * The environment can turn encryption off only where the host is not packaged; in a packaged one
 * the variable has no effect.
 */
const openDatabase = ({ host, log, env, copyWorker }: Start) =>
  initDatabase({
    dir: host.dataDir,
    backupsDir: backupsOf(host),
    storage: host.secureStorage,
    platform: host.platform,
    log,
    locale: host.locale,
    encrypt: host.packaged || env.ZOLTPOS_DB_ENCRYPTION !== 'off',
    nativeDir: env.ZOLT_NATIVE_DIR,
    copyWorker,
  })

/**
 * The addresses come from the environment alone, since the settings lie in the database that did
 * not open.
 */
const recoveryOf = ({ host, log, env }: Start, failure: DbUnavailableError['failure']) =>
  startDbRecoveryMode(failure, {
    backupsDir: backupsOf(host),
    storage: host.secureStorage,
    platform: host.platform,
    deviceName: hostname(),
    log,
    nativeDir: env.ZOLT_NATIVE_DIR,
    cloud: [primaryBase(env), backupBase(env)],
    packaged: host.packaged,
  })

/**
 * The order counts: the settings need the vault to seal and open secrets, the mode is read from
 * the settings, and the fiscal module's view needs the cloud and the network. What is still
 * missing at that point is reached through arrow functions, because reading a const before its
 * line has run throws.
 */
function assemble(start: Start, db: Store): Running {
  const backupsDir = backupsOf(start.host)
  const { host, events, log, run, pageUrl, clock = systemClock } = start
  const vault = createVault(host.secureStorage, { platform: host.platform, log })
  const settings = createSettings(db, { seal: vault.encryptSecret, open: vault.decryptSecret })
  const kiosk = host.packaged && settingOn(settings.get('pos.kiosk_enabled'))
  const mode = readDeviceMode(settings)
  const cloud = createCloud(
    { db, settings, clock, events, log },
    {
      primaryBase: primaryBase(start.env, settings),
      backupBase: backupBase(start.env),
      version: host.version,
      // Both till and lan are declared further down; the arrow functions put off reading them
      // until the cloud calls.
      flush: (outbox) => flushOutbox(till, outbox),
      detour: () => lan.relay,
    },
  )
  // A kitchen display does not do lanPeer and gets discovery port 0, whatever ZOLT_LAN_PORT says;
  // a till takes the variable, or DISCOVERY_PORT when it is unset. When the relay starts, a device
  // that syncs pulls once, and a failure of that pull is dropped.
  const lan = createLan(
    { db, settings, clock, log, cloud },
    {
      version: host.version,
      primaryBase: primaryBase(start.env, settings),
      // Worked out on each call, so a changed base, node or setting counts without a restart.
      bases: () => [cloud.base(), ...cloud.nodes(), primaryBase(start.env, settings), backupBase(start.env)],
      relayStarted: () => void (jobRuns('cloudSync', till.mode) && syncOnce(till).catch(() => {})),
      only: start.env.ZOLT_LAN_ADDRESS,
      discoveryPort: jobRuns('lanPeer', mode) ? Number(start.env.ZOLT_LAN_PORT ?? DISCOVERY_PORT) : 0,
    },
  )
  const fdm: FdmTill = {
    ...{ db, settings, vault, clock, events, log, cloud, peers: lan.door },
    app: {
      version: host.version,
      packaged: host.packaged,
      clockProblem: () => start.clockGuard.problem(),
    },
  }
  // Kept under a name because the display is opened at this address and the addresses it may go to
  // are compared with the same one.
  const customerUrl = pageUrl('/customer-display')
  const till: Running = {
    ...start,
    db,
    settings,
    vault,
    clock,
    cloud,
    fiscal: noted(
      {
        belgian: belgianModule(fdm),
        italian: italianPrinter({ db, settings, clock, events, log, peers: lan.door }),
      },
      start.registry.underWay,
    ),
    printer: createPrinterService({ settings, clock, events, log, peers: lan.door }),
    peers: lan.door,
    lan,
    fdm,
    mode,
    kiosk,
    customerDisplay: createCustomerDisplay({
      host,
      events,
      settings,
      clock,
      log,
      run,
      url: customerUrl,
      allows: (url) => isAppUrl(url, customerUrl),
    }),
    deviceStatus: createDeviceStatus({ run, platform: host.platform, clock, online: () => cloud.online() }),
    perf: createPerfProbe(clock, () => host.processMetrics()),
    backups: createBackupLoop({ db, clock, log }, { dir: backupsDir, idleSeconds: () => host.idleSeconds() }),
    ...buildAssistance({ settings, cloud, clock, events, log }, start),
    updates: createUpdates(
      { db, settings, clock, events, log },
      {
        platform: updateMachine({ host, env: start.env, underWay: start.registry.underWay }),
        api: updateApi(start.env),
        slug: start.env.ZOLT_UPDATE_SLUG || 'zoltpos',
        channel: buildChannel(start.env, dirname(process.argv[1] ?? '')),
        variant: PRODUCT_VARIANTS.zoltpos,
        keys: RELEASE_KEYS,
        localAddress: () => lan.relay.localAddress() ?? null,
      },
    ),
    sendAll: () => flushOutbound(till, true),
    reset: {
      drain: async () => ({ ...(await drainAllOutboxes(till)) }),
      pending: () => ({ ...getOutboundPending(db) }),
      refused: () => ({ ...getRefused(till) }),
      retire: () => retirePosOnCloud(till),
      // Takes a bare file name and gives back the full path, once the copy is done.
      backup: (file) => backupDatabase(db, join(backupsDir, file)).then(() => join(backupsDir, file)),
    },
  }
  return till
}

/** The automatic closure signs without anybody's call, and must be heard out like one. */
const noted = ({ belgian, italian }: FiscalDoor, underWay: UnderWay): FiscalDoor => ({
  belgian: watched(belgian, underWay),
  italian: watched(italian, underWay),
})

/** Nothing works without the start: say why, then end. */
export async function showFatalError(host: Boot['host'], log: Log, error: unknown) {
  const message = messageOf(error)
  const advice = isDiskFull(error)
    ? 'Il disco è pieno: libera spazio e riavvia la cassa. I dati ci sono ancora.'
    : "Se il problema persiste, ripristina un backup del database o contatta l'assistenza."
  // Awaited, so the message can be read before the process ends. If it cannot be shown, the catch
  // lets the log line and the exit follow all the same.
  await host
    .showError('ZoltPOS — errore di avvio', `L'applicazione non può avviarsi:\n\n${message}\n\n${advice}`)
    .catch(() => {})
  log.error('[boot] fatal:', error)
  host.exit(1)
}
