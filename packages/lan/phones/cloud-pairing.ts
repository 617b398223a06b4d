/*
 * Pairs phones through the back office: asks for a pair code, lists the phones it knows, and
 * approves or revokes one. Each function makes a single request and counts it as done only if both
 * the HTTP answer and the ok field in its JSON say so. Otherwise the caller gets null, an empty
 * list or ok: false.
 */
import { fieldsOf, itemsOf, numberOr, textOf, textOrNull } from '@zoltpos/pos-core/fields'
import type { Till } from '@zoltpos/till/till'
import type { PhoneDevice } from './devices'
import type { PairingOffer } from './pairing'

// While the back office answers, phones pair with it: they then work outside the shop's network too.

type Asking = Pick<Till, 'cloud' | 'clock'>

export async function phoneCloudStartPairing({ cloud, clock }: Asking): Promise<PairingOffer | null> {
  const answer = await cloud.request({ method: 'POST', path: '/api/pos/phone/pair-code' })
  const { ok, code, expires_in } = fieldsOf(answer.json)
  if (!answer.ok || ok !== true || !textOf(code)) return null
  // The answer counts in seconds and the offer in milliseconds: 600, also the fallback, puts the
  // end 600,000 ms from now.
  const expires_at = clock.now() + numberOr(expires_in, 600) * 1000
  return { code: textOf(code), expires_at, url: cloud.base() }
}

export async function phoneCloudDevices({ cloud }: Asking): Promise<PhoneDevice[]> {
  const answer = await cloud.request({ path: '/api/pos/phone/devices' })
  const { ok, devices } = fieldsOf(answer.json)
  if (!answer.ok || ok !== true) return []
  return (itemsOf(devices) ?? []).map((device) => ({
    id: textOf(device.id),
    device_name: textOrNull(device.device_name),
    status: textOf(device.status),
    created_at: textOf(device.created_at),
    resolved_at: null,
    last_seen_at: textOrNull(device.last_seen_at),
  }))
}

export async function phoneCloudResolve({ cloud }: Asking, id: string, action: string) {
  // Whatever isn't 'approve' revokes, 'reject' included.
  const approve = action === 'approve'
  const path = `/api/pos/phone/devices/${encodeURIComponent(id)}/${approve ? 'approve' : 'revoke'}`
  const answer = await cloud.request({ method: 'POST', path })
  const ok = answer.ok && fieldsOf(answer.json).ok === true
  // status names what was asked for even when it failed, so ok has to be read first.
  return { ok, status: approve ? 'approved' : 'revoked' }
}
