import { createHash } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { fieldsOf } from '@zoltpos/pos-core/fields'
import type { Clock, Stop } from '@zoltpos/runtime/clock'
import type { Log } from '@zoltpos/runtime/log'
import { startChain } from '@zoltpos/runtime/loop'
import { readSetting, writeSetting } from '../settings'
import type { Db, Store } from '../store'
import type { CloudPost } from './cloud-post'
import { keyIdOf } from './key-file'

const MARK = 'db_key.escrow'
const RECORD_FILE = 'zoltpos-data.escrow.json'

export interface Deposit {
  db: Store
  dir: string
  key: Buffer
  dbSalt: string | null
  appVersion: string | null
  post: CloudPost
}

const markOf = (keyId: string, token: string) =>
  `${keyId}|${createHash('sha256').update(token).digest('hex').slice(0, 12)}`

/** Without a token: whether the key was deposited under any. */
export function isEscrowed(db: Db, keyId: string | null, token: string | null): boolean {
  if (!keyId) return false
  try {
    const mark = readSetting(db, MARK)
    return token ? mark === markOf(keyId, token) : (mark?.startsWith(`${keyId}|`) ?? false)
  } catch {
    return false
  }
}

/** Leaves the key with the first base that takes it, for the day when this machine can't read its own. */
async function depositDbKey(
  { db, dir, key, dbSalt, appVersion, post }: Deposit,
  token: string,
  bases: string[],
): Promise<boolean> {
  const keyId = keyIdOf(key)
  const body = {
    key_id: keyId,
    key: key.toString('base64'),
    db_salt: dbSalt,
    cipher: 'sqlcipher4',
    app_version: appVersion,
  }
  for (const base of bases) {
    const posId = await accepted(post, `${base}/api/pos/db-key`, body, token)
    if (posId === undefined) continue
    db.write((tx) => writeSetting(tx, MARK, markOf(keyId, token)))
    try {
      const record = { base, key_id: keyId, pos_id: posId, at: new Date().toISOString() }
      fs.writeFileSync(path.join(dir, RECORD_FILE), JSON.stringify(record))
    } catch {}
    return true
  }
  return false
}

/** The till's id at the cloud, null when it named none, undefined when it didn't take the key. */
async function accepted(post: CloudPost, url: string, body: object, token: string) {
  try {
    const { status, json } = await post(url, body, { 'X-POS-Token': token })
    const { ok, pos_id } = fieldsOf(json)
    return status >= 200 && status < 300 && ok === true ? (pos_id ?? null) : undefined
  } catch {
    return undefined
  }
}

/** The base that took the last deposit: the first to ask for the key. */
export function escrowRecordBase(dir: string): string | null {
  try {
    const { base } = fieldsOf(JSON.parse(fs.readFileSync(path.join(dir, RECORD_FILE), 'utf8')))
    return typeof base === 'string' ? base : null
  } catch {
    return null
  }
}

const FIRST_MS = 8000
const AGAIN_MS = 60_000

interface EscrowLoop extends Deposit {
  token: () => string | null
  bases: () => string[]
  clock: Clock
  log: Log
}

export function startDbKeyEscrowLoop({ token, bases, clock, log, ...deposit }: EscrowLoop): Stop {
  const keyId = keyIdOf(deposit.key)
  let failures = 0

  async function attempt() {
    const now = token()
    if (!now || isEscrowed(deposit.db, keyId, now)) return
    if (await depositDbKey(deposit, now, bases())) {
      failures = 0
      log.info(`[db-key] clé de la base déposée au séquestre (${keyId})`)
      return
    }
    failures++
    if (failures === 1 || failures % 60 === 0)
      log.warn('[db-key] dépôt au séquestre en attente (réseau ou API)')
  }

  return startChain(clock, FIRST_MS, async () => {
    // A till that can't deposit its key goes on selling.
    await attempt().catch(() => {})
    return AGAIN_MS
  })
}
