import { readKey } from '@zoltpos/local-db/key/key-file'
import { onTestFinished } from 'vitest'
import { startBackOffice } from '../tools/back-office/back-office'
import { tillStorage } from './till'

/** A back office that keeps the keys of databases, for the length of a test. */
export async function startEscrowOffice() {
  const office = await startBackOffice()
  onTestFinished(() => office.close())
  return {
    url: office.secureUrl,
    authority: office.authority,
    approve: office.approveKey,
    /** Takes the key of a till's data folder into its keeping. */
    keepKeyOf(dataDir: string) {
      const stored = readKey(dataDir, tillStorage)
      if (stored.status !== 'ok') throw new Error(stored.status)
      const key = stored.key.toString('base64')
      office.shop.keys.push({ key_id: stored.keyId, key, db_salt: null, token: office.token })
    },
  }
}
