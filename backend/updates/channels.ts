/*
 * Builds the channels through which a screen follows and steers updates. Each handler passes the
 * one shared `updates` object to its service, so checking, progress, settings and installing all
 * work on the same state.
 */
import { checkForScreen } from '@zoltpos/updates/check'
import { progressNow, setUpdateConfig, type UpdateConfigPatch, updateConfig } from '@zoltpos/updates/config'
import { setSplashLabels } from '@zoltpos/updates/splash'
import { installNow } from '@zoltpos/updates/updater'
import { reportedVersion, type Updates } from '@zoltpos/updates/updates'

export const updateChannels = (updates: Updates) => ({
  'update:get-version': () => ({
    version: reportedVersion(updates),
    appVersion: updates.platform.appVersion,
  }),
  'update:check': () => checkForScreen(updates),
  'update:progress': () => progressNow(updates),
  'update:config:get': () => updateConfig(updates),
  'update:config:set': (patch: UpdateConfigPatch) => setUpdateConfig(updates, patch),
  'update:splash-labels': (labels: Record<string, string | undefined>) => {
    // Labels may be undefined, one by one; which of them take effect is left to `setSplashLabels`.
    setSplashLabels(updates, labels)
    return { ok: true }
  },
  'update:install-now': () => installNow(updates),
})
