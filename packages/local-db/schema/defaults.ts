import { defaultPriceListNames } from '@zoltpos/pos-core/price-list-names'
import type { Tx } from '../store'
import type { Step } from './version'

/** What the factory set is older than anything a shop set, so no till overwrites another with it. */
const FACTORY_TIME = '1970-01-01 00:00:00'

/** Written when absent, each in the schema version that introduced it. */
const settingsByVersion: Record<number, readonly (readonly [key: string, value: string])[]> = {
  2: [
    ['business_type', 'restaurant'],
    ['onboarding_completed', '1'],
  ],
  6: [
    ['coperto_price', '0'],
    ['backup_interval_hours', '6'],
  ],
  9: [
    ['loyalty_points_per_euro', '1'],
    ['loyalty_euro_per_point', '0.05'],
  ],
  25: [
    ['loyalty.card_prefix', '29'],
    ['register_number_override', '0'],
    ['pos.inactivity_timeout_minutes', '10'],
    ['pos.inactivity_logout', '1'],
    ['pos.idle_enabled', '1'],
    ['pos.idle_media_type', 'logo'],
    ['pos.kiosk_enabled', '1'],
    ['ticket.template_version', '0'],
    ['update.auto_enabled', '1'],
    ['update.window_start', '03:30'],
    ['update.window_end', '04:00'],
    ['update.channel', 'stable'],
    ['update.current_version', ''],
  ],
}

const firstStartSettings = (locale: string) =>
  [
    ['currency', 'EUR'],
    ['currency_symbol', '€'],
    ['receipt_footer', 'Grazie per la visita!'],
    ['default_vat', '10'],
    ['price_list_names', JSON.stringify(defaultPriceListNames(locale))],
    ['theme', 'dark'],
    ['table_service_charge', '0'],
    ['receipt_counter', '0'],
    ['business_type', 'restaurant'],
    ['onboarding_completed', '0'],
  ] as const

function writeAbsent(tx: Tx, settings: readonly (readonly [string, string])[]) {
  const insert = tx.prepare('INSERT OR IGNORE INTO settings (key, value, updated_at) VALUES (?, ?, ?)')
  for (const [key, value] of settings) insert.run(key, value, FACTORY_TIME)
}

export const defaultSettings =
  (version: number): Step =>
  (tx) =>
    writeAbsent(tx, settingsByVersion[version] ?? [])

export function defaultModules(tx: Tx) {
  const insert = tx.prepare('INSERT OR IGNORE INTO feature_flags (key, enabled, updated_at) VALUES (?, 1, ?)')
  for (const key of ['tables', 'kitchen', 'takeaway', 'pricelists', 'customer_db'])
    insert.run(`module.${key}`, FACTORY_TIME)
}

/** After a local reset: the factory settings of the chain, which does not run again. */
export function reseedMigrationSettings(tx: Tx) {
  for (const version of [6, 9, 25]) writeAbsent(tx, settingsByVersion[version] ?? [])
}

/** At every start until the till has staff. */
export function seedDemoData(tx: Tx, locale = 'fr') {
  if (tx.prepare('SELECT 1 FROM staff LIMIT 1').get()) return
  writeAbsent(tx, firstStartSettings(locale))
}

/** Names that were never edited follow the language of the machine. */
export function localisePriceListNames(tx: Tx, locale: string) {
  tx.prepare("UPDATE settings SET value = ? WHERE key = 'price_list_names' AND value = ?").run(
    JSON.stringify(defaultPriceListNames(locale)),
    '["Sala","Asporto","Delivery"]',
  )
}
