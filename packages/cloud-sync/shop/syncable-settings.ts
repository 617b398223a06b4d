import { isSecretSetting } from '@zoltpos/local-db/settings'

/** Settings that belong to this device and are neither sent to the back office nor taken from it. */
const DEVICE_KEYS = new Set([
  'pos_token',
  'register_number',
  'register_name',
  'register_number_override',
  'receipt_counter',
  'server.lan_ip',
  'rdp.server_installed',
  'autostart_asked',
  'pos.kiosk_enabled',
  'device.lang',
  'app_language',
  'pos.cashier_code',
  'pos.courtesy_receipt',
  'appearance.mode',
  'update.staged_sha256',
  'update.install_failures',
  'update.current_version',
  'device.mode',
  // How this till speaks with its neighbours.
  'peer_sync_enabled',
  'bridge.mode',
  'device.api_url',
])
// A till's own mark of an edited floor plan would make the others send theirs over it.
const DEVICE_FAMILIES =
  /^(floor\.|cloud\.|z\.|fdm\.|sync\.|printer\.|rt\.|opos\.|peripheral\.|scale\.|ctep\.|payterm\.|viva\.|peer\.|rdp\.|rdp_optin|kds\.)/
const UPDATE_STATE = /^update\.(staged_|install_failures|last_|critical_|dismissed_|just_installed|web_)/

export const isSyncableSetting = (key: string) =>
  !DEVICE_KEYS.has(key) && !DEVICE_FAMILIES.test(key) && !UPDATE_STATE.test(key) && !isSecretSetting(key)

const HARDWARE_FAMILIES = /^(printer\.|rt\.(?!void_)|fdm\.|opos\.|peripheral\.|scale\.|ctep\.)/
const COUNTS = /(^|[._])(counter|seq|sequence|last_number|last_seq)$/i
/** What the fiscal module has signed, and with what: it exists once and never travels. */
const FISCAL_STATE = new Set(
  (
    'event_counter booking_period_id booking_date last_z_booking_date sce_enabled mode training sce_locked pending ' +
    'msg_seen client_cert client_key ca_cert profile_id profile_label profile_kind main_last_z_booking_date role_memo ' +
    'journal_uid open_sales terminal_contacts expected_terminals terminal_cursor.lan terminal_cursor.cloud terminal_baseline'
  )
    .split(' ')
    .map((name) => `fdm.${name}`),
)

/** Settings of this machine's devices: the back office sees them, and may set them for this till alone. */
export const isHardwareSetting = (key: string) =>
  (key === 'pos.courtesy_receipt' || HARDWARE_FAMILIES.test(key)) &&
  !isSecretSetting(key) &&
  !FISCAL_STATE.has(key) &&
  !COUNTS.test(key)
