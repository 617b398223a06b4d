/*
 * Keeps the phone_devices table, from pairing to every later request of a phone. A phone is added
 * without access, somebody resolves it, and phonePairingState then hands it the token that
 * phoneAuth looks for in the x-phone-token header. The row's status is the lock: a revoked phone
 * keeps its token, but the lookup no longer finds it from the next request on.
 */
import { randomBytes, randomUUID } from 'node:crypto'
import { insertRow } from '@zoltpos/local-db/insert'
import type { Db, Store } from '@zoltpos/local-db/store'
import { originDeviceId, phoneHardwareId } from '@zoltpos/pos-core/fiscal-belgium/device-id'
import type { WebAsk } from '../web/routes'

// Phones that were paired over the shop's own network. Each has a token that works once somebody at the till has
// approved it.

const STATUS = { approve: 'approved', reject: 'rejected', revoke: 'revoked' } as const

export interface PhoneDevice {
  id: string
  device_name: string | null
  status: string
  created_at: string
  resolved_at: string | null
  last_seen_at: string | null
}

/** All of them: one that isn't listed could never be locked out. */
export const listPhoneDevices = (db: Db): PhoneDevice[] =>
  db
    .prepare<PhoneDevice>(
      `SELECT id, device_name, status, created_at, resolved_at, last_seen_at FROM phone_devices
       WHERE status IN ('pending', 'approved') ORDER BY created_at DESC, rowid DESC`,
    )
    .all()

/**
 * Any status counts, revoked ones too: it tells where a phone was paired, not whether it may come
 * in.
 */
export const isLocalPhone = (db: Db, id: string): boolean =>
  db.prepare('SELECT 1 FROM phone_devices WHERE id = ?').get(id) !== undefined

export function resolvePhoneDevice(db: Store, id: string, action: string) {
  // hasOwn keeps inherited names such as 'constructor' from being taken for an action.
  const status = Object.hasOwn(STATUS, action) ? STATUS[action as keyof typeof STATUS] : null
  if (!status) return { ok: false } as const
  const { changes } = db.write((tx) =>
    tx
      .prepare("UPDATE phone_devices SET status = ?, resolved_at = datetime('now') WHERE id = ?")
      .run(status, id),
  )
  // While the back office is away, the phones that paired with it can't be locked out here.
  return changes > 0 ? ({ ok: true, status } as const) : ({ ok: false } as const)
}

export function addPhoneDevice(
  db: Store,
  phone: { code: string; name: string; hardwareId: unknown },
): string {
  // This id goes back to the caller, never the token. The insert names no status, and the row
  // starts as pending.
  const id = randomUUID()
  db.write((tx) =>
    insertRow(tx, 'phone_devices', {
      id,
      token: randomBytes(24).toString('hex'),
      pair_code: phone.code,
      device_name: phone.name,
      hardware_id: phoneHardwareId(phone.hardwareId),
    }),
  )
  return id
}

/** Only an approved phone learns its token. */
export function phonePairingState(db: Db, id: string): { status: string; token: string | null } | null {
  const phone = db
    .prepare<{ status: string; token: string }>('SELECT status, token FROM phone_devices WHERE id = ?')
    .get(id)
  // Null means an unknown id, while a phone that is waiting or locked out gets its status with a
  // null token.
  return phone ? { status: phone.status, token: phone.status === 'approved' ? phone.token : null } : null
}

export interface KnownPhone {
  deviceId: string
  /** As the Belgian fiscal module knows it. */
  fdmDeviceId: string | null
}

function approvedPhone(db: Db, ask: Pick<WebAsk, 'header'>) {
  const token = ask.header('x-phone-token')
  // Spares the query for missing or stub tokens; issued ones have 48 characters, 24 bytes in hex.
  if (!token || token.length < 16) return undefined
  return db
    .prepare<{ id: string; hardware_id: string | null }>(
      "SELECT id, hardware_id FROM phone_devices WHERE token = ? AND status = 'approved'",
    )
    .get(token)
}

/**
 * Only reads. phoneAuth does the same lookup but also records the visit.
 */
export const isPhone = (db: Db, ask: Pick<WebAsk, 'header'>): boolean => approvedPhone(db, ask) !== undefined

export function phoneAuth(db: Store, ask: Pick<WebAsk, 'header'>): KnownPhone | null {
  const phone = approvedPhone(db, ask)
  if (!phone) return null
  // A hardware id that is already stored wins over the header, so a phone can't change its
  // identity later; the header only fills a gap.
  const hardwareId = phone.hardware_id || phoneHardwareId(ask.header('x-phone-hardware-id'))
  db.write((tx) =>
    tx
      .prepare("UPDATE phone_devices SET last_seen_at = datetime('now'), hardware_id = ? WHERE id = ?")
      .run(hardwareId, phone.id),
  )
  return {
    deviceId: phone.id,
    fdmDeviceId: originDeviceId({ source: 'phone', hardwareId, pairingId: phone.id }),
  }
}
