import { randomUUID } from 'node:crypto'
import { createSocket, type Socket } from 'node:dgram'
import { messageOf } from '@zoltpos/pos-core/message-of'
import type { Stop } from '@zoltpos/runtime/clock'
import type { Till } from '@zoltpos/till/till'
import type { Interfaces } from '../web/addresses'
import { announceAllInterfaces, closeSocket, parseAnnounce } from './announce'

export interface LanPeer {
  id: string
  /** The one that last answered stands first. */
  urls: string[]
  heardAt: number
}

export interface Discovery {
  /** Tills that were heard within the last 20 s. */
  live(): LanPeer[]
  /** Remembers which of a till's addresses answers. */
  prefer(peer: LanPeer, url: string): void
  start(): Stop
}

interface DiscoveryOptions {
  /** 0 neither hears nor tells. */
  port: number
  interfaces(): Interfaces
  scope(): string
  urls(): string[]
}

const LIVE_MS = 20_000
const ANNOUNCE_MS = 5000

/** A till that starts again is a new one to the others. */
export const newPeerId = () => randomUUID()

export function createDiscovery(
  { clock, log }: Pick<Till, 'clock' | 'log'>,
  id: string,
  { port, interfaces, scope, urls }: DiscoveryOptions,
): Discovery {
  const heard = new Map<string, LanPeer>()
  let socket: Socket | null = null
  let complained = false

  function hear(datagram: Buffer) {
    const announced = parseAnnounce(datagram, scope(), id)
    if (!announced) return
    const first = heard.get(announced.id)?.urls[0]
    const known = first !== undefined && announced.urls.includes(first)
    const order = known ? [first, ...announced.urls.filter((url) => url !== first)] : announced.urls
    heard.set(announced.id, { id: announced.id, urls: order, heardAt: clock.now() })
  }

  function listen() {
    const opened = createSocket({ type: 'udp4', reuseAddr: true })
    const complain = (error: unknown) => {
      if (!complained) log.warn('[peer] discovery:', messageOf(error))
      complained = true
    }
    opened.on('message', (datagram) => {
      try {
        hear(datagram)
      } catch (error) {
        // Whoever shouts on the network must not end the till.
        complain(error)
      }
    })
    opened.on('error', (error) => {
      complain(error)
      closeSocket(opened)
      // The next announcement opens it anew.
      if (socket === opened) socket = null
    })
    opened.bind(port)
    opened.unref()
    return opened
  }

  function tick() {
    if (port === 0) return
    socket ??= listen()
    for (const [known, { heardAt }] of heard) if (clock.now() - heardAt >= LIVE_MS) heard.delete(known)
    announceAllInterfaces(interfaces(), port, { id, urls: urls(), scope: scope() })
  }

  return {
    live: () => [...heard.values()].filter(({ heardAt }) => clock.now() - heardAt < LIVE_MS),
    prefer(peer, url) {
      peer.urls = [url, ...peer.urls.filter((other) => other !== url)]
    },
    start() {
      tick()
      const stop = clock.every(ANNOUNCE_MS, tick)
      return () => {
        stop()
        if (socket) closeSocket(socket)
        socket = null
      }
    },
  }
}
