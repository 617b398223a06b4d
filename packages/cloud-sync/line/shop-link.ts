import { createHash } from 'node:crypto'
import { readSetting, writeSetting } from '@zoltpos/local-db/settings'
import type { Tx } from '@zoltpos/local-db/store'
import type { ShopFault } from '@zoltpos/pos-core/events'
import { fieldsOf, isRecord, recordsOf, textOf } from '@zoltpos/pos-core/fields'
import { readStamp, utcStamp } from '@zoltpos/pos-core/time'
import type { CloudAnswer, CloudRequest } from '@zoltpos/till/cloud'
import type { Till } from '@zoltpos/till/till'

// What a till holds belongs to one company. A token that isn't known to be that company's gives access to nothing: who
// has none can neither send nor ask.

/** The token that the company of "cloud.company_id" gave, as its fingerprint. */
const LINKED = 'sync.linked'

export const fingerprintOf = (token: string | null) =>
  createHash('sha256')
    .update(token ?? '')
    .digest('hex')
    .slice(0, 16)

/** Belongs into the transaction that notes the company. */
export function noteLinked(tx: Tx, token: string | null) {
  const linked = fingerprintOf(token)
  if (token && readSetting(tx, LINKED) !== linked) writeSetting(tx, LINKED, linked)
}

const OVERLAP_MS = 90_000

/** The back office's and the till's clocks differ a little: what was written around the last pull is asked again. */
export function sinceWithOverlap(last: string | null): string | null {
  if (!last) return null
  const at = readStamp(last)
  return at === null ? last : utcStamp(at - OVERLAP_MS)
}

/** All that the company has, or what has changed since a UTC time. */
export const pullRequest = (since: string | null) => ({
  path: `/api/sync/pull?stock_untracked=1${since ? `&since=${encodeURIComponent(since)}` : ''}`,
  timeoutMs: since ? 45_000 : 180_000,
})

export type TimedRequest = CloudRequest & { timeoutMs: number }

/** `ask` sends a request under a token that gives access to nothing yet. */
export function createShopLink(
  { db, settings, clock, events, log }: Pick<Till, 'db' | 'settings' | 'clock' | 'events' | 'log'>,
  ask: (token: string, request: TimedRequest) => Promise<CloudAnswer>,
) {
  const stored = () => settings.secret('pos_token') || null
  const company = () => settings.text('cloud.company_id')
  // Until 1.3: a till of 1.1 noted the company alone, and the token that it used is its own.
  const adopted = company() && settings.get(LINKED) === null ? stored() : null
  const isLinked = (token: string) =>
    !company() || (settings.get(LINKED) ?? fingerprintOf(adopted)) === fingerprintOf(token)
  let unknown: string | null = null
  let foreign: string | null = null
  let told: ShopFault | null = null

  try {
    if (adopted) db.write((tx) => noteLinked(tx, adopted))
  } catch (error) {
    log.error('[cloud] whose the token is will be noted by a later start:', error)
  }

  function fault(): ShopFault | null {
    if (!readSetting(db, 'pos_token')) return null
    const token = stored()
    if (token && isLinked(token)) return token === unknown ? 'not_connected' : null
    return token && token === foreign ? 'other_shop' : 'not_connected'
  }

  function tell() {
    const now = fault()
    if (now !== told) events.emit('cloud:shop-change', now)
    told = now
  }

  /** Takes note of what the back office says to a token: it may not know it. */
  function heard(token: string, answer: CloudAnswer) {
    const isUnknown = answer.status === 401 && isRecord(answer.json)
    if (isUnknown === (token === unknown) || !(isUnknown || answer.ok)) return
    unknown = isUnknown ? token : null
    tell()
  }

  /** Empty when it wasn't the back office that answered: nobody else at its address knows whose a token is. */
  async function askOwner(token: string, since: string | null): Promise<string> {
    const answer = await ask(token, pullRequest(since))
    heard(token, answer)
    const told = fieldsOf(answer.ok && answer.json)
    const owner = textOf(fieldsOf(told.company).id)
    if (owner || !answer.ok) return owner
    // The company hasn't changed either, and may be left out. One that is never named is no other one.
    return since ? askOwner(token, null) : recordsOf(told.products) ? company() : ''
  }

  async function findOwner(token: string) {
    // Nothing has changed since now: the answer says little more than whose the token is.
    const owner = await askOwner(token, utcStamp(clock.now()))
    if (!owner || token !== stored()) return
    if (owner === company()) db.write((tx) => noteLinked(tx, token))
    else {
      foreign = token
      log.warn('[cloud] this till holds the data of', company(), 'and its new token is that of', owner)
    }
  }

  return {
    /** Null also while nobody knows whose it is. */
    token() {
      const token = stored()
      return token && isLinked(token) ? token : null
    },
    fault,
    heard,
    /** Asks whose a new token is, until the back office says so. */
    async check() {
      const token = stored()
      if (token && token !== foreign && !isLinked(token)) await findOwner(token)
      tell()
    },
  }
}
