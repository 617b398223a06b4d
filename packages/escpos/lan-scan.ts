import { intToIp, ipToInt, type LanAddress, lanIPv4s } from './lan'
import { openSocket } from './tcp'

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

const answers = (host: string, port: number, from: string) =>
  openSocket({ host, port }, from, CONNECT_MS).then(
    (socket) => {
      socket.destroy()
      return true
    },
    () => false,
  )
