import path from 'node:path'
import { type Connection, databaseOpener } from './connection'

/** A connection that nobody refers to is closed, and its claim would go with it. */
const held = new Set<Connection>()

/**
 * Makes this process the only till of its folder; null while another one is. The system drops the claim with its
 * process, however that ends, so nobody ever has to take over a dead one.
 */
export function claimFolder(dir: string, nativeDir?: string): (() => void) | null {
  const claim = databaseOpener(nativeDir)(path.join(dir, 'running.lock'))
  try {
    claim.pragma('busy_timeout = 0')
    claim.exec('BEGIN EXCLUSIVE')
    held.add(claim)
    return () => {
      held.delete(claim)
      claim.close()
    }
  } catch (error) {
    claim.close()
    if ((error as { code?: unknown }).code === 'SQLITE_BUSY') return null
    throw error
  }
}
