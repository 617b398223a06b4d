import { randomBytes, timingSafeEqual } from 'node:crypto'
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import type { Log } from '@zoltpos/runtime/log'
import { LongList } from '@zoltpos/runtime/long-list'
import { addressOf, bodyOf, guarded } from '@zoltpos/runtime/requests'
import { clearAfter } from './memory'
import type { CallContext, Registry } from './registry'

const UNDEFINED_ARG = '__zolt_undefined__'
/** A gallery of pictures for the idle screen is the largest that a page sends. */
const LONGEST_CALL = 32 * 1024 * 1024
/** The interface's own windows have lower ones. */
const GUEST_IDS = 1000

export interface BridgeOptions {
  registry: Registry
  log: Log
  port: number
  token: string
  /** Pages that aren't served from here but may read answers. */
  origin?: string
  context: CallContext
  /** Serves what the bridge itself does not know; without it such a request is a 404. */
  otherwise?: (request: IncomingMessage, reply: ServerResponse) => unknown
}

export interface BridgeServer {
  /** To every connected page, in the order of the calls. */
  broadcast(channel: string, args: unknown[]): void
  /** Lets one more page in, for these channels only and without any events. */
  admit(channels: readonly string[]): Guest
  port(): number
  close(): void
}

/** A page with a key of its own, which tells its calls from all others. */
interface Guest {
  token: string
  context: CallContext
  leave(): void
}

const frameOf = (channel: string, args: unknown[]) => `data: ${JSON.stringify({ channel, args })}\n\n`

/** Carries calls and events between the interface and the main process over the loopback address. */
export async function startBridge(options: BridgeOptions): Promise<BridgeServer> {
  const { registry, log, token, origin, context } = options
  const clients = new Set<ServerResponse>()
  // A customer display that connects late must show what the others show.
  const display: Record<string, unknown> = {}

  const guests = new Map<string, { context: CallContext; channels: readonly string[] }>()
  let guestId = GUEST_IDS

  const sameToken = (given: unknown, wanted = token) => {
    if (typeof given !== 'string') return false
    const [a, b] = [Buffer.from(given), Buffer.from(wanted)]
    return a.length === b.length && timingSafeEqual(a, b)
  }
  /** Any page that a browser on this machine shows can post here. */
  const isOwnPage = (from: string | undefined) =>
    from === undefined || from === origin || /^http:\/\/(127\.0\.0\.1|localhost)(:\d+)?$/.test(from)
  /** The pages write their key at the beginning of a call. */
  const beginsWithKey = (call: string) => {
    const [, key] = /^\{"token":"([^"]*)"/.exec(call) ?? []
    return sameToken(key) || [...guests.keys()].some((guest) => sameToken(key, guest))
  }
  const callerOf = (given: unknown, channel: string): CallContext | null => {
    if (sameToken(given)) return context
    const guest = [...guests].find(([key]) => sameToken(given, key))?.[1]
    return guest?.channels.includes(channel) ? guest.context : null
  }

  const answer = (request: IncomingMessage, reply: ServerResponse) => {
    if (origin) {
      reply.setHeader('Access-Control-Allow-Origin', origin)
      reply.setHeader('Access-Control-Allow-Private-Network', 'true')
      reply.setHeader('Access-Control-Allow-Headers', 'content-type')
    }
    const url = addressOf(request)
    if (!url) return void reply.writeHead(400).end()
    if (request.method === 'OPTIONS') return void reply.writeHead(204).end()
    if (request.method === 'GET' && url.pathname === '/events') return openStream(request, reply, url)
    if (request.method === 'POST' && url.pathname === '/invoke') {
      if (isOwnPage(request.headers.origin)) return handleCall(request, reply)
      // Whatever else it sends is not even read.
      return void reply.writeHead(403).end(() => request.socket.destroy())
    }
    if (options.otherwise) return options.otherwise(request, reply)
    reply.writeHead(404).end()
  }
  const server = createServer(guarded(log, answer))

  function openStream(request: IncomingMessage, reply: ServerResponse, url: URL) {
    if (!sameToken(url.searchParams.get('token'))) return void reply.writeHead(403).end()
    reply.writeHead(200, {
      'Content-Type': 'text/event-stream',
      'Cache-Control': 'no-cache',
      Connection: 'keep-alive',
    })
    reply.write(': ok\n\n')
    if (Object.keys(display).length > 0) reply.write(frameOf('customer-display:state', [display]))
    clients.add(reply)
    request.on('close', () => clients.delete(reply))
  }

  async function handleCall(request: IncomingMessage, reply: ServerResponse) {
    const answer = (status: number, body: object) => {
      const text = JSON.stringify(body)
      const { length } = text
      reply.writeHead(status, { 'Content-Type': 'application/json' }).end(text, () => clearAfter(length))
    }
    let call: { token?: unknown; channel?: unknown; kind?: unknown; args?: unknown; known?: unknown }
    try {
      call = JSON.parse(await bodyOf(request, LONGEST_CALL, beginsWithKey))
    } catch {
      return answer(400, { ok: false, error: 'bad_request' })
    }
    const caller = typeof call?.channel === 'string' && callerOf(call.token, call.channel)
    if (!caller) return answer(403, { ok: false, error: 'forbidden' })
    const channel = call.channel as string
    const args = (Array.isArray(call.args) ? call.args : []).map((arg) =>
      arg === UNDEFINED_ARG ? undefined : arg,
    )
    if (call.kind === 'send') {
      answer(200, { ok: true })
      return registry.send(channel, args, caller)
    }
    const outcome = await registry.invoke(channel, args, caller)
    if (outcome.ok && outcome.result instanceof LongList) return answerList(reply, outcome.result, call.known)
    if (outcome.ok) return answer(200, { ok: true, result: outcome.result })
    answer(outcome.noHandler ? 404 : 200, { ok: false, error: outcome.error })
  }

  await new Promise<void>((listening, failed) => {
    server.once('error', failed)
    server.listen(options.port, '127.0.0.1', listening)
  })
  log.info(`[bridge] prêt sur le port ${portOf(server)}`)

  return {
    broadcast(channel, args) {
      const state = args[0]
      if (channel === 'customer-display:state' && state && typeof state === 'object')
        Object.assign(display, state)
      const frame = frameOf(channel, args)
      for (const client of clients) client.write(frame)
    },
    admit(channels) {
      const key = randomBytes(32).toString('base64url')
      const guest = { context: { sender: { id: guestId++ }, senderFrame: context.senderFrame }, channels }
      guests.set(key, guest)
      return { token: key, context: guest.context, leave: () => void guests.delete(key) }
    },
    port: () => portOf(server),
    close() {
      for (const client of clients) client.end()
      server.close()
    },
  }
}

/** A page names the list that it has; it is only sent when it is another one now. */
function answerList(reply: ServerResponse, { mark, text }: LongList<unknown>, known: unknown) {
  reply.writeHead(200, { 'Content-Type': 'application/json' })
  if (known === mark) return void reply.end('{"ok":true,"unchanged":true}')
  reply.write(`{"ok":true,"mark":"${mark}","result":[`)
  for (const portion of text) reply.write(portion)
  reply.end(']}')
}

const portOf = (server: Server) => (server.address() as { port: number }).port
