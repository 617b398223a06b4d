import { connect } from 'node:net'
import { networkInterfaces } from 'node:os'

export interface LanAddress {
  address: string
  /** Length of the subnet's prefix in bits. */
  prefix: number
}

/** This device's addresses on its local networks. */
export const lanIPv4s = (): LanAddress[] =>
  Object.values(networkInterfaces())
    .flatMap((addresses) => addresses ?? [])
    .filter(
      ({ family, internal, address }) => family === 'IPv4' && !internal && !address.startsWith('169.254.'),
    )
    .map(({ address, netmask }) => ({ address, prefix: maskToPrefix(netmask || '255.255.255.0') }))

export const maskToPrefix = (mask: string): number => ipToInt(mask).toString(2).replaceAll('0', '').length

export const ipToInt = (ip: string): number =>
  ip.split('.').reduce((sum, part) => sum * 256 + (Number(part) || 0), 0)

export const intToIp = (value: number): string =>
  [24, 16, 8, 0].map((shift) => (value >>> shift) & 255).join('.')

const SMALLEST_PREFIX = 22
const WORKERS = 96
const CONNECT_MS = 350

/** Every other address of the subnets that are small enough to search, each with the address to ask from. */
export function scanCandidates(own: readonly LanAddress[]): { ip: string; from: string }[] {
  const found = new Map<string, string>()
  for (const { address, prefix } of own) {
    if (prefix < SMALLEST_PREFIX) continue
    const size = 2 ** (32 - prefix)
    const network = ipToInt(address) - (ipToInt(address) % size)
    for (let host = 1; host <= size - 2; host++) {
      const ip = intToIp(network + host)
      if (ip !== address && !found.has(ip)) found.set(ip, address)
    }
  }
  return [...found].map(([ip, from]) => ({ ip, from }))
}

/** The devices of the local networks that accept a connection on the port. */
export async function scanNetworkPrinters(
  port: number,
  own = lanIPv4s(),
): Promise<{ ip: string; port: number }[]> {
  const candidates = scanCandidates(own).values()
  const found: string[] = []
  const worker = async () => {
    for (const { ip, from } of candidates) if (await answers(ip, port, from)) found.push(ip)
  }
  await Promise.all(Array.from({ length: WORKERS }, worker))
  return found.sort((a, b) => ipToInt(a) - ipToInt(b)).map((ip) => ({ ip, port }))
}

function answers(host: string, port: number, localAddress: string): Promise<boolean> {
  return new Promise((done) => {
    const socket = connect({ host, port, localAddress })
    const end = (open: boolean) => {
      socket.destroy()
      done(open)
    }
    socket.setTimeout(CONNECT_MS, () => end(false))
    socket.once('error', () => end(false))
    socket.once('connect', () => end(true))
  })
}
