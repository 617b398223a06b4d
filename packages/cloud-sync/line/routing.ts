import { ageMs, msLeft } from '@zoltpos/pos-core/age'
import { fieldsOf } from '@zoltpos/pos-core/fields'
import type { Till } from '@zoltpos/till/till'
import {
  failoverCandidates,
  isReplicaRead,
  parseClusterRoute,
  parsePersistedRoute,
  parseWrongGroupNodes,
  pickReplica,
  storeServerOf,
} from './cluster'
import { type HttpAnswer, isHealthy, jsonOf } from './http'
import { beginAnew } from './question'
import { fingerprintOf } from './shop-link'

const SECOND = 1000
const MINUTE = 60 * SECOND

interface RoutingOptions {
  primaryBase: string
  backupBase: string
  token(): string | null
  /** Asks one server; rejects when nothing sound came back. */
  ask(base: string, path: string, options: { timeoutMs: number; token?: string }): Promise<HttpAnswer>
}

/** Not under "cloud.", where the back office's own settings are: "cloud.address" is the shop's, on every receipt. */
const FOLLOWED = 'sync.back_office'

/** Which server the till talks to: the shop's own, the company's home in the cluster, or the backup. */
export function createRouting(
  { db, settings, clock }: Pick<Till, 'db' | 'settings' | 'clock'>,
  { primaryBase, backupBase, token, ask }: RoutingOptions,
) {
  const followed = settings.get(FOLLOWED)
  // The servers of the former back office would get the token of the new one.
  if (followed !== null && followed !== primaryBase) beginAnew({ db })
  if (followed !== primaryBase) settings.set(FOLLOWED, primaryBase)
  const clustered = primaryBase.startsWith('https://')
  let active = primaryBase
  let nodes = clustered ? parsePersistedRoute(settings.json('cloud.cluster_route')) : []
  let storeServer = ''
  let discoveredAt = Number.NEGATIVE_INFINITY
  let lastRefresh = { at: Number.NEGATIVE_INFINITY, base: '', token: '' }
  const penalties = new Map<string, number>()
  const running: { failover?: Promise<void>; refresh?: Promise<boolean> } = {}

  const candidates = () => failoverCandidates(nodes, primaryBase, backupBase)
  const fingerprint = () => fingerprintOf(token())

  const probe = (base: string) =>
    base
      ? ask(base, '/api/health', { timeoutMs: 4 * SECOND }).then(isHealthy, () => false)
      : Promise.resolve(false)

  async function findAnswering() {
    for (const base of [storeServer, ...candidates()]) {
      if (await probe(base)) {
        active = base
        return
      }
    }
  }

  /** Moves to the best server that answers; without any the till stays where it was. */
  function failover(): Promise<void> {
    running.failover ??= findAnswering().finally(() => {
      running.failover = undefined
    })
    return running.failover
  }

  function apply(route: string[]) {
    if (!clustered || route.length === 0) return
    const changed = route.join('\n') !== nodes.join('\n')
    nodes = route
    if (changed) settings.set('cloud.cluster_route', { nodes, fetched_at: clock.now() })
  }

  async function fetchRoute(token: string): Promise<boolean> {
    const company = settings.text('cloud.company_id')
    const servers = [...new Set([active, ...candidates()])].filter((base) => base.startsWith('https://'))
    for (const base of servers.slice(0, 3)) {
      const answer = await ask(base, '/api/cluster/route', { timeoutMs: 6 * SECOND, token }).catch(() => null)
      if (!answer) continue
      const route = jsonOf(answer)
      const { company_id } = fieldsOf(route)
      // Another company's servers would refuse everything that this till sends.
      if (!answer.ok || (company && company_id && company_id !== company)) return false
      const found = parseClusterRoute(route)
      apply(found)
      return found.length > 0
    }
    return false
  }

  function refreshRoute(key = token()): Promise<boolean> {
    if (running.refresh) return running.refresh
    if (!clustered || !key || ageMs(lastRefresh.at, clock.now()) < 30 * SECOND) return Promise.resolve(false)
    lastRefresh = { at: clock.now(), base: active, token: fingerprint() }
    running.refresh = fetchRoute(key)
      .catch(() => false)
      .finally(() => {
        running.refresh = undefined
      })
    return running.refresh
  }

  async function discoverStoreServer() {
    // That of a former shop knows nobody here.
    const key = token()
    if (!key) storeServer = ''
    if (!key) return
    for (const base of candidates().slice(0, 3)) {
      const answer = await ask(base, '/api/storeserver/discover', {
        timeoutMs: 5 * SECOND,
        token: key,
      }).catch(() => null)
      if (!answer?.ok) continue
      const found = storeServerOf(jsonOf(answer))
      storeServer = (await probe(found)) ? found : ''
      return
    }
  }

  return {
    base: () => active,
    nodes: () => [...nodes],
    isStoreServer: (base: string) => base === storeServer,
    onBackup: () => active !== storeServer && active !== (nodes[0] ?? primaryBase),
    reachable: () => probe(active),
    failover,

    /** Another server that may answer this read, so that the home is spared. */
    replicaFor(path: string): string | undefined {
      if (!clustered || nodes.length < 2 || active !== nodes[0] || !isReplicaRead(path)) return undefined
      const well = nodes
        .slice(1)
        .filter((node) => msLeft(penalties.get(node) ?? 0, MINUTE, clock.now()) === 0)
      return pickReplica(well, token() ?? '')
    },
    penalise: (node: string) => void penalties.set(node, clock.now() + MINUTE),

    /** A server said to a token that its company lives elsewhere or is on the move. */
    async follow(answer: HttpAnswer, key: string) {
      if (!clustered) return
      const json = jsonOf(answer)
      if (answer.status === 421) {
        const route = parseWrongGroupNodes(json)
        apply(route)
        if (route.length) await failover()
      } else if (['home_fenced', 'company_moving'].includes(String(fieldsOf(json).reason))) {
        await refreshRoute(key)
      }
    },

    async check() {
      if (ageMs(discoveredAt, clock.now()) > MINUTE) {
        discoveredAt = clock.now()
        await discoverStoreServer()
      }
      await failover()
    },

    async refreshWhenDue() {
      const { at, base, token: known } = lastRefresh
      if (ageMs(at, clock.now()) >= 10 * MINUTE || base !== active || known !== fingerprint())
        await refreshRoute()
    },
  }
}
