/*
 * Reads the idle settings as text and turns them into a complete IdleConfig, and that into the
 * message for the customer's screen. readIdleConfig fetches, idleConfig decides without calling
 * the api, and veillePayload renames the fields. A missing or unusable setting ends in a default
 * or in null.
 */
import type { CustomerDisplayState } from '@zoltpos/pos-core/customer-display'
import { api } from '../shell/api'

export interface IdleConfig {
  enabled: boolean
  timeoutMs: number
  /** Whoever left the till is logged out. */
  logout: boolean
  mediaType: 'logo' | 'image' | 'video' | 'gallery'
  media: string | null
  gallery: string[]
  galleryIntervalMs: number
  brandName: string
  logo: string | null
}

/**
 * Values takes its keys from this list, so idleConfig can't read a setting that isn't fetched.
 */
const KEYS = [
  'pos.idle_enabled',
  'pos.inactivity_timeout_minutes',
  'pos.inactivity_logout',
  'pos.idle_media_type',
  'pos.idle_media_base64',
  'pos.idle_gallery',
  'pos.idle_gallery_interval',
  'onboarding_completed',
  'restaurant_name',
  'cloud.company_name',
  'restaurant_logo_base64',
  'company.logo_base64',
] as const

type Values = { [Key in (typeof KEYS)[number]]?: string | null }

/** A timer can't wait longer than this; it would ring at once. */
const LONGEST_MS = 2 ** 31 - 1

export async function readIdleConfig(): Promise<IdleConfig> {
  // A setting that can't be read counts as null and costs only its own default. Promise.all keeps
  // the order of KEYS, on which the matching by position rests.
  const values = await Promise.all(KEYS.map((key) => api.getSetting(key).catch(() => null)))
  return idleConfig(Object.fromEntries(KEYS.map((key, at) => [key, values[at]])))
}

export function idleConfig(values: Values): IdleConfig {
  const type = values['pos.idle_media_type']
  const minutes = wholeNumber(values['pos.inactivity_timeout_minutes'], 2, 1)
  // The shop's own name counts only once the set-up is completed; before that, or when it is
  // blank, the company's name follows.
  const shopName = values.onboarding_completed === '1' && values.restaurant_name?.trim()
  return {
    enabled: values['pos.idle_enabled'] !== '0',
    timeoutMs: Math.min(minutes * 60_000, LONGEST_MS),
    logout: values['pos.inactivity_logout'] !== '0',
    mediaType: type === 'image' || type === 'video' || type === 'gallery' ? type : 'logo',
    media: filled(values['pos.idle_media_base64']),
    gallery: parseGallery(values['pos.idle_gallery']),
    galleryIntervalMs: wholeNumber(values['pos.idle_gallery_interval'], 6, 2) * 1000,
    brandName: shopName || values['cloud.company_name']?.trim() || 'ZoltPOS',
    logo: filled(values.restaurant_logo_base64) ?? filled(values['company.logo_base64']),
  }
}

/**
 * Trims only for the test; the text comes back as it was.
 */
const filled = (text: string | null | undefined) => (text?.trim() ? text : null)

/**
 * Zero counts as absent, as does what isn't a number, while a negative one is raised to the least.
 * With 2 and 1, '0' gives 2 and '-3' gives 1.
 */
const wholeNumber = (text: string | null | undefined, absent: number, least: number) =>
  Math.max(least, Number.parseInt(text ?? '', 10) || absent)

/**
 * Broken JSON or anything but a list gives no images; a blank or non-text entry is dropped and the
 * others stay.
 */
function parseGallery(text: string | null | undefined): string[] {
  try {
    const list: unknown = JSON.parse(text ?? '')
    return Array.isArray(list) ? list.filter((image) => typeof image === 'string' && image.trim()) : []
  } catch {
    return []
  }
}

/** The customer's screen rests with the till. */
export const veillePayload = (config: IdleConfig): Partial<CustomerDisplayState> => ({
  veille: true,
  idle_media_type: config.mediaType,
  idle_media_base64: config.media,
  idle_gallery: config.gallery,
  idle_gallery_interval: config.galleryIntervalMs / 1000,
  business_name: config.brandName,
  ...(config.logo && { logo_base64: config.logo }),
})
