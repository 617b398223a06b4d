import { createReadStream } from 'node:fs'
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import type { AddressInfo, Socket } from 'node:net'
import { pipeline } from 'node:stream/promises'
import type { Log } from '@zoltpos/runtime/log'
import { letOthers } from '@zoltpos/runtime/turns'
import type { PeerGuard, PeerProof } from '../peers/guard'
import { sha256Of } from '../peers/signing'
import { remoteIPv4 } from './addresses'
import { readBody } from './body'
import { BODY_LIMIT, createRouter, decoded, JSON_TEXT, type Routes, refuse, type WebAnswer } from './routes'

export interface WebServer {
  port: number
  close(): Promise<void>
}

interface WebServerOptions {
  routes: Routes
  guard: PeerGuard
  /** The address to listen on. */
  host: string
  log: Log
}

const SECOND = 1000
/** In all, and from one address: a single phone must leave room for everybody else. */
const MOST_CONNECTIONS = 500
const MOST_OF_ONE = 40
/** On one connection. Phones and tills wait for an answer before they ask again. */
const MOST_UNANSWERED = 4

/** However much one address asks for, everybody else is heard between two of its requests. */
function createTurns() {
  const last = new Map<string, Promise<void>>()
  return async (client: string) => {
    const turn = (last.get(client) ?? Promise.resolve()).then(letOthers)
    last.set(client, turn)
    await turn
    if (last.get(client) === turn) last.delete(client)
  }
}

/** For phones, guests and the shop's other tills. Whatever lies under `/peer/` is for tills that know the shop's key. */
export async function startWebServer({ routes, guard, host, log }: WebServerOptions): Promise<WebServer> {
  const routeOf = createRouter(routes)
  const turnOf = createTurns()

  async function serve(request: IncomingMessage, response: ServerResponse) {
    const { method = 'GET', url: target = '/' } = request
    const url = URL.canParse(target, 'http://till') ? new URL(target, 'http://till') : null
    const found = url && routeOf(method, url.pathname)

    let proof: PeerProof | null = null
    if (found?.path.startsWith('/peer/') || decoded(target).toLowerCase().startsWith('/peer/')) {
      const checked = guard.check(request)
      // An answer that differs by path would tell a stranger which ones exist.
      if (!checked.ok) return send(response, peerRefusal(checked.reason), null)
      proof = checked
    }
    if (!found) return send(response, refuse(404, 'not_found'), proof)

    const { route, params } = found
    const header = (name: string) => [request.headers[name]].flat()[0]
    if (route.admits && !route.admits({ header })) return send(response, refuse(401), proof)
    const body = await readBody(request, route.limit ?? BODY_LIMIT)
    if (!body.ok) return send(response, refuse(body.status, body.reason), proof)
    if (proof && sha256Of(body.raw) !== proof.bodySha) {
      return send(response, peerRefusal('body_mismatch'), null)
    }
    const client = remoteIPv4(request.socket.remoteAddress) ?? request.socket.remoteAddress ?? '?'
    // The other tills don't wait: they ask whether a bill is being paid.
    if (!proof) await turnOf(client)
    // Who asked too much has been cut off, and reads no answer.
    if (method === 'GET' && request.socket.destroyed) return
    const { searchParams: query } = url
    const answer = await route.answer({ params, query, header, body: body.fields, client })
    return send(response, answer, proof)
  }

  async function send(response: ServerResponse, answer: WebAnswer, proof: PeerProof | null) {
    const { status = 200, headers } = answer
    const content = 'file' in answer ? answer.file : bytesOf(answer)
    const isFile = !Buffer.isBuffer(content)
    const signature = proof && guard.sign(proof, isFile ? content.sha256 : sha256Of(content))
    response.writeHead(status, {
      'Content-Type': 'json' in answer ? JSON_TEXT : answer.type,
      'Content-Length': isFile ? content.size : content.length,
      ...(signature && { 'X-Peer-Resp-Sig': signature }),
      // The rest of a body that nobody reads isn't waited for.
      ...((status === 401 || status === 413) && { Connection: 'close' }),
      ...headers,
    })
    if (isFile) await pipeline(createReadStream(content.path), response)
    else response.end(content)
  }

  const server = createServer({
    headersTimeout: 10 * SECOND,
    requestTimeout: 60 * SECOND,
    keepAliveTimeout: 30 * SECOND,
    // Node looks every 30 s otherwise, whatever the limits are.
    connectionsCheckingInterval: SECOND,
  })
  limitConnections(server)
  server.on('request', (request, response) => {
    // What was read with the request that was one too many.
    if (request.socket.destroyed) return
    serve(request, response).catch((error) => {
      // A phone that went out of reach while it was sending is no fault.
      if (!request.socket.destroyed)
        log.error(`[server] ${request.method} ${request.url?.split('?')[0]}:`, error)
      if (response.headersSent) response.destroy()
      else void send(response, refuse(500, 'internal_error'), null)
    })
  })
  await new Promise<void>((listening, failed) => {
    server.once('error', failed)
    server.listen(0, host, listening)
  })
  server.on('error', (error) => log.error('[server]', error))
  return {
    port: (server.address() as AddressInfo).port,
    close: () =>
      new Promise((closed) => {
        server.close(() => closed())
        server.closeIdleConnections()
      }),
  }
}

interface Connection {
  socket: Socket
  requests: number
  /** What had come in when its last request was answered; null before there was one. */
  read: number | null
  /** Nothing is read of it yet. */
  waits: boolean
}

/**
 * Behind one address there may be a single phone, or a router with all waiters of the terrace. Phones keep connections that
 * they don't use: the oldest of those makes room for a new one, which waits until there is one. In a full house, whoever has
 * the most makes room.
 */
function limitConnections(server: Server) {
  const open = new Map<string, Set<Connection>>()
  const known = new WeakMap<Socket, Connection>()
  const idleOf = (connections: Set<Connection>) =>
    [...connections].find(({ socket, requests, read }) => requests === 0 && socket.bytesRead === read)
  const end = (connection: Connection, own: Set<Connection>) => {
    own.delete(connection)
    connection.socket.destroy()
  }
  const admit = (own: Set<Connection>) => {
    const waiting = [...own].filter(({ waits }) => waits)
    const next = waiting[0]
    if (!next) return
    if (own.size - waiting.length >= MOST_OF_ONE) {
      const idle = idleOf(own)
      if (!idle) return
      end(idle, own)
    }
    next.waits = false
    next.socket.resume()
  }
  server.on('connection', (socket) => {
    const from = socket.remoteAddress ?? ''
    const own = open.get(from) ?? new Set()
    const all = [...open.values()]
    if (all.reduce((sum, { size }) => sum + size, 0) >= MOST_CONNECTIONS) {
      const most = all.reduce((most, each) => (each.size > most.size ? each : most))
      end(idleOf(most) ?? [...most][0]!, most)
    }
    const connection: Connection = { socket, requests: 0, read: null, waits: own.size >= MOST_OF_ONE }
    known.set(socket, connection)
    open.set(from, own.add(connection))
    if (connection.waits) {
      socket.pause()
      admit(own)
    }
    socket.on('close', () => {
      own.delete(connection)
      admit(own)
      if (own.size === 0 && open.get(from) === own) open.delete(from)
    })
  })
  server.on('request', ({ socket }, response) => {
    const connection = known.get(socket)
    const own = open.get(socket.remoteAddress ?? '')
    if (!connection || !own) return
    // Its phone would send the next order on a connection that is about to be given up.
    if ([...own].some(({ waits }) => waits)) response.setHeader('Connection', 'close')
    connection.requests++
    if (connection.requests > MOST_UNANSWERED) socket.destroy()
    response.on('close', () => {
      connection.requests--
      connection.read = socket.bytesRead
      admit(own)
    })
  })
}

const peerRefusal = (detail: string): WebAnswer => ({
  status: 401,
  json: { ok: false, reason: 'peer_auth', detail },
})

function bytesOf(answer: { json: unknown } | { body: string | Buffer }): Buffer {
  if ('json' in answer) return Buffer.from(JSON.stringify(answer.json))
  return typeof answer.body === 'string' ? Buffer.from(answer.body) : answer.body
}
