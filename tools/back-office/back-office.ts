import { createHash } from 'node:crypto'
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import { createServer as createSecureServer } from 'node:https'
import type { AddressInfo } from 'node:net'
import { buffer } from 'node:stream/consumers'
import { createEscrowService } from '@zoltpos/local-db/key/escrow-service'
import { createDesk, type Desk } from '../assistance/desk'
import { throwAwayAuthority } from '../certificates'
import { type Answer, createHistory } from './answers'
import { OPEN_PATHS, PATHS } from './routes'
import { DEMO_STAFF, demoShop, type Shop } from './shop'
import { openShopFile } from './shop-file'

export const DEMO_TOKEN = 'demo-till'

/** A small back office for development and tests: a demo shop behind the same paths as the real one. */
export interface BackOffice {
  /** Plain HTTP. */
  url: string
  /** The same over HTTPS, signed by an authority that ends with the process. */
  secureUrl: string
  authority: string
  token: string
  shop: Shop
  /** Edits the shop as somebody in the back office would. */
  change(edit: (shop: Shop) => void): void
  requests: ReceivedRequest[]
  /** Where technicians ask to see the till's screen. */
  desk: Desk
  /** Gives a till the key of its database back, by the code that the till shows. */
  approveKey(code: string): boolean
  /** Answers badly from now on; the answer takes it back. */
  fault(fault: Fault): () => void
  close(): Promise<void>
}

interface ReceivedRequest {
  method: string
  /** Without its query. */
  path: string
  query: Record<string, string>
  headers: Record<string, string>
  body: unknown
  status: number
}

export interface Fault {
  /** Every path when absent; a text matches the beginning. */
  path?: string | RegExp
  method?: string
  /** How many requests it hits; all until it is taken back when absent. */
  times?: number
  /** Refuses with this status before anything is written. */
  status?: number
  json?: unknown
  headers?: Record<string, string>
  /** How long its answer takes; the request itself is carried out at once. */
  delayMs?: number
  /** The same, until something has happened. */
  until?: Promise<unknown>
  /** What becomes of an answer whose request was carried out: none, half of it, a changed one, an error, a page. */
  line?: 'drop' | 'cut' | 'falsify' | 'fail' | 'page'
}

export interface BackOfficeOptions {
  /** In place of the demo shop. */
  shop?: Shop
  /** 0 takes any free port. */
  port?: number
  token?: string
  /** Keeps the shop between two runs. */
  file?: string
  onRequest?: (request: ReceivedRequest) => void
  onKeyAsked?: (code: string, device: string) => void
}

const LOCAL = '127.0.0.1'
const MOST_KEPT = 5000
const LONG_BODY = 10_000

export async function startBackOffice(options: BackOfficeOptions = {}): Promise<BackOffice> {
  const { token = DEMO_TOKEN, file } = options
  const kept = file ? openShopFile(file, demoShop()) : null
  const shop = kept?.shop ?? options.shop ?? demoShop()
  const escrow = createEscrowService(shop.keys, options.onKeyAsked)
  const desk = createDesk()
  const requests: ReceivedRequest[] = []
  const faults: Fault[] = []
  const changedSince = createHistory(shop)
  let seq = 1

  /** A second till of the shop says `demo-till-2`, its kitchen display `demo-till-kitchen`. */
  const isTill = (given = '') =>
    given === token ||
    (given.startsWith(`${token}-`) && /^(\d+|kitchen)$/.test(given.slice(token.length + 1)))

  const revisionNow = () =>
    sha256(
      JSON.stringify([
        shop.categories,
        shop.products,
        shop.variants,
        shop.additions,
        shop.promotions,
        shop.pricingRules,
        shop.productPrices,
        shop.stock,
        shop.employees,
        shop.settings,
        shop.modules,
      ]),
    ).slice(0, 12)

  // Asked every few seconds, and for each page of a large catalogue.
  let revision = { seq: 0, text: '' }
  const revisionOf = () => {
    if (revision.seq !== seq) revision = { seq, text: revisionNow() }
    return revision.text
  }

  function save() {
    seq++
    kept?.save()
  }

  async function serve(request: IncomingMessage, response: ServerResponse) {
    const { pathname, searchParams } = new URL(request.url ?? '/', 'http://back-office')
    const { method = 'GET' } = request
    const bytes = await buffer(request)
    const received: ReceivedRequest = {
      method,
      path: pathname,
      query: Object.fromEntries(searchParams),
      headers: request.headers as Record<string, string>,
      body: parse(bytes),
      status: 0,
    }
    requests.push(received)
    if (requests.length > MOST_KEPT) requests.shift()

    const fault = faults.find((each) => hits(each, received))
    if (fault?.times && --fault.times === 0) faults.splice(faults.indexOf(fault), 1)
    const answer = fault?.status
      ? { status: fault.status, json: fault.json ?? { ok: false }, headers: fault.headers }
      : carryOut(received, bytes)
    received.status = answer.status ?? 200
    options.onRequest?.(received)
    if (method !== 'GET' && received.status < 300) save()
    if (fault?.delayMs) await new Promise((next) => setTimeout(next, fault.delayMs))
    await fault?.until
    send(response, answer, fault?.line)
    // A day's tickets with their logos would fill the memory of a demo that runs for weeks.
    if (kept && bytes.length > LONG_BODY) received.body = null
  }

  function carryOut(received: ReceivedRequest, bytes: Buffer): Answer {
    const { method, path, query, headers, body } = received
    const found = findPath(method, path)
    if (!found) return { status: 404, json: { ok: false, reason: 'not_found' } }
    if (!OPEN_PATHS.has(found.name) && !isTill(headers['x-pos-token'])) {
      return { status: 401, json: { ok: false, reason: 'bad_token' } }
    }
    const flaw = bytes.length > 0 && payloadFlaw(headers, bytes)
    if (flaw) return { status: 422, json: { ok: false, reason: flaw } }
    const ask = {
      params: found.params,
      query,
      headers,
      body: (body ?? {}) as Record<string, unknown>,
      shop,
      get rev() {
        return revisionOf()
      },
      changedSince,
      base: `http://${LOCAL}:${port}`,
      escrow,
      desk,
    }
    return PATHS[found.name]!(ask)
  }

  function send(response: ServerResponse, { status = 200, json, pdf, headers }: Answer, line: Fault['line']) {
    if (line === 'drop') return response.destroy()
    if (line === 'fail') return response.writeHead(500).end('{"ok":false,"reason":"internal"}')
    if (line === 'page') return response.writeHead(200).end('<h1>We are back soon</h1>')
    const body = pdf ?? Buffer.from(json === undefined ? '' : JSON.stringify(json))
    response.writeHead(status, {
      'Content-Type': pdf ? 'application/pdf' : 'application/json',
      'Content-Length': body.length,
      'X-Payload-Bytes': body.length,
      'X-Payload-Sha256': sha256(body),
      'X-Zolt-Seq': seq,
      ...headers,
    })
    if (line === 'cut') return response.write(body.subarray(0, body.length / 2), () => response.destroy())
    response.end(line === 'falsify' ? body.map((byte) => (byte === 0x31 ? 0x32 : byte)) : body)
  }

  const handler = (request: IncomingMessage, response: ServerResponse) => {
    serve(request, response).catch((error) => {
      console.error('[back office]', error)
      response.destroy()
    })
  }
  const authority = throwAwayAuthority('ZoltPOS demo back office')
  const servers = [createServer(handler), createSecureServer(authority.issue('localhost', LOCAL), handler)]
  // Tills ask every 5 s, which is when Node would close the line that they are about to use.
  for (const server of servers) server.keepAliveTimeout = 60_000
  const port = await listen(servers[0]!, options.port ?? 0)
  const securePort = await listen(servers[1]!, options.port ? options.port + 1 : 0)

  return {
    url: `http://${LOCAL}:${port}`,
    secureUrl: `https://${LOCAL}:${securePort}`,
    authority: authority.certificate,
    token,
    shop,
    change(edit) {
      edit(shop)
      save()
    },
    requests,
    desk,
    approveKey: escrow.approve,
    fault(fault) {
      const kept = { ...fault }
      faults.unshift(kept)
      return () => void (faults.includes(kept) && faults.splice(faults.indexOf(kept), 1))
    },
    async close() {
      await Promise.all(
        servers.map((server) => {
          const closed = new Promise((done) => server.close(done))
          server.closeAllConnections()
          return closed
        }),
      )
      kept?.close()
    },
  }
}

const listen = (server: Server, port: number) =>
  new Promise<number>((done, fail) => {
    server.once('error', fail)
    server.listen(port, LOCAL, () => done((server.address() as AddressInfo).port))
  })

const sha256 = (data: string | Buffer) => createHash('sha256').update(data).digest('hex')

function parse(bytes: Buffer): unknown {
  try {
    return JSON.parse(bytes.toString('utf8'))
  } catch {
    return bytes.length ? bytes.toString('utf8') : null
  }
}

function payloadFlaw(headers: Record<string, string>, bytes: Buffer): string | null {
  const { 'x-payload-bytes': size, 'x-payload-sha256': hash } = headers
  if (size && size !== String(bytes.length)) return 'payload_incomplete'
  return hash && hash !== sha256(bytes) ? 'payload_corrupt' : null
}

const hits = ({ path = '', method }: Fault, received: ReceivedRequest) =>
  (!method || method === received.method) &&
  (typeof path === 'string' ? received.path.startsWith(path) : path.test(received.path))

const patterns = Object.keys(PATHS).map((name) => {
  const [method, path = ''] = name.split(' ')
  return { name, method, expression: new RegExp(`^${path.replace(/:\w+/g, '([^/]+)')}$`) }
})

function findPath(method: string, path: string) {
  for (const { name, method: wanted, expression } of patterns) {
    const match = method === wanted && expression.exec(path)
    if (match) return { name, params: match.slice(1).map(decodeURIComponent) }
  }
  return null
}

if (process.argv[1]?.endsWith('back-office.ts')) {
  const office = await startBackOffice({
    port: Number(process.argv[2] ?? 8790),
    onRequest: ({ method, path, status }) => console.log(status, method, path),
  })
  console.log(`Back office of "${office.shop.company.business_name}" at ${office.url}, token ${office.token}`)
  for (const { name, role, code, pin } of DEMO_STAFF) console.log(`  ${code} / ${pin}  ${name}, ${role}`)
}
