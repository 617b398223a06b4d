import { createSocket, type Socket } from 'node:dgram'
import { storedRecord } from '@zoltpos/local-db/stored-json'
import { textOf } from '@zoltpos/pos-core/fields'
import { directedBroadcast, type Interfaces, lanIfaces } from '../web/addresses'
import { sameStore } from './scope'
import { hmacHex } from './signing'

export interface Announcement {
  /** A new one at each start of a till. */
  id: string
  /** Of its web server, the best first. */
  urls: string[]
  scope: string
  /** Shows that the sender has the shop's key; one that has none yet doesn't sign. Until 1.3: nor do tills of 1.1. */
  sig?: string
}

/** Never the first line of a request's text, nor of an answer's. */
const ANNOUNCE = 'announce'

export const signAnnounce = (key: Buffer | null, { id, urls, scope }: Announcement): string | undefined =>
  key ? hmacHex(key, [ANNOUNCE, id, scope, ...urls].join('\n')) : undefined

/** Null for what isn't an announcement of another till of the same company. */
export function parseAnnounce(datagram: Buffer, scope: string, ownId: string): Announcement | null {
  const sent = storedRecord(datagram.toString('utf8'))
  const id = textOf(sent?.id)
  if (!id || id === ownId || !sameStore(scope, sent?.scope)) return null
  const several = Array.isArray(sent?.urls) && sent.urls.length > 0
  const urls = (several ? (sent.urls as unknown[]) : [sent?.url]).map(textOf).filter(Boolean)
  return urls.length > 0 ? { id, urls, scope, sig: textOf(sent?.sig) } : null
}

/** Also one that an error has closed before. */
export function closeSocket(socket: Socket) {
  try {
    socket.close()
  } catch {}
}

const EVERYBODY = '255.255.255.255'

/**
 * From each address of this machine: a single socket would only reach the network behind the default route. What keeps
 * to the loopback address only speaks to its own subnet.
 */
export function announceAllInterfaces(interfaces: Interfaces, port: number, announcement: Announcement) {
  if (announcement.urls.length === 0) return
  const datagram = Buffer.from(JSON.stringify(announcement))
  for (const { address, netmask } of lanIfaces(interfaces)) {
    const socket = createSocket({ type: 'udp4', reuseAddr: true })
    const end = () => closeSocket(socket)
    socket.on('error', end)
    socket.bind(0, address, () => {
      const targets = [directedBroadcast(address, netmask), address.startsWith('127.') ? null : EVERYBODY]
      socket.setBroadcast(true)
      for (const target of targets) if (target) socket.send(datagram, port, target, () => {})
      setTimeout(end, 400).unref()
    })
    socket.unref()
  }
}
