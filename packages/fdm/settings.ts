/*
 * Reads and writes the module's settings for a settings screen. The snapshot gathers stored texts,
 * flags and derived facts, and tells of a password, token, shared secret or client key only
 * whether one is stored. What the screen sends back goes through one fixed table of fields, where
 * a value is skipped, refused or written under the `fdm.` prefix. Certificate files take a way of
 * their own: they are matched first and written only once the import has succeeded. Both writers
 * encrypt secrets with the till's vault before they reach the database.
 */
import { readSetting, writeSetting } from '@zoltpos/local-db/settings'
import { isRecord } from '@zoltpos/pos-core/fields'
import { type CertificateImport, describeStored, importFdmPems, isPem } from './device/certificates'
import {
  authFrom,
  dayChangeHour,
  defaultDeviceId,
  languageFrom,
  readConfig,
  simulatorAllowed,
  storedPems,
} from './device/config'
import { firstEventOf } from './journal/journal'
import { hasPending } from './journal/pending'
import { openPeriod } from './periods'
import { profileKind } from './role'
import type { FdmTill } from './till'

type SettingsTill = Pick<FdmTill, 'db' | 'settings' | 'vault' | 'clock' | 'app'>

/** What the settings screen shows. No secret is in it, only whether there is one. */
export function beConfigSnapshot(till: SettingsTill) {
  const { db, settings } = till
  // Takes the name without its prefix, so `text('url')` reads `fdm.url`.
  const text = (name: string) => settings.text(`fdm.${name}`)
  const isDev = settings.get('cloud.app_env') === 'dev'
  // The server list is read in the dev environment only; elsewhere the screen gets an empty list.
  const servers = isDev ? settings.json('cloud.fdm_sdk_servers') : []
  const pems = storedPems(till)
  const { sceEnabled, mode, vatNo, estNo } = readConfig(till)
  const period = openPeriod(db)
  // The day's first event carries the VAT and establishment numbers that the day began with.
  // Comparing them with the present settings shows whether others were entered since. Without an
  // open period or a first event there is nothing to compare, and both answers are null.
  const day = period && firstEventOf(db, period.id, mode === 'simulator')?.input
  return {
    sceEnabled,
    locked: settings.flag('fdm.sce_locked'),
    mode,
    simulatorAllowed: simulatorAllowed(till),
    appEnv: isDev ? 'dev' : 'prod',
    sdkServers: Array.isArray(servers) ? servers.filter((server) => typeof server === 'string') : [],
    url: text('url'),
    auth: authFrom(till).kind,
    username: text('username'),
    hasPassword: Boolean(text('password')),
    hasSharedSecret: Boolean(text('shared_secret')),
    hasToken: Boolean(text('token')),
    hasClientCert: isPem(pems.cert),
    hasClientKey: Boolean(text('client_key')),
    hasCaCert: isPem(pems.ca),
    certs: describeStored(pems),
    training: settings.flag('fdm.training'),
    language: languageFrom(text('language')),
    vatNo: text('vatNo'),
    vatIssue: text('vatIssue'),
    vatEntered: text('vatEntered'),
    estNo: text('estNo'),
    /** The numbers under which this day is signed until its Z, where others were entered since. */
    vatNoOfDay: day && day.vatNo !== vatNo ? day.vatNo : null,
    estNoOfDay: day && day.estNo !== estNo ? day.estNo : null,
    posId: text('posId'),
    terminalId: text('terminalId'),
    deviceId: text('deviceId'),
    employeeId: text('employeeId'),
    defaultDeviceId: defaultDeviceId(),
    dayChangeHour: dayChangeHour(settings),
    legalName: text('legal_name'),
    storeServerIp: text('store_server_ip'),
    bookingDate: period?.bookingDate ?? null,
    pending: hasPending(db),
    profileKind: profileKind(db),
  }
}

/**
 * Maps the screen's field names to setting names without their `fdm.` prefix. A field that is
 * missing here can't be written by `applyBeConfig`.
 */
const KEYS = {
  sceEnabled: 'sce_enabled',
  mode: 'mode',
  url: 'url',
  token: 'token',
  auth: 'auth',
  username: 'username',
  password: 'password',
  sharedSecret: 'shared_secret',
  clientCert: 'client_cert',
  clientKey: 'client_key',
  caCert: 'ca_cert',
  training: 'training',
  language: 'language',
  vatNo: 'vatNo',
  estNo: 'estNo',
  posId: 'posId',
  terminalId: 'terminalId',
  deviceId: 'deviceId',
  employeeId: 'employeeId',
  storeServerIp: 'store_server_ip',
  dayChangeHour: 'day_change_hour',
  legalName: 'legal_name',
} as const
type Field = keyof typeof KEYS
/**
 * These are encrypted before they are stored, and an empty one is skipped. The two certificates
 * aren't among them and are stored as plain text.
 */
const SECRETS: readonly Field[] = ['token', 'password', 'sharedSecret', 'clientKey']

export type BeConfigInput = Partial<Record<Field, string | number | boolean | null>>

/** Writes what the screen changed; answers the fields that may not change now. An empty secret keeps the stored one. */
export function applyBeConfig(till: SettingsTill, input: unknown): Field[] {
  // Input that is no record counts as empty: nothing is written and nothing refused.
  const fields = isRecord(input) ? input : {}
  const { db, vault } = till
  return db.write((tx) => {
    const refused: Field[] = []
    // Goes over the known fields and not over the input, so unknown names in the input are
    // ignored.
    for (const field of Object.keys(KEYS) as Field[]) {
      const value = fields[field]
      // A field left out or null stays as it is. An empty string is different: for a field that is
      // no secret it is written and clears the setting.
      if (value === undefined || value === null) continue
      // Settings are texts: true becomes '1', false '0', and the number 5 becomes '5'.
      const text = typeof value === 'boolean' ? (value ? '1' : '0') : String(value)
      const isSecret = SECRETS.includes(field)
      if (isSecret && !text) continue
      const locked = readSetting(tx, 'fdm.sce_locked') === '1'
      // A locked module can still be switched on, but any value other than '1' is refused. A
      // refused field doesn't stop the others: the loop goes on and writes what it may.
      if (
        (field === 'sceEnabled' && text !== '1' && locked) ||
        (field === 'mode' && text === 'simulator' && !simulatorAllowed(till)) ||
        // The event that waits would be sent again as something else.
        (field === 'training' && hasPending(tx))
      ) {
        refused.push(field)
        continue
      }
      writeSetting(tx, `fdm.${KEYS[field]}`, isSecret ? vault.encryptSecret(text) : text)
    }
    return refused
  })
}

/** Takes the files that the module's maker sent, as far as they fit together. */
export function importBeCerts(till: SettingsTill, files: unknown) {
  const { db, vault, clock } = till
  // Entries that aren't strings are dropped, and anything but an array counts as no files.
  const texts = (Array.isArray(files) ? files : []).filter((file) => typeof file === 'string')
  let imported: CertificateImport
  try {
    imported = importFdmPems(texts, storedPems(till), clock.now())
  } catch {
    // An import that throws gets an answer of the same shape as one that declines, so the caller
    // has one kind of failure to handle.
    return { ok: false, error: 'bad_cert' } as const
  }
  // Returns before the write, so a declined import leaves the stored certificates untouched.
  if (!imported.ok) return imported
  const { clientCert, clientKey, caCert } = imported.store
  db.write((tx) => {
    // Only the parts that the import yielded are replaced; a missing one keeps its stored value.
    // The key alone goes through the vault.
    if (clientCert) writeSetting(tx, 'fdm.client_cert', clientCert)
    if (clientKey) writeSetting(tx, 'fdm.client_key', vault.encryptSecret(clientKey))
    if (caCert) writeSetting(tx, 'fdm.ca_cert', caCert)
  })
  return { ok: true, certs: imported.info } as const
}
