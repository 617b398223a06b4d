import { ipToInt, type LanAddress, lanIPv4s } from './lan'

export interface Target {
  host: string
  port: number
}

export const RAW_PORT = 9100
const LAST_PORT = 65_535

export const portOr = (value: unknown, usual: number) => {
  const port = Number.parseInt(String(value), 10)
  return port > 0 && port <= LAST_PORT ? port : usual
}

/** A network printer's host and port, however somebody typed them. */
export function parseTcpTarget(address: unknown): Target | null {
  const text = String(address ?? '')
    .trim()
    .replace(/^tcp:\/\//i, '')
  const colon = text.lastIndexOf(':')
  const host = (colon < 0 ? text : text.slice(0, colon)).trim()
  return host ? { host, port: colon < 0 ? RAW_PORT : portOr(text.slice(colon + 1), RAW_PORT) } : null
}

export const keyOf = ({ host, port }: Target) => `${host.toLowerCase()}:${port}`

/** Names one physical printer, whoever addresses it. */
export function printerKey(address: unknown): string | null {
  const target = parseTcpTarget(address)
  return target && keyOf(target)
}

/** The system chooses the network card. */
export const ANY_CARD = undefined
export type Source = string | typeof ANY_CARD

/** Where to call a printer from: its own subnet first, then as the system likes, then the other cards. */
export function sourceCandidates(host: string, own: readonly LanAddress[] = lanIPv4s()): Source[] {
  const near = own.filter(({ address, prefix }) => sameSubnet(address, host, prefix))
  const far = own.filter((address) => !near.includes(address))
  const addresses = (list: LanAddress[]) => list.map(({ address }) => address)
  return [...new Set([...addresses(near), ANY_CARD, ...addresses(far)])]
}

function sameSubnet(a: string, b: string, prefix: number): boolean {
  if (prefix < 1 || prefix > 32) return false
  const size = 2 ** (32 - prefix)
  return Math.floor(ipToInt(a) / size) === Math.floor(ipToInt(b) / size)
}
