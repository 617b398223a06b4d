/** Where the back office is when the environment doesn't say. */
export const primaryBase = (env: NodeJS.ProcessEnv = process.env) =>
  (env.ZOLTPOS_API_URL || 'https://api.zoltpos.example').replace(/\/+$/, '')

export const backupBase = (env: NodeJS.ProcessEnv = process.env) =>
  (env.ZOLTPOS_API_BACKUP_URL || 'https://api-backup.zoltpos.example').replace(/\/+$/, '')

/** The maker's product site: legal pages, and the only outside pages that the till opens. */
export const PRODUCT_SITE = 'www.zoltpos.example'
