import { ageMs } from '@zoltpos/pos-core/age'
import { orderElsewhere } from '@zoltpos/pos-services/tables/elsewhere'
import type { PeersDoor } from '@zoltpos/till/peers'
import type { Till } from '@zoltpos/till/till'
import { bookingRoutes } from './booking/routes'
import { createBell } from './peers/bell'
import { createOrderClaims } from './peers/claims'
import { createPeerAsk, createPeerFetch, createPeerSign, type PeerFetch } from './peers/client'
import { broadcastPeerEvents } from './peers/cloud-events'
import { createDiscovery, newPeerId } from './peers/discovery'
import { createPeerGuard } from './peers/guard'
import { createPeerKey } from './peers/key'
import { createMarks } from './peers/marks'
import { createRelay } from './peers/relay'
import { peerRoutes } from './peers/routes'
import { peerOpen } from './peers/signing'
import { createPairing } from './phones/pairing'
import { phoneRoutes } from './phones/routes'
import { isSelfHost, listLanCandidates, readInterfaces } from './web/addresses'
import { createDocuments } from './web/documents'
import type { Routes } from './web/routes'
import { startWebServer, type WebServer } from './web/server'

export const DISCOVERY_PORT = 8766

const CLOCKS_AGAIN_MS = 60_000

export interface LanOptions {
  /** The till's own version, which the others compare with theirs. */
  version: string
  primaryBase: string
  /** Every server that could know the shop's key. */
  bases(): string[]
  /** Requests to the back office begin to go through another till. */
  relayStarted(): void
  /** Keeps to this address of the machine; all of them when absent. */
  only?: string
  discoveryPort: number
}

type LanParts = Pick<Till, 'db' | 'settings' | 'clock' | 'log' | 'cloud'>

/** This till on the shop's network: what it serves there, and how it reaches the others. */
export function createLan(parts: LanParts, options: LanOptions) {
  const { settings, clock, log, cloud, db } = parts
  const { version, primaryBase, bases, only, discoveryPort } = options
  const id = newPeerId()
  const scope = () => settings.text('cloud.company_id').trim()
  const interfaces = () => readInterfaces(only)
  const key = createPeerKey(parts, { scope, bases, localAddress: () => relay.localAddress() })
  // No two tills' clocks agree, but they hear the same back office.
  const now = () => cloud.time() ?? clock.now()
  const sign = createPeerSign({ now }, key)
  const request = createPeerFetch(sign)
  const fetch: PeerFetch = async (url, options) => {
    const answer = await request(url, options)
    if (answer.ok && answer.verified) discovery.answeredAt(url)
    return answer
  }
  const ask = createPeerAsk(fetch, scope)
  const documents = createDocuments(clock)
  const pairing = createPairing(parts)

  let server: WebServer | null = null
  // Found out anew each time: a till may start before its Wi-Fi does.
  const urls = () => {
    if (!server) return []
    const { port } = server
    const found = listLanCandidates(interfaces()).map(({ ip }) => `http://${ip}:${port}`)
    return found.length > 0 ? found : [`http://127.0.0.1:${port}`]
  }
  /** The address that this till gives to phones and guests; empty while no server runs. */
  const baseUrl = () => urls()[0] ?? ''
  const urlOf = (ip: string | null) => (server && ip ? `http://${ip}:${server.port}` : baseUrl())
  const isSelf = (host: string) => isSelfHost(host, server?.port ?? 0, interfaces())

  const discovery = createDiscovery(parts, id, {
    port: discoveryPort,
    interfaces,
    scope,
    urls,
    fetch,
    webPort: () => server?.port ?? 0,
    isSelf,
    key,
  })
  const list = () => discovery.live().map((peer) => ({ id: peer.id, url: peer.urls[0]! }))
  const claims = createOrderClaims({ db, clock }, { id, ready: discovery.lookedAround, peers: list, ask })
  const bell = createBell({ clock }, { peers: list, ask })
  const relay = createRelay(parts, {
    primaryBase,
    started: options.relayStarted,
    interfaces,
    peers: discovery.live,
    ask,
    key,
  })

  const door: PeersDoor = {
    scope,
    broadcast(events, states) {
      bell.ring()
      return broadcastPeerEvents(parts, events, states)
    },
    list,
    holdTable: (id) => orderElsewhere({ db }, id) !== null,
    ask,
    open(sealed) {
      const shopKey = key.current()
      return shopKey ? peerOpen(shopKey, sealed) : undefined
    },
    ...createMarks(settings, key),
    urls,
    claim: claims.claim,
    publishPdf(bytes, fileName) {
      if (!server) return null
      const token = documents.publish(bytes, fileName)
      return { token, url: `${baseUrl()}/pdf/${token}` }
    },
    checkKey() {
      // A till that was just connected has none yet.
      if (!key.check()) void key.refresh().catch(() => {})
    },
    forgetKey: key.forget,
  }

  let toldClocksAt = Number.NEGATIVE_INFINITY
  /** Tills that don't trust each other's time see none of each other's tables: somebody has to set a clock. */
  function tellClocks({ events }: Till, seconds: number) {
    if (ageMs(toldClocksAt, clock.now()) < CLOCKS_AGAIN_MS) return
    toldClocksAt = clock.now()
    log.warn('[peer] the clock of another till differs by', seconds, 's')
    events.emit('peer:events', { events: [], states: [], clocksDiffer: Math.round(seconds / 60) })
  }

  return {
    door,
    key,
    discovery,
    relay,
    pairing,
    bell,
    sign,
    candidates: () => listLanCandidates(interfaces()),
    urlOf,
    baseUrl,
    port: () => server?.port ?? 0,

    /** `more`: what tills that reach the internet do for others. */
    async startServer(till: Till, more: Routes = {}) {
      if (server) return
      const candidates = listLanCandidates(interfaces())
      const shown = candidates.map(({ ip, name, score }) => `${ip} (${name}, score=${score})`).join(', ')
      log.info('[server] LAN candidates:', shown || 'none')
      const online = () => cloud.online() && relay.peerBase() === null
      server = await startWebServer({
        host: only ?? '0.0.0.0',
        log,
        guard: createPeerGuard({
          now,
          key,
          clocksDiffer: (seconds) => tellClocks(till, seconds),
          isSelfHost: isSelf,
        }),
        routes: {
          ...documents.routes,
          ...bookingRoutes(till),
          ...pairing.routes,
          ...phoneRoutes(till),
          ...peerRoutes(till, {
            id,
            met: discovery.met,
            version,
            key,
            scope,
            online,
            claims,
            bell,
            localAddress: relay.localAddress,
          }),
          ...more,
        },
      })
      log.info('[server] LAN server listening at', baseUrl())
    },

    async stopServer() {
      const stopped = server
      server = null
      documents.clear()
      await stopped?.close()
    },
  }
}

export type Lan = ReturnType<typeof createLan>
