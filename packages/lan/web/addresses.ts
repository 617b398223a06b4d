import { type NetworkInterfaceInfo, networkInterfaces } from 'node:os'

export type Interfaces = NodeJS.Dict<NetworkInterfaceInfo[]>

/** An address under which phones and other tills may reach this one; the highest score is the likeliest. */
interface LanCandidate {
  ip: string
  name: string
  score: 0 | 1 | 2 | 3
}

/** They lead to other networks than the shop's. */
const VIRTUAL_IFACE_RE =
  /vethernet|hyper-v|hyperv|vpn|nord|lynx|openvpn|tailscale|wireguard|zerotier|docker|wsl|virtualbox|vmware|bluetooth|loopback/i

const isLinkLocal = (ip: string) => ip.startsWith('169.254.')

/** What this machine has; with `only`, as if that address were all. Tests and demos keep to the loopback one. */
export function readInterfaces(only?: string): Interfaces {
  const all = networkInterfaces()
  if (!only) return all
  const chosen = Object.entries(all).map(([name, addresses = []]) => [
    name,
    addresses.filter(({ address }) => address === only).map((each) => ({ ...each, internal: false })),
  ])
  return Object.fromEntries(chosen)
}

const ipv4Of = (interfaces: Interfaces) =>
  Object.entries(interfaces).flatMap(([name, addresses = []]) =>
    addresses.filter(({ family }) => family === 'IPv4').map((each) => ({ name, ...each })),
  )

export function listLanCandidates(interfaces: Interfaces): LanCandidate[] {
  return ipv4Of(interfaces)
    .filter(
      ({ name, address, internal }) => !internal && !isLinkLocal(address) && !VIRTUAL_IFACE_RE.test(name),
    )
    .map(({ name, address }) => ({ ip: address, name, score: scoreOf(address) }))
    .sort((a, b) => b.score - a.score)
}

function scoreOf(ip: string): LanCandidate['score'] {
  if (ip.startsWith('192.168.')) return 3
  if (/^172\.(1[6-9]|2\d|3[01])\./.test(ip)) return 2
  return ip.startsWith('10.') ? 1 : 0
}

/** Any card may lead to the internet, also a phone's or a virtual one; those of the shop's network come first. */
export function waysOut(interfaces: Interfaces): string[] {
  const likely = listLanCandidates(interfaces).map(({ ip }) => ip)
  return [...new Set([...likely, ...lanIfaces(interfaces).map(({ address }) => address)])]
}

/** Where announcements are sent from. */
export const lanIfaces = (interfaces: Interfaces) =>
  ipv4Of(interfaces)
    .filter(({ address, internal }) => !internal && address && !isLinkLocal(address))
    .map(({ address, netmask }) => ({ address, netmask }))

/** The address that reaches everybody on the subnet. */
export function directedBroadcast(address: string, netmask: string): string | null {
  const octets = [address, netmask].map((text) => text.split('.').map(Number))
  if (octets.some((list) => list.length !== 4 || !list.every(Number.isInteger))) return null
  const [host, mask] = octets as [number[], number[]]
  return host.map((octet, at) => octet | (~mask[at]! & 255)).join('.')
}

/** Whether a Host header names this server itself: a signature made for one till must not serve at another. */
export function isSelfHost(host: string, port: number, interfaces: Interfaces): boolean {
  const [, name, given] = /^([\d.]+|localhost):(\d+)$/i.exec(host.trim()) ?? []
  if (!name || port === 0 || Number(given) !== port) return false
  return (
    /^(localhost|127\.0\.0\.1)$/i.test(name) || ipv4Of(interfaces).some(({ address }) => address === name)
  )
}

/** Node writes an IPv4 client of a server that also speaks IPv6 as "::ffff:192.168.1.30". */
export function remoteIPv4(address: string | undefined): string | null {
  const ip = (address ?? '').replace(/^::ffff:/i, '')
  return /^\d{1,3}(\.\d{1,3}){3}$/.test(ip) ? ip : null
}
