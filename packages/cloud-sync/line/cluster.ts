import { createHash } from 'node:crypto'
import { isIPv4 } from 'node:net'
import { type Fields, fieldsOf } from '@zoltpos/pos-core/fields'

// The back office may run on several servers: one is the company's home, the others hold copies of it.

const MOST_NODES = 10

/** The distinct entries in their order, at most ten. */
const cap = (bases: (string | null)[]) =>
  [...new Set(bases.filter((base) => base !== null && base !== ''))].slice(0, MOST_NODES) as string[]

/** The address of a server as it is kept; null when requests with the till's token must not go there. */
function normalizeNodeBase(text: unknown): string | null {
  const wanted = typeof text === 'string' ? text.trim() : ''
  if (wanted.length > 255 || !URL.canParse(wanted)) return null
  const url = new URL(wanted)
  if (url.protocol !== 'https:' || !url.hostname || url.username || url.password) return null
  if (url.search || url.hash || /[?#]/.test(wanted)) return null
  return url.origin + url.pathname.replace(/\/+$/, '')
}

const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : [])

/** The cluster's servers, the home first; none when the answer is no route. */
export function parseClusterRoute(json: unknown): string[] {
  const { ok, nodes } = fieldsOf(json)
  if (ok !== true) return []
  const known = listOf(nodes).map(fieldsOf)
  const isHome = ({ role }: Fields) => role === 'home'
  const sorted = [...known.filter(isHome), ...known.filter((node) => !isHome(node))]
  return cap(sorted.map(({ base_url }) => normalizeNodeBase(base_url)))
}

/** Where a server that isn't the company's sends it; none when the answer says something else. */
export function parseWrongGroupNodes(json: unknown): string[] {
  const { reason, nodes } = fieldsOf(json)
  if (reason !== 'wrong_group') return []
  return cap(
    listOf(nodes).map((node) => normalizeNodeBase(typeof node === 'string' ? node : fieldsOf(node).base_url)),
  )
}

export const parsePersistedRoute = (stored: unknown) =>
  cap(listOf(fieldsOf(stored).nodes).map(normalizeNodeBase))

/** Where the back office may be, in the order in which it is tried. A cluster makes the backup needless. */
export const failoverCandidates = (nodes: string[], primary: string, backup: string) =>
  [...new Set([...nodes, primary, nodes.length ? '' : backup])].filter(Boolean)

const REPLICA_READS = new Set([
  '/api/pos/changes',
  '/api/pos/peers',
  '/api/pos/fiscal/tests/pending',
  '/api/pos/phone/pending',
  '/api/pos/print-jobs/pending',
  '/api/pos/printer/scans/pending',
  '/api/pos/selforder/pending',
  '/api/pos/online/pending',
  '/api/pos/kiosk/pending',
  '/api/pos/delivery/orders',
  '/api/pos/sync/rev',
  '/api/sync/pull',
])

export const isReplicaRead = (path: string) => REPLICA_READS.has(path.split('?')[0]!)

/** The same till always reads from the same copy, so its answers never go back in time. */
export function pickReplica(replicas: string[], token: string): string | undefined {
  const hash = createHash('sha256')
    .update(token || 'x')
    .digest('hex')
  return replicas[Number.parseInt(hash.slice(0, 8), 16) % replicas.length]
}

/** The shop's own server, if the back office names one on a private network. */
export function storeServerOf(json: unknown): string {
  const servers = listOf(fieldsOf(json).servers)
    .map(fieldsOf)
    .filter(({ private_ip }) => isPrivateAddress(private_ip))
  const found = servers.find(({ online }) => online) ?? servers[0]
  return found ? `http://${found.private_ip}:${Number(found.port) || 8787}` : ''
}

// The till's token travels there in the clear, so never beyond the shop's own network.
const isPrivateAddress = (address: unknown) =>
  typeof address === 'string' &&
  isIPv4(address) &&
  /^(10\.|192\.168\.|172\.(1[6-9]|2\d|3[01])\.|169\.254\.|127\.)/.test(address)
