import { applyCloudFiscalConfig } from '@zoltpos/fiscal-engine/cloud-config'
import { asText, readSetting, writeSetting } from '@zoltpos/local-db/settings'
import type { Tx } from '@zoltpos/local-db/store'
import { type Fields, fieldsOf, isRecord, oneOf, textOf } from '@zoltpos/pos-core/fields'
import { isoStamp } from '@zoltpos/pos-core/time'
import type { Till } from '@zoltpos/till/till'
import { noteLinked } from '../line/shop-link'

const IDLE_MEDIA = ['logo', 'image', 'video', 'gallery'] as const
/** Settings of the back office that the till keeps under its own name too. */
const SHARED = ['suite.courses', 'report.ask_card_type']

/** What the till itself notes under "cloud.": whose it is and how far it has followed. */
const OWN =
  /^(company_(id|name)|last_sync_at|master_(rev|synced_at)|force_full_pull|catalog_full_pushed|cluster_route|profile_claim_(done|at)|peer_last_event_id|app_env|fdm_sdk_servers|zolttydle\..*)$/

/** Stored under "cloud.", so that the till's own settings are never overwritten. Answers which shared ones changed. */
export function applySettings(tx: Tx, { settings }: Fields): string[] {
  if (!isRecord(settings)) return []
  for (const [name, value] of Object.entries(settings)) {
    if (!OWN.test(name)) keepSetting(tx, `cloud.${name}`, plainText(value))
  }
  return SHARED.filter((name) => {
    const value = plainText(settings[name])
    if (!value || readSetting(tx, name) === value) return false
    keepSetting(tx, name, value)
    return true
  })
}

const plainText = (value: unknown): string =>
  value === null || value === undefined ? '' : (asText(value as string | object) ?? '')

/** The time of a setting says when a person changed it; a pull that brings it again is no change. */
function keepSetting(tx: Tx, key: string, value: string) {
  tx.prepare(
    'INSERT INTO settings (key, value) VALUES (?, ?) ON CONFLICT(key) DO UPDATE SET value = excluded.value',
  ).run(key, value)
}

type Value = string | number | boolean | object

/**
 * A pull that brings what is here is no change: the tills would hand it on to each other as one. Answers whether it was
 * one.
 */
function changeSetting(tx: Tx, key: string, value: Value): boolean {
  if (readSetting(tx, key) === asText(value)) return false
  writeSetting(tx, key, value)
  return true
}

/** What the back office configures on this register: ticket, logo, colour, idle screen. Answers what changed. */
export function applyRegister({ log, vault }: Till, tx: Tx, snapshot: Fields): string[] {
  const changed: string[] = []
  const change = (key: string, value: Value) => {
    if (changeSetting(tx, key, value)) changed.push(key)
  }
  const guarded = (name: string, step: () => void) => {
    const done = tx.attempt(step)
    if (!done.ok) log.error(`[sync] ${name}:`, done.error)
  }
  const { fiscal_config } = snapshot
  if (isRecord(fiscal_config)) {
    guarded('fiscal config', () => applyCloudFiscalConfig(tx, vault, fiscal_config))
  }
  guarded('ticket template', () => applyTicketTemplate(tx, snapshot.ticket_template))
  guarded('environment', () => applyEnvironment(tx, snapshot))
  const logo = textOf(snapshot.logo_base64)
  if (logo.trim()) change('restaurant_logo_base64', logo)
  const { pos_theme_from_logo, pos_theme_color } = fieldsOf(snapshot.settings)
  const color = textOf(pos_theme_color).trim()
  if (textOf(pos_theme_from_logo) === '1' && /^#[0-9a-f]{6}$/i.test(color)) {
    change('appearance.primaryColor', color)
  }
  if (isRecord(snapshot.idle_config)) applyIdleScreen(tx, snapshot.idle_config, change)
  const critical = textOf(snapshot.critical_version)
  if (critical) change('update.critical_version', critical)
  return changed
}

/** An empty template brings the standard one back; a snapshot without any changes nothing. */
function applyTicketTemplate(tx: Tx, template: unknown) {
  if (typeof template === 'string' && template.trim()) changeSetting(tx, 'ticket.template', template)
  else if (template === null || typeof template === 'string') {
    tx.prepare("DELETE FROM settings WHERE key = 'ticket.template'").run()
  }
}

function applyEnvironment(tx: Tx, { app_env, fdm_sdk_servers }: Fields) {
  if (app_env !== 'dev' && app_env !== 'prod') return
  const servers = app_env === 'dev' && Array.isArray(fdm_sdk_servers) ? fdm_sdk_servers : []
  changeSetting(tx, 'cloud.app_env', app_env)
  changeSetting(
    tx,
    'cloud.fdm_sdk_servers',
    servers.filter((server) => typeof server === 'string' && /^https:\/\//i.test(server)),
  )
}

function applyIdleScreen(tx: Tx, idle: Fields, change: (key: string, value: Value) => void) {
  const media = oneOf(idle.media_type, [...IDLE_MEDIA, ''], '')
  const source = textOf(idle.media_src)
  const version = textOf(idle.media_version)
  const interval = Number(idle.gallery_interval)
  const timeout = Number(idle.timeout_minutes)
  change('pos.idle_enabled', idle.enabled !== false)
  if (media) change('pos.idle_media_type', media)
  // The same film, which lies here already.
  const isHere =
    readSetting(tx, 'pos.idle_video_url') === source && readSetting(tx, 'pos.idle_video_version') === version
  if (media !== 'video' || !isHere) change('pos.idle_media_base64', source)
  change('pos.idle_gallery', Array.isArray(idle.gallery) ? idle.gallery : [])
  if (interval > 0) change('pos.idle_gallery_interval', interval)
  change('pos.idle_video_url', media === 'video' ? source : '')
  change('pos.idle_video_version', version)
  if (timeout > 0) change('pos.inactivity_timeout_minutes', timeout)
  change('pos.inactivity_logout', !!idle.logout)
}

/** Exactly the listed modules are on afterwards. Answers whether that changed anything. */
export function applyModules(tx: Tx, modules: unknown): boolean {
  if (!Array.isArray(modules)) return false
  const wanted = new Set(modules.map(textOf).filter(Boolean))
  const enabled = new Set(
    tx
      .prepare<{ key: string }>('SELECT key FROM feature_flags WHERE enabled = 1')
      .all()
      .map(({ key }) => key),
  )
  const changed = [...new Set([...wanted, ...enabled])].filter((key) => wanted.has(key) !== enabled.has(key))
  const set = tx.prepare(
    `INSERT INTO feature_flags (key, enabled) VALUES (?, ?)
     ON CONFLICT(key) DO UPDATE SET enabled = excluded.enabled, updated_at = datetime('now')`,
  )
  for (const key of changed) set.run(key, Number(wanted.has(key)))
  return changed.length > 0
}

export function applyCompany(tx: Tx, { company }: Fields) {
  const { business_name, business_type } = fieldsOf(company)
  if (textOf(business_name)) {
    keepSetting(tx, 'cloud.company_name', textOf(business_name))
    // The name on the login page and the kitchen display.
    keepSetting(tx, 'company_name', textOf(business_name))
  }
  if (textOf(business_type)) keepSetting(tx, 'business_type', textOf(business_type))
}

/** Whose this till is, and how far it has followed: what it left out of a pull comes again with the next one. */
export function noteReceived(
  { clock, cloud }: Till,
  tx: Tx,
  { server_time, company }: Fields,
  tookAll: boolean,
) {
  if (tookAll) keepSetting(tx, 'cloud.last_sync_at', textOf(server_time) || isoStamp(clock.now()))
  const { id } = fieldsOf(company)
  if (!textOf(id)) return
  // Before the company is noted: from then on a token needs to be known as its own.
  noteLinked(tx, cloud.token())
  keepSetting(tx, 'cloud.company_id', textOf(id))
}
