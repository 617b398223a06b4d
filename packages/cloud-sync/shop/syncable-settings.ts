/** Settings that belong to this device and are neither sent to the back office nor taken from it. */
const DEVICE_KEYS = new Set([
  'pos_token',
  'register_number',
  'register_name',
  'receipt_counter',
  'server.lan_ip',
  'rdp.server_installed',
  'autostart_asked',
  'pos.kiosk_enabled',
  'device.lang',
  'pos.courtesy_receipt',
  'appearance.mode',
  'update.staged_sha256',
  'update.install_failures',
  'device.mode',
  'device.api_url',
])
const DEVICE_FAMILIES =
  /^(cloud\.|z\.|fdm\.|sync\.|printer\.|rt\.|opos\.|peripheral\.|scale\.|ctep\.|payterm\.|viva\.|peer\.|rdp\.|rdp_optin|kds\.)/
const UPDATE_STATE = /^update\.(staged_|install_failures|last_|critical_|dismissed_|just_installed|web_)/
const SECRET = /token|secret|password|credential|_key\b/i

export const isSyncableSetting = (key: string) =>
  !DEVICE_KEYS.has(key) && !DEVICE_FAMILIES.test(key) && !UPDATE_STATE.test(key) && !SECRET.test(key)
