/*
 * Settles which line of releases an installation follows and how it presents itself in a user
 * agent. The channel is read from the environment or the app's `package.json`, and narrowed to a
 * known one. Platform and architecture go through lookup tables with a fallback, so an unlisted
 * system still gets a tag.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { fieldsOf, oneOf, textOf } from '@zoltpos/pos-core/fields'

/** The fiscal builds for Belgium and Italy have releases of their own; installers never cross over. */
export type BuildChannel = 'general' | 'be' | 'it'

/**
 * Has to list the same names as `BuildChannel`: one that is missing here is read as `general`.
 */
const CHANNELS = ['general', 'be', 'it'] as const

export const asBuildChannel = (name: unknown): BuildChannel => oneOf(name, CHANNELS, 'general')

/**
 * The environment wins unless it is blank. " BE " gives `be`; an unknown name such as "fr" gives
 * `general` without a look at the manifest.
 */
export function buildChannel(env: NodeJS.ProcessEnv, appDir: string): BuildChannel {
  const named = (env.ZOLT_UPDATE_CHANNEL ?? '').trim() || textOf(manifestOf(appDir).zoltUpdateChannel)
  return asBuildChannel(named.toLowerCase())
}

/**
 * A missing or malformed `package.json` counts as one without fields, so the channel becomes
 * `general` instead of the call failing.
 */
function manifestOf(appDir: string) {
  try {
    return fieldsOf(JSON.parse(readFileSync(join(appDir, 'package.json'), 'utf8')))
  } catch {
    return {}
  }
}

/** The project of a build channel on the update server. */
export const channelSlug = (slug: string, channel: BuildChannel) =>
  channel === 'general' ? slug : `${slug}-${channel}`

export interface ProductVariant {
  product: string
  appId: string
  filePrefix: string
}

/** The editions that are installed and updated the same way. */
export const PRODUCT_VARIANTS = {
  zoltpos: { product: 'ZoltPos', appId: 'example.zoltpos.till', filePrefix: 'ZoltPOS' },
  kiosk: { product: 'ZoltPOS Kiosk', appId: 'example.zoltpos.kiosk', filePrefix: 'ZoltPOS-Kiosk' },
  selfcheckout: {
    product: 'ZoltPOS Self Checkout',
    appId: 'example.zoltpos.selfcheckout',
    filePrefix: 'ZoltPOS-SelfCheckout',
  },
  attendant: {
    product: 'ZoltPOS Attendant',
    appId: 'example.zoltpos.attendant',
    filePrefix: 'ZoltPOS-Attendant',
  },
} as const satisfies Record<string, ProductVariant>

const OS_TAGS: Partial<Record<NodeJS.Platform, string>> = {
  win32: 'windows',
  darwin: 'macos',
  linux: 'linux',
  android: 'android',
}
const ARCH_TAGS: Record<string, string> = { x64: 'x86_64', ia32: 'x86', arm64: 'arm64', arm: 'armv7' }

export const osTag = (platform: NodeJS.Platform) => OS_TAGS[platform] ?? 'other'
export const archTag = (arch: string) => ARCH_TAGS[arch] ?? 'universal'

/**
 * An empty version on `win32` and `x64` gives `ZoltPos/0.0.0 (windows; x86_64)`.
 */
export const userAgent = (version: string, platform: NodeJS.Platform, arch: string) =>
  `ZoltPos/${version || '0.0.0'} (${osTag(platform)}; ${archTag(arch)})`
