/*
 * Maps channel names to functions that work on one till: reading and writing settings, feature
 * flags, the register number, the activity log and the local reset, which is handed on whole. A
 * write to a setting passes a refusal check, is stored, and then sets off whatever syncing its key
 * calls for. The order inside that write matters, because one step compares with the old value.
 */
import { beginAnew } from '@zoltpos/cloud-sync/line/question'
import { flushOutbound } from '@zoltpos/cloud-sync/send/outbound'
import { isSyncableSetting } from '@zoltpos/cloud-sync/shop/syncable-settings'
import { type Activity, logActivity } from '@zoltpos/local-db/activity'
import { isSecretSetting } from '@zoltpos/local-db/settings'
import { isSealed } from '@zoltpos/local-db/vault'
import { isoStamp } from '@zoltpos/pos-core/time'
import type { Till } from '@zoltpos/till/till'
import { jobRuns, readDeviceMode } from '../start/jobs'
import { type Pending, type ResetActs, resetLocal } from './reset-local'

/**
 * Reading and writing both consult this set, so a key listed here goes through the secret store in
 * both directions.
 */
const SEALED = new Set(['pos_token'])

interface Flag {
  key: string
  enabled: number
}

interface ActivityCall extends Omit<Activity, 'staff_id' | 'entity_id'> {
  staffId?: string | null
  entityId?: string | null
}

export const settingsChannels = (till: Till, reset: ResetActs) => ({
  'db:settings:get': (key: string) => shownSetting(till, key),
  'db:settings:set': (key: string, value: string) => setSetting(till, key, value),
  'flags:list': () => till.db.prepare<Flag>('SELECT key, enabled FROM feature_flags').all(),
  'flags:set': (key: string, enabled: unknown) => setFlags(till, [{ key, enabled }]),
  'flags:set-bulk': (flags: { key: string; enabled: unknown }[]) => setFlags(till, flags),
  'pos:register-number:get': () => ({
    registerNumber: wholeNumber(till.settings.get('register_number')),
    override: till.settings.flag('register_number_override'),
  }),
  'db:reset-local': (letGo?: Pending) => resetLocal(till, reset, letGo),
  'activity:log': (call: ActivityCall) => {
    if (!call?.action) return { ok: false }
    // The spread goes first, so the snake_case ids are taken from the camelCase ones.
    logActivity(till, { ...call, staff_id: call.staffId, entity_id: call.entityId })
    return { ok: true }
  },
})

function shownSetting({ settings }: Till, key: string): string | null {
  if (SEALED.has(key)) return settings.secret(key)
  const value = settings.get(key)
  // Where the system has no key store they lie open, and no screen needs them.
  return isSecretSetting(key) && !isSealed(value) ? null : value
}

function setSetting(till: Till, key: string, value: string) {
  // The Belgian module's settings change only through its own checks.
  if (String(key).startsWith('fdm.')) return { ok: false, reason: 'fdm_protected' } as const
  // Must run before the new token is stored, since it compares with the old one; storing the same
  // token again starts nothing anew.
  if (key === 'pos_token' && value !== till.settings.secret(key)) beginAnew(till)
  if (SEALED.has(key)) till.settings.setSecret(key, value)
  else till.settings.set(key, value)
  if (isSyncableSetting(key) && jobRuns('posSettingsSync', readDeviceMode(till.settings)))
    till.cloud.flush('settings')
  if (key === 'pos_token' || key === 'cloud.company_id') till.peers.checkKey()
  // Once it is known whose it is. What was refused with the old one rests for up to an hour.
  if (key === 'pos_token') void till.cloud.checkNetwork().then(() => flushOutbound(till, true))
  return { ok: true } as const
}

/**
 * All flags of a call share one transaction and one timestamp. Truthiness decides: 0, null and ''
 * are stored as 0, everything else as 1.
 */
function setFlags({ db, clock }: Till, flags: { key: string; enabled: unknown }[]) {
  const now = isoStamp(clock.now())
  db.write((tx) => {
    const set = tx.prepare(
      `INSERT INTO feature_flags (key, enabled, updated_at) VALUES (?, ?, ?)
       ON CONFLICT(key) DO UPDATE SET enabled = excluded.enabled, updated_at = excluded.updated_at`,
    )
    for (const { key, enabled } of flags) set.run(key, enabled ? 1 : 0, now)
  })
  return { ok: true } as const
}

function wholeNumber(text: string | null) {
  // Null becomes '', which parses to NaN and so to null; '07' gives 7.
  const value = Number.parseInt(text ?? '', 10)
  return Number.isFinite(value) ? value : null
}
