import { isNewer } from '@zoltpos/pos-core/versions'
import type { Till } from '@zoltpos/till/till'
import { archTag, type BuildChannel, channelSlug, osTag, type ProductVariant, userAgent } from './build'
import type { Line } from './download'
import type { UpdatePlatform } from './platform'
import { createNews } from './progress'
import type { ReleaseKeys } from './release'
import type { SplashLabels } from './splash'

export interface UpdateOptions {
  platform: UpdatePlatform
  /** Address of the update server, up to `/api`. */
  api: string
  /** The general build's project there. */
  slug: string
  channel: BuildChannel
  variant: ProductVariant
  keys: ReleaseKeys
  localAddress?(): string | null
}

type Parts = Pick<Till, 'db' | 'settings' | 'clock' | 'events' | 'log'>

/** One till's updater: what it works with, and what it remembers while it runs. */
export interface Updates extends Parts, UpdateOptions {
  news: ReturnType<typeof createNews>
  splash: { labels: SplashLabels; lang: string }
  installing: boolean
  /** The download that is under way. */
  staging: Promise<boolean> | null
  checkedAt: number
  handedOverAt: number
}

export const createUpdates = (parts: Parts, options: UpdateOptions): Updates => ({
  db: parts.db,
  settings: parts.settings,
  clock: parts.clock,
  events: parts.events,
  log: parts.log,
  ...options,
  news: createNews(parts.events),
  splash: { labels: {}, lang: '' },
  installing: false,
  staging: null,
  checkedAt: Number.NEGATIVE_INFINITY,
  handedOverAt: Number.NEGATIVE_INFINITY,
})

/** The version that this till names as its own: the application's, unless a setting says otherwise. */
export const reportedVersion = ({ settings, platform }: Pick<Updates, 'settings' | 'platform'>) =>
  settings.text('update.current_version').trim() || platform.appVersion || '1.0.0'

/** A setting may name an old version for ever; what runs already must not be installed again for that. */
export const isNews = (updates: Updates, version: string) =>
  isNewer(version, reportedVersion(updates)) && isNewer(version, updates.platform.appVersion)

export const lineOf = ({ platform, localAddress }: Updates): Line => ({
  userAgent: userAgent(platform.appVersion, platform.os, platform.arch),
  localAddress: localAddress?.(),
})

const project = ({ api, slug, channel }: Updates) => `${api}/projects/${channelSlug(slug, channel)}`

export function checkUrl(updates: Updates): string {
  const { platform, channel, settings } = updates
  const previews = channel !== 'be' && settings.get('update.channel') === 'all'
  return (
    `${project(updates)}/check?current=${encodeURIComponent(reportedVersion(updates))}` +
    `&os=${osTag(platform.os)}&arch=${archTag(platform.arch)}&channel=${previews ? 'all' : 'stable'}`
  )
}

export const versionUrl = (updates: Updates, version: string) =>
  `${project(updates)}/versions/${encodeURIComponent(version)}`
