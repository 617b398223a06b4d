import { createHash } from 'node:crypto'
import { readSetting, type Settings } from '@zoltpos/local-db/settings'
import type { Db } from '@zoltpos/local-db/store'

/** Of several tills with one POS id, the main one reports for all; the others are its terminals. */
export type Role = 'pos' | 'terminal' | ''

const isRole = (text: string | undefined): text is 'pos' | 'terminal' => text === 'pos' || text === 'terminal'

const trimmed = (db: Db, key: string) => readSetting(db, key)?.trim() ?? ''

export const posIdOf = (db: Db): string => trimmed(db, 'fdm.posId').toUpperCase()

/** A till whose profile was cleared keeps its part as long as it keeps its POS id. */
export function profileKind(db: Db): Role {
  const posId = posIdOf(db)
  if (trimmed(db, 'fdm.profile_id')) {
    const kind = trimmed(db, 'fdm.profile_kind')
    return isRole(kind) ? kind : ''
  }
  const [role, of] = trimmed(db, 'fdm.role_memo').split('|')
  return posId && of === posId && isRole(role) ? role : ''
}

/** Notes the part of a till that has a profile, for `profileKind` to go by once that is cleared. */
export function rememberRole({ db, settings }: { db: Db; settings: Pick<Settings, 'text' | 'set'> }) {
  if (!trimmed(db, 'fdm.profile_id')) return
  const role = profileKind(db)
  const posId = posIdOf(db)
  const memo = role && posId ? `${role}|${posId}` : ''
  if (settings.text('fdm.role_memo') !== memo) settings.set('fdm.role_memo', memo)
}

export const isTerminal = (db: Db): boolean => profileKind(db) === 'terminal'
export const isMainPos = (db: Db): boolean => profileKind(db) === 'pos'

/** Every till of a POS id finds the same period for a day without asking the others. */
export function sharedPeriodId(posId: string, date: string): string {
  const digest = createHash('sha256')
    .update(`zoltpos-fdm-period|${posId.trim().toUpperCase()}|${date}`)
    .digest()
  digest[6] = (digest[6]! & 0x0f) | 0x40
  digest[8] = (digest[8]! & 0x3f) | 0x80
  return digest.toString('hex', 0, 16).replace(/^(.{8})(.{4})(.{4})(.{4})(.{12})$/, '$1-$2-$3-$4-$5')
}
