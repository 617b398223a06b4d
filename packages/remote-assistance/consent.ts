/*
 * Keeps the shop's consent to remote assistance in the settings, as '1' or '0', with a notice flag
 * beside it. Setting the switch either way also clears the notice. The migration reads three older
 * settings, derives switch and notice from them, and leaves a marker so that later runs change
 * nothing.
 */
import { type Settings, writeSetting } from '@zoltpos/local-db/settings'
import type { Till } from '@zoltpos/till/till'

export const isRdpEnabled = (settings: Settings) => settings.get('rdp.enabled') === '1'
export const isRdpConsentNoticePending = (settings: Settings) => settings.get('rdp.consent_notice') === '1'

export function setRdpEnabled(settings: Settings, on: boolean) {
  settings.set('rdp.enabled', on)
  dismissRdpConsentNotice(settings)
}

export const dismissRdpConsentNotice = (settings: Settings) => settings.set('rdp.consent_notice', '0')

/** Until 1.3: what 1.1 left, their own answer and whether their server had been installed. */
interface EarlierConsent {
  enabled: string | null
  optin: string | null
  installed: string | null
}

function planRdpConsentMigration({ enabled, optin, installed }: EarlierConsent): {
  enabled: '0' | '1'
  notice: boolean
} {
  const answer = (on: boolean, notice = false) => ({ enabled: on ? '1' : '0', notice }) as const
  // A refusal outweighs an installed server, but not a switch that is on: optin '0' with enabled
  // '1' gives '1', with enabled null gives '0'.
  if (optin === '0') return answer(enabled === '1')
  if (enabled === '1' || enabled === '0') return answer(enabled === '1')
  if (optin === '1') return answer(true)
  return installed === '1' ? answer(true, true) : answer(false)
}

/** Until 1.3: brings that answer over, once. Answers whether the till just learned that nobody agreed. */
export function migrateRdpConsent({ db, settings, log }: Pick<Till, 'db' | 'settings' | 'log'>): {
  refused: boolean
} {
  if (settings.get('rdp.consent_migrated') === '1') return { refused: false }
  const plan = planRdpConsentMigration({
    enabled: settings.get('rdp.enabled'),
    optin: settings.get('rdp_optin'),
    installed: settings.get('rdp.server_installed'),
  })
  // The marker goes through the same tx as the answer, since a marker without its answer would
  // keep the migration from running again.
  db.write((tx) => {
    writeSetting(tx, 'rdp.enabled', plan.enabled)
    if (plan.notice) writeSetting(tx, 'rdp.consent_notice', '1')
    writeSetting(tx, 'rdp.consent_migrated', '1')
  })
  log.info('[zoltweb-rdp] accord accès distant migré :', plan.enabled === '1' ? 'actif' : 'coupé')
  return { refused: plan.enabled === '0' }
}
