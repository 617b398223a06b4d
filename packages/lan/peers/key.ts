import { createHash } from 'node:crypto'
import { jsonOf, netFetch } from '@zoltpos/cloud-sync/line/http'
import { storedRecord } from '@zoltpos/local-db/stored-json'
import { msLeft } from '@zoltpos/pos-core/age'
import { fieldsOf, textOf, trimmedOrNull } from '@zoltpos/pos-core/fields'
import { startChain } from '@zoltpos/runtime/loop'
import type { Till } from '@zoltpos/till/till'

// One secret that the back office gives to every till of a company. It belongs to the company and to the till's token:
// a till that moves to another shop must not talk to the old one's tills any more.

const peerKeySetting = 'peer.secret'
const TOKEN_LABEL = 'zoltpos-peer-token:'

const SECOND = 1000
const MINUTE = 60 * SECOND
const HOUR = 60 * MINUTE

interface Held {
  key: Buffer
  /** The company and the token that it was issued for; null when unknown. */
  company: string | null
  token: string | null
}

export interface PeerKey {
  /** Null without a key, and for one of another company, which is dropped. */
  current(): Buffer | null
  /** Drops the key when it was issued for another company or token; answers whether one is left. */
  check(): boolean
  forget(): void
  load(): void
  /** Asks the back office's servers, one after the other, for the key. */
  refresh(): Promise<boolean>
}

interface PeerKeyOptions {
  /** The company whose tills may talk to this one. */
  scope(): string
  /** Every server that could know the key, the one in use first. */
  bases(): string[]
  /** The machine's own address that reaches the internet. */
  localAddress(): string | undefined
}

export function createPeerKey(
  { settings, cloud }: Pick<Till, 'settings' | 'cloud'>,
  { scope, bases, localAddress }: PeerKeyOptions,
): PeerKey {
  let held: Held | null = null

  function forget() {
    held = null
    settings.remove(peerKeySetting)
  }

  function current() {
    if (held?.company && held.company !== scope()) forget()
    return held?.key ?? null
  }

  function check() {
    if (!held) return false
    const token = peerTokenFingerprint(cloud.token())
    if (!token || (held.token && held.token !== token)) forget()
    return current() !== null
  }

  function store(hex: string, company: string | null, token: string | null) {
    held = { key: Buffer.from(hex, 'hex'), company, token }
    settings.setSecret(peerKeySetting, JSON.stringify({ k: hex, c: company, t: token }))
  }

  async function refresh() {
    const token = cloud.token()
    if (!token) return false
    const servers = bases().map((base) => base.replace(/\/+$/, ''))
    for (const base of new Set(servers.filter((each) => /^https:\/\//i.test(each)))) {
      const answer = await netFetch(`${base}/api/pos/peer-key`, {
        headers: { 'X-POS-Token': token, Accept: 'application/json' },
        localAddress: localAddress(),
        signal: AbortSignal.timeout(10 * SECOND),
      }).catch(() => null)
      const { ok, key, company_id } = fieldsOf(answer?.ok && jsonOf(answer))
      const hex = ok === true ? keyText(key) : null
      if (!hex) continue
      store(hex, trimmedOrNull(company_id) ?? (scope() || null), peerTokenFingerprint(token))
      // The till may have been given another token meanwhile.
      return check()
    }
    return false
  }

  return {
    current,
    check,
    forget,
    refresh,
    load() {
      const stored = parseStored(settings.secret(peerKeySetting))
      if (stored?.legacy) {
        held = { ...stored, company: scope() || null, token: peerTokenFingerprint(cloud.token()) }
        return
      }
      held = stored
      check()
    },
  }
}

/** Tells one token from another without keeping it. */
export function peerTokenFingerprint(token: string | null): string | null {
  const text = token?.trim()
  return text
    ? createHash('sha256')
        .update(TOKEN_LABEL + text)
        .digest('hex')
        .slice(0, 32)
    : null
}

const keyText = (value: unknown): string | null => {
  const text = textOf(value).trim().toLowerCase()
  return /^[0-9a-f]{64}$/.test(text) ? text : null
}

/** Until 1.3: a till of 1.1 kept the bare key, bound to nothing. */
function parseStored(text: string | null): (Held & { legacy: boolean }) | null {
  const legacy = !text?.startsWith('{')
  const { k, c, t } = legacy ? { k: text } : (storedRecord(text) ?? {})
  const hex = keyText(k)
  if (!hex) return null
  const token = textOf(t)
  return {
    key: Buffer.from(hex, 'hex'),
    company: trimmedOrNull(c),
    token: /^[0-9a-f]{32}$/.test(token) ? token : null,
    legacy,
  }
}

/** Every 6 hours; a till without a key asks each minute. */
export function startPeerKeyLoop({ clock, cloud }: Pick<Till, 'clock' | 'cloud'>, key: PeerKey) {
  key.load()
  let renewAt = 0
  let retryAt = 0
  return startChain(clock, 5 * SECOND, async () => {
    const had = key.current() !== null
    const has = key.check()
    if (had && !has) retryAt = 0
    const now = clock.now()
    const isDue = !has || msLeft(renewAt, 6 * HOUR, now) === 0
    if (cloud.token() && isDue && msLeft(retryAt, 30 * MINUTE, now) === 0) {
      if (await key.refresh().catch(() => false)) renewAt = now + 6 * HOUR
      else retryAt = now + (key.current() ? 30 * MINUTE : MINUTE)
    }
    return MINUTE
  })
}
