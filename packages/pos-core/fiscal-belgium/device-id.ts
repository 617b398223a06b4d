import { fieldsOf } from '../common/fields'
import type { IntakeSource } from '../common/intake'

// The Belgian fiscal module records with every order from which device it came. These ids must never change.
const SELF_ORDER = 'https://self.zoltpos.example'
const ONLINE_ORDER = 'https://order.zoltpos.example'
const PLATFORMS = new Map([
  ['ubereats', 'https://www.ubereats.com'],
  ['deliveroo', 'https://www.deliveroo.com'],
  ['takeaway', 'https://www.takeaway.com'],
])

interface DeviceOrigin {
  source: string
  platform?: string | null
  kiosk?: string | null
  /** A paired phone: its own id, else the one it got at pairing. */
  hardwareId?: unknown
  pairingId?: string | null
}

/** Printable ASCII, at most 100 characters; null when nothing is left. */
export function fdmDeviceId(text: unknown): string | null {
  if (typeof text !== 'string') return null
  const clean = text
    .replace(/\s+/g, ' ')
    .replace(/[^\x20-\x7e]/g, '')
    .trim()
    .slice(0, 100)
  return clean || null
}

export function phoneHardwareId(text: unknown): string | null {
  const id = typeof text === 'string' ? text.trim() : ''
  return /^[A-Za-z0-9._:-]{4,64}$/.test(id) ? id : null
}

export function originDeviceId({
  source,
  platform,
  kiosk,
  hardwareId,
  pairingId,
}: DeviceOrigin): string | null {
  if (source === 'self') return SELF_ORDER
  if (source === 'online') return ONLINE_ORDER
  if (source === 'delivery' && platform) {
    return PLATFORMS.get(platform.toLowerCase()) ?? fdmDeviceId(`DELIVERY-${platform.toUpperCase()}`)
  }
  if (source === 'kiosk' && /^\d{1,4}$/.test(kiosk ?? '')) return `KIOSK-${kiosk}`
  if (source === 'phone') {
    return phoneHardwareId(hardwareId) ?? (pairingId ? fdmDeviceId(`PHONE-${pairingId}`) : null)
  }
  return null
}

/** Where an order came from, by the id that was recorded with it. */
export function originSource(deviceId: string | null): IntakeSource | 'phone' | null {
  if (!deviceId) return null
  if (deviceId === SELF_ORDER) return 'self'
  if (deviceId === ONLINE_ORDER) return 'online'
  if (/^KIOSK-\d+$/.test(deviceId)) return 'kiosk'
  return deviceId.startsWith('DELIVERY-') || [...PLATFORMS.values()].includes(deviceId) ? 'delivery' : 'phone'
}

/** Its guest agreed to the price elsewhere, and may have paid it there. */
export const isPricedElsewhere = (deviceId: string | null | undefined): boolean =>
  ['kiosk', 'online', 'delivery'].includes(originSource(deviceId ?? null) ?? '')

/** For what a screen sends: it can't claim to be a phone. */
export function originFromRenderer(origin: unknown): string | null {
  const { source, platform, kiosk } = fieldsOf(origin)
  if (source === 'self' || source === 'online') return originDeviceId({ source })
  if (source === 'delivery' && typeof platform === 'string') return originDeviceId({ source, platform })
  if (source === 'kiosk' && (typeof kiosk === 'string' || typeof kiosk === 'number')) {
    return originDeviceId({ source, kiosk: String(kiosk) })
  }
  return null
}
