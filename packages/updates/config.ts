/*
 * Gathers the update settings and the updater's state into one answer, and takes changes to those
 * settings. Reading and writing meet only in the `update.*` settings, where a value that is
 * missing or unknown falls back to a default on reading. What is staged and what was told last is
 * only read here.
 */
import type { UpdateProgress } from '@zoltpos/pos-core/events'
import { fieldsOf } from '@zoltpos/pos-core/fields'
import { DEFAULT_WINDOW, parseHM } from './policy'
import { stagedUpdate, wasAbandoned } from './staged'
import { applyMode, modeNow } from './updater'
import { reportedVersion, type Updates } from './updates'

export const updateConfig = (updates: Updates) => {
  const { settings, channel } = updates
  const staged = stagedUpdate(updates)
  return {
    autoEnabled: settings.get('update.auto_enabled') !== '0',
    applyMode: applyMode(updates),
    windowStart: settings.text('update.window_start', DEFAULT_WINDOW.start),
    windowEnd: settings.text('update.window_end', DEFAULT_WINDOW.end),
    channel: settings.get('update.channel') === 'all' ? 'all' : 'stable',
    updateChannel: channel,
    currentVersion: reportedVersion(updates),
    lastCheck: settings.get('update.last_check'),
    lastKnownVersion: settings.get('update.last_known_version'),
    stagedVersion: staged?.version ?? null,
    /** Whether what is ready, or has failed, goes on without anybody. */
    goesOn:
      modeNow(updates) !== 'manual' &&
      (staged !== null || !wasAbandoned(updates, settings.text('update.last_known_version'))),
  }
}

export interface UpdateConfigPatch {
  autoEnabled?: boolean
  applyMode?: string
  windowStart?: string
  windowEnd?: string
  channel?: string
}

/** Takes what is valid and leaves the rest as it was. */
export function setUpdateConfig({ settings }: Updates, patch: UpdateConfigPatch) {
  // The declared types prove nothing about what arrives at run time, so each field is tested on
  // its own. A bad one is skipped without an error, and the answer is ok all the same.
  const { autoEnabled, applyMode, windowStart, windowEnd, channel } = fieldsOf(patch)
  if (autoEnabled !== undefined) settings.set('update.auto_enabled', Boolean(autoEnabled))
  if (['seamless', 'night', 'manual'].includes(applyMode as string))
    settings.set('update.apply_mode', applyMode as string)
  // `parseHM` only judges here: the text is stored as it came, so ' 7:05 ' keeps its spaces, while
  // '24:00' leaves the old time standing.
  if (parseHM(windowStart) !== null) settings.set('update.window_start', windowStart as string)
  if (parseHM(windowEnd) !== null) settings.set('update.window_end', windowEnd as string)
  if (channel === 'stable' || channel === 'all') settings.set('update.channel', channel)
  return { ok: true } as const
}

/** A screen that opens after a restart hears of what waits, though nothing has happened yet. */
export function progressNow(updates: Updates): UpdateProgress {
  const last = updates.news.last()
  // Only an idle updater is asked for a staged file; a running download or a failure must not be
  // hidden behind 'ready'.
  const staged = last.phase === 'idle' ? stagedUpdate(updates) : null
  return staged ? { phase: 'ready', version: staged.version, percent: 100 } : last
}
