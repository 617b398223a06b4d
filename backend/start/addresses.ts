import type { Settings } from '@zoltpos/local-db/settings'

/** The till's token goes to this address, in the clear only on this machine. */
const isSafe = (address: string) =>
  URL.canParse(address) &&
  (new URL(address).protocol === 'https:' ||
    /^(127\.0\.0\.1|localhost|\[::1\])$/.test(new URL(address).hostname))

/** Where the back office is: the environment says it first, then the shop's own address, if it has one. */
export function primaryBase(env: NodeJS.ProcessEnv = process.env, settings?: Settings) {
  const own = settings?.text('device.api_url') ?? ''
  const base = env.ZOLTPOS_API_URL || (isSafe(own) ? own : 'https://api.zoltpos.example')
  return base.replace(/\/+$/, '')
}

/** The update server, up to `/api`. */
export const updateApi = (env: NodeJS.ProcessEnv) =>
  (env.ZOLT_UPDATE_API || 'https://updates.zoltpos.example/api').replace(/\/+$/, '')

export const backupBase = (env: NodeJS.ProcessEnv = process.env) =>
  (env.ZOLTPOS_API_BACKUP_URL || 'https://api-backup.zoltpos.example').replace(/\/+$/, '')
