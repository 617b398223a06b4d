/*
 * Finds a way to the back office and, when no direct one answers, carries requests through another
 * till. Control starts in refresh(), which probes the primary address, then the machine's other
 * addresses, and only after that asks the known tills for one that is online. The outcome lives in
 * localAddress and peerBase, which callers read through the getters. send() needs peerBase to be
 * set, so a refresh must have picked a till before it can work.
 */
import {
  type HttpAnswer,
  type HttpAsk,
  integrityFailure,
  isHealthy,
  netFetch,
} from '@zoltpos/cloud-sync/line/http'
import { fieldsOf, numberOr, textOf } from '@zoltpos/pos-core/fields'
import { isNewer } from '@zoltpos/pos-core/versions'
import type { Till } from '@zoltpos/till/till'
import { type Interfaces, waysOut } from '../web/addresses'
import type { PeerAsk } from './client'
import type { RelayedAsk } from './cloud-proxy'
import type { PeerKey } from './key'
import { askForState } from './poll'
import { peerOpen, peerSeal } from './signing'

// The way to the back office when the straight one is closed: another of this machine's addresses, or another till.

const PROBE_MS = 3500
/**
 * Covers two hops, to the other till and from there to the back office, hence far more than a
 * probe gets.
 */
const RELAY_MS = 30_000
/** Older tills don't carry others' requests. */
const FIRST_RELAY_VERSION = '1.0.27'

interface RelayOptions {
  primaryBase: string
  /** Called when requests begin to go through another till. */
  started(): void
  interfaces(): Interfaces
  peers(): { urls: string[] }[]
  ask: PeerAsk
  key: Pick<PeerKey, 'current'>
  probe?: typeof probeAddr
}

export function createRelay(
  { cloud, log }: Pick<Till, 'cloud' | 'log'>,
  { primaryBase, started, interfaces, peers, ask, key, probe = probeAddr }: RelayOptions,
) {
  let localAddress: string | undefined
  let peerBase: string | null = null

  /** Whether the back office answers without another till's help; finds out by which address. */
  async function findWayOut() {
    const health = `${primaryBase}/api/health`
    if (await probe(health)) {
      // The default route works again, so an address chosen by an earlier refresh must not stay in
      // force.
      localAddress = undefined
      return true
    }
    const own = waysOut(interfaces())
    // Probed side by side, so several dead addresses cost one timeout together. probeAddr turns
    // failures into false, which keeps Promise.all from rejecting.
    const answers = await Promise.all(own.map((ip) => probe(health, ip)))
    // The first address that answered wins: with [false, true] it is own[1]. If none did, indexOf
    // gives -1 and own[-1] is undefined.
    localAddress = own[answers.indexOf(true)]
    const active = cloud.base()
    return (
      localAddress !== undefined ||
      (active !== primaryBase && active.startsWith('https://') && probe(`${active}/api/health`))
    )
  }

  async function findProxyPeer() {
    for (const { urls } of peers()) {
      const found = await askForState(ask, urls)
      const version = textOf(found?.state.version)
      // A till on 1.0.27 itself qualifies, and one that reports no version is passed over.
      if (found?.state.online === true && version && !isNewer(FIRST_RELAY_VERSION, version)) {
        return found.url
      }
    }
    return null
  }

  return {
    /** Null while requests go straight out. */
    peerBase: () => peerBase,
    localAddress: () => localAddress,

    async refresh() {
      if (await findWayOut()) {
        if (peerBase) log.info('[net] accès direct rétabli → arrêt du relais pont')
        peerBase = null
        return
      }
      const found = await findProxyPeer()
      // Covers both the same till as before and still none, so neither is logged nor announced
      // again.
      if (found === peerBase) return
      log.info('[net] relais cloud via caisse-pont →', found ?? 'aucune')
      // Has to be read before peerBase is overwritten. A change from one till to another doesn't
      // call started() again.
      const isNew = peerBase === null
      peerBase = found
      if (isNew) started()
    },

    /** Rejects like a request that got no answer. */
    async send(
      path: string,
      { method = 'GET', headers = {}, body, signal, leaving }: HttpAsk,
    ): Promise<HttpAnswer> {
      const secret = key.current()
      if (!secret || !peerBase) throw new Error('no_relay')
      const enc = peerSeal(secret, { method, path, headers, body } satisfies RelayedAsk)
      // Comes after the key and till checks, so it isn't called for a request that fails with
      // no_relay.
      leaving?.()
      const relayed = ask(`${peerBase}/peer/cloud-proxy`, { body: { enc }, timeoutMs: RELAY_MS })
      // An abort rejects with the signal's own reason, not with relay_failed.
      const answer = await Promise.race([relayed, aborted(signal)])
      const opened = answer && peerOpen(secret, answer.enc)
      if (!opened) throw new Error('relay_failed')
      const { body: text, sha256, bytes: size, ...rest } = fieldsOf(opened)
      const status = numberOr(rest.status, 0)
      const bytes = Buffer.from(textOf(text))
      // Shaped like response headers because integrityFailure compares announced values with the
      // bytes rebuilt here.
      const announced = { 'x-payload-sha256': textOf(sha256), 'x-payload-bytes': textOf(size) }
      const flaw = integrityFailure(announced, bytes)
      if (flaw) log.warn('[cloud] relais pont —', flaw)
      if (flaw || !status) throw new Error('relay_failed')
      return { ok: status >= 200 && status <= 299, status, headers: {}, bytes }
    },
  }
}

/** Whoever asked has waited long enough. */
const aborted = (signal: AbortSignal) =>
  new Promise<never>((_, failed) => {
    signal.addEventListener('abort', () => failed(signal.reason), { once: true })
  })

export type Relay = ReturnType<typeof createRelay>

/** Whether an address answers, asked from one of this machine's own. */
const probeAddr = (url: string, localAddress?: string): Promise<boolean> =>
  netFetch(url, { localAddress, signal: AbortSignal.timeout(PROBE_MS) }).then(isHealthy, () => false)
