/*
 * Turns the till's settings and secrets into the config for the module, checks it before use, and
 * picks the client that talks to the module or simulates it. readConfig fills gaps with defaults
 * and doesn't complain; assertConfigured is the step that refuses, so it has to run before an
 * event is numbered. employeeIdFor settles who signs. Once fdm.sce_locked is set, the simulator is
 * out of reach.
 */
import { hostname, networkInterfaces } from 'node:os'
import { beSceActive } from '@zoltpos/fiscal-engine/devices'
import type { Settings } from '@zoltpos/local-db/settings'
import { FdmError } from '@zoltpos/pos-core/fiscal-belgium/fdm-error'
import {
  isValidBeVat,
  isValidEstNo,
  isValidInsz,
  isValidPosId,
} from '@zoltpos/pos-core/fiscal-belgium/identifiers'
import { fdmVatOf } from '@zoltpos/receipt/merchant'
import { deviceLog } from '@zoltpos/runtime/device-log'
import { perTill } from '@zoltpos/runtime/memory'
import { type Drawer, type FdmClient, LANGUAGES, type Language } from '../event'
import type { FdmTill } from '../till'
import { buildClientTls, type StoredPems } from './certificates'
import { type ClientConfig, type FdmAuth, GraphqlFdmClient } from './client'
import { FakeFdmClient } from './simulator'

export interface FdmConfig extends ClientConfig {
  sceEnabled: boolean
  mode: 'production' | 'simulator'
  /** Signs everything as training. */
  training: boolean
  /** The back office works with the maker's test modules. */
  sdkAllowed: boolean
  vatNo: string
  estNo: string
  posId: string
  terminalId: string
  deviceId: string
  employeeId: string
  dayChangeHour: number
  drawer: Drawer
}

type ConfigTill = Pick<FdmTill, 'db' | 'settings' | 'vault' | 'app'>

/**
 * Drops spaces and dots, so that numbers typed in groups compare and validate alike.
 */
const compact = (text: string) => text.replace(/[\s.]/g, '')
/**
 * Hyphens go as well: 00.00.00-000.97 becomes 00000000097.
 */
export const insz = (text: string) => text.replace(/[\s.-]/g, '')

/** Read for each operation, so that a change counts from the next one on. */
export function readConfig(till: ConfigTill): FdmConfig {
  const { db, settings, app } = till
  const text = (key: string) => settings.text(`fdm.${key}`)
  // A timeout of 0 counts as unset and gives 8000 ms, while 500 is raised to 2000. The ids are
  // trimmed, and the POS id is put in capitals as well. Without a terminal id the till is POS-1.
  return {
    sceEnabled: beSceActive(db),
    mode: beSimulates({ settings, app }) ? 'simulator' : 'production',
    fdmUrl: text('url').trim(),
    auth: authFrom(till),
    tls: buildClientTls(storedPems(till)),
    timeoutMs: Math.max(2000, settings.number('fdm.timeout_ms', 0) || 8000),
    training: settings.flag('fdm.training'),
    sdkAllowed: settings.get('cloud.app_env') === 'dev',
    language: printLanguage(settings),
    vatNo: fdmVatOf(settings),
    estNo: compact(text('estNo')),
    posId: text('posId').trim().toUpperCase(),
    terminalId: text('terminalId').trim() || 'POS-1',
    deviceId: text('deviceId').trim() || defaultDeviceId(),
    employeeId: insz(text('employeeId')),
    dayChangeHour: dayChangeHour(settings),
    drawer: drawerOf(settings),
  }
}

/**
 * The stored mode is only a wish: in a packaged or locked till it is ignored, and readConfig then
 * says production.
 */
export const beSimulates = ({ settings, app }: Pick<FdmTill, 'settings' | 'app'>): boolean =>
  settings.get('fdm.mode') === 'simulator' && simulatorAllowed({ settings, app })

/**
 * Takes any value in any case; nl gives NL, and a missing or unknown language gives FR.
 */
export const languageFrom = (text: unknown): Language =>
  LANGUAGES.find((known) => known === String(text ?? '').toUpperCase()) ?? 'FR'

export const printLanguage = (settings: Settings): Language => languageFrom(settings.get('fdm.language'))

/** Once a real event is signed there is no way back to the simulator. */
export const simulatorAllowed = ({ settings, app }: Pick<FdmTill, 'settings' | 'app'>): boolean =>
  !app.packaged && !settings.flag('fdm.sce_locked')

export function dayChangeHour(settings: Settings): number {
  // A blank setting has to be caught before Number, which turns an empty string into 0 and would
  // move the change of day to midnight.
  const stored = settings.get('fdm.day_change_hour')?.trim()
  const hour = stored ? Number(stored) : 5
  // Cuts off fractions, then keeps the hour within 0 to 12: 13 gives 12, -1 gives 0, 4.9 gives 4.
  // Text that isn't a number gives 5.
  return Number.isFinite(hour) ? Math.min(12, Math.max(0, Math.trunc(hour))) : 5
}

/**
 * Keeps plain ASCII only, so Café becomes Caf. Characters are removed before the cut and so don't
 * use up the length.
 */
const printable = (text: string, longest: number) =>
  text
    .replace(/[^\x20-\x7e]/g, '')
    .trim()
    .slice(0, longest)

function drawerOf(settings: Settings): Drawer {
  // The fallback comes after cleaning, so an id made up wholly of unprintable characters also
  // becomes 1, and its drawer is named Drawer 1 unless a name is set.
  const id = printable(settings.text('fdm.drawer_id'), 20) || '1'
  return { id, name: printable(settings.text('fdm.drawer_name'), 40) || `Drawer ${id}` }
}

type SecretTill = Pick<FdmTill, 'settings' | 'vault'>

const secretOf = ({ settings, vault }: SecretTill, name: string) =>
  vault.decryptSecret(settings.get(`fdm.${name}`)) ?? ''

/**
 * Only the private key goes through the vault; the certificates are public and are read as plain
 * text.
 */
export const storedPems = ({ settings, vault }: SecretTill): StoredPems => ({
  cert: settings.text('fdm.client_cert'),
  key: secretOf({ settings, vault }, 'client_key'),
  ca: settings.text('fdm.ca_cert'),
})

export function authFrom(till: SecretTill): FdmAuth {
  const { settings } = till
  const username = settings.text('fdm.username')
  const token = secretOf(till, 'token')
  // An explicit choice wins. Without one, a username means basic, even if a token is stored too,
  // and otherwise bearer is tried.
  switch (settings.get('fdm.auth') || (username ? 'basic' : 'bearer')) {
    case 'basic':
      return { kind: 'basic', username, password: secretOf(till, 'password') }
    case 'fdm':
      return { kind: 'fdm', sharedSecret: secretOf(till, 'shared_secret') }
    case 'bearer':
      // Bearer without a token would send an empty credential, so no header is sent at all.
      return token ? { kind: 'bearer', token } : { kind: 'none' }
    default:
      return { kind: 'none' }
  }
}

/** The first network card's address, which stays the same for the machine's life. */
export function defaultDeviceId(): string {
  const cards = Object.values(networkInterfaces()).flatMap((each) => each ?? [])
  // Skips loopback cards, empty addresses and those with the 02:00:00 prefix. If no card is left,
  // the host name serves, and after that POS.
  const card = cards.find(
    ({ internal, mac }) => !internal && mac && mac !== '00:00:00:00:00:00' && !mac.startsWith('02:00:00'),
  )
  return card?.mac.toUpperCase() || hostname() || 'POS'
}

const TEST_MODULES = 'sdk.fdm.example'

/** The maker's public test modules: what they sign is worth nothing. */
function isSdkFdmUrl(url: string): boolean {
  // URL throws on an empty or incomplete address. That isn't a test module; assertConfigured
  // reports it as a missing url in production.
  try {
    const { hostname: host } = new URL(url)
    // The dot before the name matters: a host that merely ends in the same letters doesn't match.
    return host === TEST_MODULES || host.endsWith(`.${TEST_MODULES}`)
  } catch {
    return false
  }
}

/** Before anything is numbered or sent. The interface reads the missing fields off the end of the message. */
export function assertConfigured(config: FdmConfig) {
  // Comes before the missing fields and applies in simulator mode too.
  if (isSdkFdmUrl(config.fdmUrl) && !config.sdkAllowed) {
    throw new FdmError('FDM de test (SDK) refusé : la plateforme est en production', {
      code: 'FDM_SDK_IN_PROD',
    })
  }
  // The URL is required only in production, and there it must be https. The names keep this order
  // in the message, for example url, estNo.
  const missing = [
    config.mode === 'production' && !/^https:\/\//i.test(config.fdmUrl) && 'url',
    !isValidBeVat(config.vatNo) && 'vatNo',
    !isValidEstNo(config.estNo) && 'estNo',
    !isValidPosId(config.posId) && 'posId',
  ].filter(Boolean)
  if (missing.length === 0) return
  throw new FdmError(`Configuration FDM incomplète : ${missing.join(', ')}`, {
    code: 'FDM_CONFIG_INCOMPLETE',
  })
}

/** Nobody signs with a colleague's number: the configured one is only for events without a person. */
export function employeeIdFor(
  { db, vault }: Pick<FdmTill, 'db' | 'vault'>,
  config: Pick<FdmConfig, 'employeeId'>,
  staffId: string | null | undefined,
): string {
  // With a person given, only that person's own number is looked up. A missing row or an empty
  // number doesn't fall back to the configured one but ends in the error below.
  const stored = staffId
    ? db.prepare<{ insz: string | null }>('SELECT insz FROM staff WHERE id = ?').get(staffId)?.insz
    : config.employeeId
  // Staff numbers pass through the vault, the configured one is plain text. Both are stripped
  // before the check, so the returned number holds no separators.
  const number = insz((staffId ? vault.openValue(stored) : stored) ?? '')
  if (isValidInsz(number)) return number
  throw new FdmError('INSZ (n° de registre national) manquant pour cet opérateur.', {
    code: 'FDM_MISSING_INSZ',
  })
}

/** The simulator counts on as long as the till runs. */
const simulatorOf = perTill(
  (till: Pick<FdmTill, 'db' | 'log' | 'clock'>) => new FakeFdmClient(deviceLog('fdm', till), till.clock.now),
)

/**
 * A real client is made anew for each call and so carries the current config. The simulator is
 * kept per till, because a new one would lose its count.
 */
export const clientFor = (till: FdmTill, config: ClientConfig, simulated: boolean): FdmClient =>
  simulated ? simulatorOf(till) : new GraphqlFdmClient(config, deviceLog('fdm', till), till.clock)
