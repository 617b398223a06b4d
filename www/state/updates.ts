/*
 * Puts the outcome of an update into words, remembers which version's news was dismissed, and
 * formats sizes and remaining times. An install answer becomes a success, a wait or a failure, and
 * failures get their text from the code in the answer. The dismissed version lives in
 * localStorage, and the till carries on without it when storage throws.
 */
import { api } from '../shell/api'
import type { TextKey } from '../shell/i18n/keys'
import { type Translate, translator } from '../shell/i18n/translator'

const UPDATE_INSTALL_ERRORS = [
  'no_versions',
  'no_update',
  'download_failed',
  'artifact_missing',
  'already_installing',
  'sha256_mismatch',
  'release_signature_missing',
  'release_signature_invalid',
  'web_update_failed',
] as const

/**
 * A code outside the list, or none at all, gets the general failure text.
 */
export function updateErrorKey(code: unknown): TextKey {
  const known = UPDATE_INSTALL_ERRORS.find((error) => error === code)
  return known ? `update.install_err.${known}` : 'update.install_failed'
}

export const updateErrorText = (code: unknown) => translator.t(updateErrorKey(code))

/** How "install now" went, in words. A guest who came first is no failure: the update goes on waiting. */
export async function installUpdate(): Promise<{ ok: boolean; waits?: boolean; text: string }> {
  // A rejected call becomes an ordinary refusal, its message looked up like any other code.
  const answer: { ok: boolean; message?: string } | null = await api
    .invoke('update:install-now')
    .catch((error) => ({ ok: false, message: error?.message }))
  if (answer?.ok) return { ok: true, text: translator.t('update.installing') }
  // Has to come before the error lookup, which doesn't know this code and would call it a failure.
  if (answer?.message === 'till_busy') return { ok: false, waits: true, text: translator.t('update.put_off') }
  return { ok: false, text: updateErrorText(answer?.message) }
}

const DISMISSED_KEY = 'update.dismissed_version'

/** The version whose news somebody put away. */
export function readDismissedUpdateVersion(): string {
  try {
    return localStorage.getItem(DISMISSED_KEY) ?? ''
  } catch {
    return ''
  }
}

export function writeDismissedUpdateVersion(version: string) {
  try {
    localStorage.setItem(DISMISSED_KEY, version)
  } catch {
    // It comes back with the next start.
  }
}

const KIB = 1024
const MIB = KIB * KIB

export function formatByteSize(bytes: number | null | undefined, t: Translate): string {
  if (!bytes || bytes < 0) return '—'
  // 1,572,864 bytes give 1.5 in the larger unit; 1,536 bytes are below it and round to 2.
  return bytes >= MIB
    ? t('update.unit_mb', { n: (bytes / MIB).toFixed(1) })
    : t('update.unit_kb', { n: Math.round(bytes / KIB) })
}

export function formatEta(seconds: number | null | undefined, t: Translate): string {
  if (typeof seconds !== 'number' || !Number.isFinite(seconds)) return ''
  // 0.2 s shows as 1, never as 0; 90 s is 1.5 minutes and rounds to 2.
  return seconds < 60
    ? t('update.eta_s', { n: Math.max(1, Math.round(seconds)) })
    : t('update.eta_min', { n: Math.round(seconds / 60) })
}
