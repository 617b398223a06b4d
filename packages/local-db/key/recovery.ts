/*
 * Asks the cloud for a lost database key and puts it back into the key file. `start` sends what
 * identifies the database along with a fresh public key and keeps the accepted request in
 * `pending`; `poll` repeats the question until the answer is final. A key is stored only after it
 * has opened the database or, failing that, an encrypted copy. Storing it does not open the
 * database: that is left to the caller.
 */
import path from 'node:path'
import { fieldsOf } from '@zoltpos/pos-core/fields'
import type { Log } from '@zoltpos/runtime/log'
import { encryptedCopies } from '../backup/names'
import type { Opener } from '../file/connection'
import { opens } from '../file/encrypt'
import { DB_FILE, fileKind } from '../file/files'
import { setForeignLogAside } from '../file/foreign-log'
import type { DbFailure } from '../file/prepare'
import type { SecureStorage } from '../vault'
import type { CloudPost } from './cloud-post'
import { keyIdOf, setKeyFileAside, writeKeyFile } from './key-file'
import { type Ephemeral, newEphemeral, openSealedKeys } from './sealed-keys'

interface RecoveryHost {
  failure: DbFailure
  open: Opener
  storage: SecureStorage
  platform: NodeJS.Platform
  backupsDir: string
  /** Whom to ask, best first; see `recoveryBases`. */
  bases: () => string[]
  post: CloudPost
  deviceName: string
  log: Log
}

/**
 * What one accepted request needs until it is answered. It lives in memory only, and without
 * `ephemeral` its keys can't be opened, so after a restart a new request is needed.
 */
interface Pending {
  id: string
  code: string
  secret: string
  expiresAt: string
  base: string
  ephemeral: Ephemeral
}

/** Gets the key of a database back from the cloud, once somebody approves it in the back office. */
export class DbRecovery {
  private pending: Pending | null = null

  constructor(private readonly host: RecoveryHost) {}

  status() {
    const { reason, detail, keyId, dbSalt } = this.host.failure
    // The secret and the request's id are left out; only what may be shown goes to the caller.
    const request = this.pending && { code: this.pending.code, expiresAt: this.pending.expiresAt }
    return { needed: true, reason, detail, keyId, hasDbSalt: dbSalt !== null, request } as const
  }

  async start() {
    const { failure, bases, post, deviceName } = this.host
    // Either one will do: the id comes from a key file, the salt from the database file.
    if (!failure.keyId && !failure.dbSalt) return { ok: false, reason: 'no_identity' } as const
    const ephemeral = newEphemeral()
    const body = {
      key_id: failure.keyId,
      db_salt: failure.dbSalt,
      pubkey: ephemeral.publicKey.toString('base64'),
      device_name: deviceName,
    }
    // Survives only if no address answers; otherwise it holds the refusal of the last one that
    // did.
    let reason = 'network_error'
    for (const base of bases()) {
      // A failed call becomes null and moves on to the next address without touching `reason`.
      const answer = await post(`${base}/api/pos/db-key/recovery`, body).catch(() => null)
      if (!answer) continue
      const { ok, request_id, code, secret, expires_at, ...refusal } = fieldsOf(answer.json)
      if (ok === true && typeof request_id === 'string') {
        // Replaces an earlier request, so a poll still under way for that one will find it gone.
        this.pending = {
          id: request_id,
          code: text(code),
          secret: text(secret),
          expiresAt: text(expires_at),
          base,
          ephemeral,
        }
        return { ok: true, code: this.pending.code, expiresAt: this.pending.expiresAt } as const
      }
      // The most specific text wins: a 500 with an HTML page has neither field and gives
      // 'http_500'.
      reason = text(refusal.reason) || text(refusal.error) || `http_${answer.status}`
      // Another base would refuse for the same reason; only a busy or broken one is passed over.
      if (answer.status >= 400 && answer.status < 500 && answer.status !== 429) break
    }
    return { ok: false, reason } as const
  }

  async poll() {
    const request = this.pending
    if (!request) return { ok: false, reason: 'no_request' } as const
    // Goes to the address that accepted the request, not through `bases()` again.
    const url = `${request.base}/api/pos/db-key/recovery/${encodeURIComponent(request.id)}/poll`
    const answer = await this.host.post(url, { secret: request.secret }).catch(() => null)
    // Silence is reported as pending, so that a short loss of the network doesn't end the wait.
    if (!answer) return { ok: true, status: 'pending' } as const
    // Meanwhile another poll may have brought the key, or a new request replaced this one.
    if (this.pending !== request) return { ok: true, status: 'pending' } as const

    const { ok, status, reason, error, epk, keys } = fieldsOf(answer.json)
    const said = text(status) || text(reason) || text(error) || 'error'
    // Any other word is passed on as it came, and the request stays pending here.
    if (said !== 'approved') return { ok: ok === true, status: said }

    // Several keys may come back; the first that really opens the data is taken.
    const key = openSealedKeys(request.ephemeral, request.id, epk, keys).find((key) =>
      keyOpensDatabase(this.host, key),
    )
    // Cleared even when no key fits: asking again about the same request would bring the same
    // keys.
    this.pending = null
    if (!key) return { ok: false, status: 'key_rejected' } as const
    this.keep(key)
    return { ok: true, status: 'recovered' } as const
  }

  private keep(key: Buffer) {
    const { failure, storage, platform, log } = this.host
    const nowMs = Date.now()
    // Must come before the write, which uses the same file name and would otherwise replace the
    // old file.
    setKeyFileAside(failure.dir, nowMs)
    writeKeyFile(failure.dir, key, { storage, platform, nowMs })
    log.info(`[db-key] clé ${keyIdOf(key)} récupérée par le séquestre et rescellée sur ce poste`)
  }
}

/** Tried on the database itself or, when that isn't encrypted, on the newest copy that is. */
function keyOpensDatabase({ open, failure, backupsDir, log }: RecoveryHost, key: Buffer): boolean {
  const database = path.join(failure.dir, DB_FILE)
  // Only now can it be told whether the log beside it is its own.
  setForeignLogAside(database, key, log, Date.now())
  // With no encrypted database and no encrypted copy there is nothing to prove a key on, and it is
  // refused.
  const file = fileKind(database) === 'encrypted' ? database : encryptedCopies(backupsDir)[0]
  return file !== undefined && opens(open, file, key)
}

/**
 * Turns anything but a string into '', so that the `||` chains above fall through to the next
 * field.
 */
const text = (value: unknown) => (typeof value === 'string' ? value : '')
