import type { CloudAnswer, CloudDoor, CloudRequest, Outbox } from '@zoltpos/till/cloud'
import type { Till } from '@zoltpos/till/till'
import { createBusyGate } from './busy-gate'
import {
  type HttpAnswer,
  type HttpAsk,
  jsonOf,
  netFetch,
  PayloadIntegrityError,
  retryAfterSeconds,
  signPayload,
} from './http'
import { parseLongJson } from './long-json'
import { createOnlineFlag, PATIENCE_MS } from './online-flag'
import { answerOf } from './refusals'
import { createRouting } from './routing'
import { createShopLink, type TimedRequest } from './shop-link'
import { createThrottle } from './throttle'

const NOBODY = { ok: false, status: 0, reason: 'network_error' } as const

interface CloudOptions {
  primaryBase: string
  backupBase: string
  /** The till's own version, named in every request. */
  version: string
  /** Sends one outbox; the till that it needs exists only after this door. */
  flush?: (outbox: Outbox) => void
  /** Other ways to the back office; they too exist only after this door. */
  detour?: () => Detour
}

/** For a till whose straight way to the internet is closed: another of its addresses, or another till of the shop. */
interface Detour {
  /** Looks whether one is needed. */
  refresh(): Promise<void>
  localAddress(): string | undefined
  /** The till that carries this one's requests; null when they go out directly. */
  peerBase(): string | null
  send(path: string, ask: HttpAsk): Promise<HttpAnswer>
}

type Sending = Omit<HttpAsk, 'signal'> & { timeoutMs: number; silence?: AbortSignal }

type CloudParts = Pick<Till, 'db' | 'settings' | 'clock' | 'events' | 'log'>

/** From this size on, reading an answer at once would be felt at the register. */
const LONG_ANSWER = 256 * 1024

/** Whoever is offline hears so at once, but for the time in which a line that is back answers. */
const OFFLINE_LOOK_MS = 300

export function createCloud(parts: CloudParts, options: CloudOptions): CloudDoor {
  const { clock, events, log } = parts
  const userAgent = `ZoltPOS/${options.version} (${process.platform}; ${process.arch})`
  const gate = createBusyGate(clock, (until) => events.emit('cloud:busy-change', until))
  let checked = false
  // The newest change of the company's data that an answer told of. A copy that lags behind it must not answer.
  let highestSeq = 0
  let aheadMs: number | null = null

  const link = createShopLink(parts, (token, ask) => exchange(token, ask))
  const { token } = link
  const routing = createRouting(parts, {
    primaryBase: options.primaryBase,
    backupBase: options.backupBase,
    token,
    ask: (base, path, { timeoutMs, token: key }) =>
      send(base, path, {
        timeoutMs,
        headers: key ? { 'X-POS-Token': key, Accept: 'application/json' } : {},
      }),
  })

  const line = createOnlineFlag(parts, routing.reachable)

  /** `heardAt`: when its head came. A long body takes its time. */
  const note = ({ headers }: HttpAnswer, heardAt = clock.now()) => {
    const seq = Number(headers['x-zolt-seq'])
    if (Number.isSafeInteger(seq) && seq > highestSeq) highestSeq = seq
    const date = Date.parse(headers.date ?? '')
    if (Number.isFinite(date)) aheadMs = heardAt - date
  }

  async function send(
    base: string,
    path: string,
    { timeoutMs, silence, ...given }: Sending,
  ): Promise<HttpAnswer> {
    const { method = 'GET', body } = given
    const headers: Record<string, string> = { 'User-Agent': userAgent, ...given.headers }
    // One patience for all servers that are tried.
    const patience = AbortSignal.timeout(timeoutMs)
    let heardAt: number | undefined
    const heard = () => {
      heardAt = clock.now()
      given.heard?.()
    }
    const ask = {
      ...given,
      headers,
      heard,
      signal: silence ? AbortSignal.any([patience, silence]) : patience,
    }
    if (routing.isStoreServer(base)) return netFetch(base + path, ask)
    if (gate.pauses(method, path)) return busyAnswer(gate.secondsLeft())

    if (body) Object.assign(headers, signPayload(body))
    const reads = method === 'GET' && highestSeq > 0
    if (reads) headers['X-Zolt-Min-Seq'] = String(highestSeq)
    const detour = options.detour?.()
    const relayed = detour?.peerBase() ? detour : null
    const direct = { ...ask, localAddress: detour?.localAddress() }
    let node = !relayed && reads && base === routing.base() && routing.replicaFor(path)
    while (node && !ask.signal.aborted) {
      const answer = await netFetch(node + path, direct).catch(() => null)
      if (answer && answer.status < 500 && answer.status !== 421 && answer.status !== 429) {
        note(answer, heardAt)
        return answer
      }
      routing.penalise(node)
      node = routing.replicaFor(path)
    }

    const answer = await (relayed ? relayed.send(path, ask) : netFetch(base + path, direct))
    if (answer.status === 429) gate.note(retryAfterSeconds(answer.headers))
    const key = headers['X-POS-Token']
    if ((answer.status === 421 || answer.status === 503) && key) {
      routing.follow(answer, key).catch((error) => log.warn('[cloud] cluster:', error))
    }
    note(answer, heardAt)
    return answer
  }

  /** Ends a request that somebody waits for in vain. */
  function watchSilence() {
    const silence = new AbortController()
    let isHeard = false
    const stop = line.whenSilent(() => isHeard || silence.abort())
    const heard = () => {
      isHeard = true
      stop()
    }
    return { silence: silence.signal, heard }
  }

  async function request(ask: CloudRequest): Promise<CloudAnswer> {
    const { background, timeoutMs = background ? 10_000 : PATIENCE_MS } = ask
    const key = token()
    if (!key) return { ok: false, status: 0, reason: 'no_pos_token' }
    if (!background && !line.now() && !(await line.answersWithin(OFFLINE_LOOK_MS))) return NOBODY
    const watch = background ? null : watchSilence()
    const answer = await exchange(key, { ...ask, timeoutMs }, watch)
    watch?.heard()
    link.heard(key, answer)
    return answer
  }

  async function exchange(
    key: string,
    { method = 'GET', path, body, bytes, ...ask }: TimedRequest,
    watch: ReturnType<typeof watchSilence> | null = null,
  ): Promise<CloudAnswer> {
    try {
      const answer = await send(routing.base(), path, {
        method,
        timeoutMs: ask.timeoutMs,
        leaving: ask.leaving,
        ...watch,
        body: body === undefined ? bytes : JSON.stringify(body),
        headers: {
          Accept: 'application/json',
          ...(body !== undefined && { 'Content-Type': 'application/json' }),
          ...(bytes !== undefined && { 'Content-Type': 'application/octet-stream' }),
          ...ask.headers,
          'X-POS-Token': key,
        },
      })
      // Whoever gets an answer first brings the till back, not only the next look at the network.
      if (!line.now()) void line.check()
      return answerOf(answer, ask.measured ? {} : await readJson(answer))
    } catch (error) {
      if (error instanceof PayloadIntegrityError) log.warn(`[cloud] ${path.split('?')[0]}:`, error.message)
      return NOBODY
    }
  }

  return {
    token,
    shopFault: link.fault,
    online: line.now,
    onOnlineChange: line.onChange,
    base: routing.base,
    localAddress: () => options.detour?.().localAddress(),
    nodes: routing.nodes,
    onBackup: routing.onBackup,
    busyUntil: gate.until,
    request,
    time: () => (aheadMs === null ? null : clock.now() - aheadMs),
    flush: (outbox) => options.flush?.(outbox),
    reachable: routing.reachable,
    throttled: createThrottle(parts, line, routing.failover),

    async checkNetwork() {
      // At the start somebody may be waiting for lists: a dead line is found out before better servers are looked for.
      if (!checked) await line.check()
      checked = true
      await options.detour?.().refresh()
      await routing.check()
      await line.check()
      // One that is too slow for whoever waits still takes and gives everything else.
      await link.check()
      if (line.now()) await routing.refreshWhenDue()
    },
  }
}

const readJson = (answer: HttpAnswer): unknown =>
  answer.bytes.length < LONG_ANSWER ? jsonOf(answer) : parseLongJson(answer.bytes).catch(() => undefined)

/** What the back office would answer, without asking it. */
function busyAnswer(seconds: number): HttpAnswer {
  const body = { ok: false, reason: 'overloaded', paused: true, retry_after: seconds }
  return {
    ok: false,
    status: 429,
    headers: { 'retry-after': String(seconds) },
    bytes: Buffer.from(JSON.stringify(body)),
  }
}
