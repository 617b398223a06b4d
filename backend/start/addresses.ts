import type { Settings } from '@zoltpos/local-db/settings'

/** Where the back office is: the environment says it first, then the shop's own address, if it has one. */
export const primaryBase = (env: NodeJS.ProcessEnv = process.env, settings?: Settings) =>
  (env.ZOLTPOS_API_URL || settings?.get('cloud.api_url') || 'https://api.zoltpos.example').replace(/\/+$/, '')

/** The update server, up to `/api`. */
export const updateApi = (env: NodeJS.ProcessEnv) =>
  (env.ZOLT_UPDATE_API || 'https://updates.zoltpos.example/api').replace(/\/+$/, '')

export const backupBase = (env: NodeJS.ProcessEnv = process.env) =>
  (env.ZOLTPOS_API_BACKUP_URL || 'https://api-backup.zoltpos.example').replace(/\/+$/, '')
