import type { PeersDoor } from '@zoltpos/till/peers'
import type { Till } from '@zoltpos/till/till'
import { bookingRoutes } from './booking/routes'
import { createOrderClaims } from './peers/claims'
import { createPeerFetch, createPeerSign } from './peers/client'
import { broadcastPeerEvents } from './peers/cloud-events'
import { createDiscovery, newPeerId } from './peers/discovery'
import { createPeerGuard } from './peers/guard'
import { createPeerKey } from './peers/key'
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
  const sign = createPeerSign(clock, key)
  const fetch = createPeerFetch(sign)
  const documents = createDocuments(clock)
  const pairing = createPairing(parts)

  let server: WebServer | null = null
  /** Chosen when the server starts; the others are found out anew each time. */
  let announced = ''
  const urlOf = (ip: string | null) => (server && ip ? `http://${ip}:${server.port}` : announced)
  const urls = () => {
    if (!server) return []
    const found = listLanCandidates(interfaces()).map(({ ip }) => urlOf(ip))
    return found.includes(announced) ? found : [announced, ...found]
  }

  const discovery = createDiscovery(parts, id, { port: discoveryPort, interfaces, scope, urls })
  const list = () => discovery.live().map((peer) => ({ id: peer.id, url: peer.urls[0]! }))
  const claims = createOrderClaims({ db, clock }, { id, peers: list, fetch, scope })
  const relay = createRelay(parts, {
    primaryBase,
    started: options.relayStarted,
    interfaces,
    peers: discovery.live,
    fetch,
    key,
    scope,
  })

  const door: PeersDoor = {
    scope,
    broadcast: (events, states) => broadcastPeerEvents(parts, events, states),
    list,
    fetch,
    open(sealed) {
      const shopKey = key.current()
      return shopKey ? peerOpen(shopKey, sealed) : undefined
    },
    urls,
    claim: claims.claim,
    publishPdf(bytes, fileName) {
      if (!server) return null
      const token = documents.publish(bytes, fileName)
      return { token, url: `${announced}/pdf/${token}` }
    },
    checkKey: () => void key.check(),
    forgetKey: key.forget,
  }

  return {
    door,
    key,
    discovery,
    relay,
    pairing,
    fetch,
    sign,
    candidates: () => listLanCandidates(interfaces()),
    urlOf,
    /** The address that this till gives to phones and guests; empty while no server runs. */
    baseUrl: () => announced,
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
          clock,
          key,
          isSelfHost: (host) => isSelfHost(host, server?.port ?? 0, interfaces()),
        }),
        routes: {
          ...documents.routes,
          ...bookingRoutes(till),
          ...pairing.routes,
          ...phoneRoutes(till),
          ...peerRoutes(till, { version, key, scope, online, claims, localAddress: relay.localAddress }),
          ...more,
        },
      })
      announced = urlOf(candidates[0]?.ip ?? '127.0.0.1')
      log.info('[server] LAN server listening at', announced)
    },

    async stopServer() {
      const stopped = server
      server = null
      announced = ''
      documents.clear()
      await stopped?.close()
    },
  }
}

export type Lan = ReturnType<typeof createLan>
