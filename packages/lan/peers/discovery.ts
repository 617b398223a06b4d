import { randomUUID } from 'node:crypto'
import { createSocket, type Socket } from 'node:dgram'
import { storedRecord } from '@zoltpos/local-db/stored-json'
import { ageMs } from '@zoltpos/pos-core/age'
import { messageOf } from '@zoltpos/pos-core/message-of'
import type { Stop } from '@zoltpos/runtime/clock'
import type { Till } from '@zoltpos/till/till'
import type { Interfaces } from '../web/addresses'
import {
  type Announcement,
  announceAllInterfaces,
  closeSocket,
  parseAnnounce,
  signAnnounce,
} from './announce'
import type { PeerFetch } from './client'
import type { PeerKey } from './key'
import { safeEqualHex } from './signing'

export interface LanPeer {
  id: string
  /** Those that answered; the one that last did stands first. */
  urls: string[]
  answeredAt: number
}

export interface Discovery {
  /** Tills that have answered within the last 20 s. */
  live(): LanPeer[]
  /** The tills around have had time to answer the first announcement: before, a till that has just started knows none. */
  lookedAround: Promise<void>
  /** A till that has asked for this one, and signed it: it needn't be asked in turn. */
  met(id: string, url: string): void
  /** Remembers which of a till's addresses answers. */
  prefer(peer: LanPeer, url: string): void
  /** A till has signed an answer, whatever it was asked. */
  answeredAt(url: string): void
  start(): Stop
}

interface DiscoveryOptions {
  /** 0 neither hears nor tells. */
  port: number
  interfaces(): Interfaces
  scope(): string
  urls(): string[]
  fetch: PeerFetch
  /** Of this till's web server. */
  webPort(): number
  /** Whether an address leads to this very till. */
  isSelf(host: string): boolean
  key: Pick<PeerKey, 'current'>
}

const LIVE_MS = 20_000
const ANNOUNCE_MS = 5000
const FIRST_LOOK_MS = 2000
const ANSWER_MS = 1500

/** More tills than any shop has, and more addresses than any till. */
const MOST = { tills: 40, urls: 8, asked: 16, askedAtOnce: 4 }

/** A till that starts again is a new one to the others. */
export const newPeerId = () => randomUUID()

/**
 * Anybody on the shop's Wi-Fi can announce himself. Whoever does is asked, and counts as a till once his answer is signed
 * with the shop's key; until then nobody waits for him.
 */
export function createDiscovery(
  { clock, log }: Pick<Till, 'clock' | 'log'>,
  id: string,
  { port, interfaces, scope, urls, fetch, webPort, isSelf, key }: DiscoveryOptions,
): Discovery {
  const known = new Map<string, LanPeer>()
  /** Where the announcements came from that are looked into, of those that anybody may have sent. */
  const asking: string[] = []
  /** Tills that are being asked because their announcement had the shop's key. */
  const expected = new Set<string>()
  let socket: Socket | null = null
  let complained = false
  let looked = () => {}
  const lookedAround = new Promise<void>((done) => {
    if (port === 0) done()
    looked = done
  })

  const isLive = ({ answeredAt }: LanPeer) => ageMs(answeredAt, clock.now()) < LIVE_MS

  async function hear(datagram: Buffer, from: string) {
    const announced = parseAnnounce(datagram, scope(), id)
    if (!announced) return
    // However many strangers there are, they can't keep the shop's own tills from being asked.
    if (safeEqualHex(announced.sig, signAnnounce(key.current(), announced))) {
      if (expected.has(announced.id)) return
      expected.add(announced.id)
      return look(announced).finally(() => expected.delete(announced.id))
    }
    if (asking.length >= MOST.asked) return
    if (asking.filter((other) => other === from).length >= MOST.askedAtOnce) return
    asking.push(from)
    return look(announced).finally(() => asking.splice(asking.indexOf(from), 1))
  }

  async function look(announced: Announcement) {
    const peer = known.get(announced.id)
    // It comes in on several ways at once.
    if (peer ? ageMs(peer.answeredAt, clock.now()) < ANNOUNCE_MS / 2 : known.size >= MOST.tills) return
    const asked = announced.urls.filter((url) => hostOf(url) && !isSelf(hostOf(url))).slice(0, MOST.urls)
    const answers = await Promise.all(asked.map((url) => isTill(url, announced.id)))
    const answering = asked.filter((_, at) => answers[at])
    if (answering.length > 0) answered(announced.id, answering)
  }

  function answered(tillId: string, addresses: string[]) {
    // Started again, it is a new one at its old address.
    for (const { id, urls } of known.values())
      if (id !== tillId && urls.some((url) => addresses.includes(url))) known.delete(id)
    const first = known.get(tillId)?.urls[0]
    const order = first && addresses.includes(first) ? [...new Set([first, ...addresses])] : addresses
    known.set(tillId, { id: tillId, urls: order, answeredAt: clock.now() })
  }

  /** A signed answer under another name is a till's too, but not the one that was announced. */
  async function isTill(url: string, announcedId: string): Promise<boolean> {
    const path = `/peer/hello?company_id=${encodeURIComponent(scope())}&till=${id}&port=${webPort()}`
    const { ok, status, verified, text } = await fetch(url + path, { timeoutMs: ANSWER_MS })
    // Until 1.3: tills of 1.1 don't know the question, but sign that they don't.
    return verified && (status === 404 || (ok && storedRecord(text)?.till === announcedId))
  }

  function listen() {
    const opened = createSocket({ type: 'udp4', reuseAddr: true })
    const complain = (error: unknown) => {
      if (!complained) log.warn('[peer] discovery:', messageOf(error))
      complained = true
    }
    // Whoever shouts on the network must not end the till.
    opened.on('message', (datagram, { address }) => void hear(datagram, address).catch(complain))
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
    for (const peer of known.values()) if (!isLive(peer)) known.delete(peer.id)
    const announcement = { id, urls: urls(), scope: scope() }
    announceAllInterfaces(interfaces(), port, {
      ...announcement,
      sig: signAnnounce(key.current(), announcement),
    })
  }

  return {
    lookedAround,
    live: () => [...known.values()].filter(isLive),
    met(tillId, url) {
      if (tillId !== id && !known.has(tillId) && known.size < MOST.tills) answered(tillId, [url])
    },
    prefer(peer, url) {
      peer.urls = [url, ...peer.urls.filter((other) => other !== url)]
    },
    answeredAt(url) {
      for (const peer of known.values())
        if (peer.urls.some((own) => url.startsWith(`${own}/`))) peer.answeredAt = clock.now()
    },
    start() {
      tick()
      clock.after(FIRST_LOOK_MS, looked)
      const stop = clock.every(ANNOUNCE_MS, tick)
      return () => {
        stop()
        if (socket) closeSocket(socket)
        socket = null
      }
    },
  }
}

/** Address and port of a till's web server; empty for anything else that somebody may announce. */
const hostOf = (url: string): string => /^http:\/\/(\d{1,3}(?:\.\d{1,3}){3}:\d{1,5})$/.exec(url)?.[1] ?? ''
