/*
 * Passes messages between a till and a technician over plain HTTP on this machine. Each side keeps
 * the reply to one POST open, and the server writes one JSON object per line to it; what a side
 * has to say comes in separate short POSTs and goes into the other side's open reply. The desk
 * decides who may enter a room and which session is current, and a timer ends the open replies
 * when that session changes. The same server bundles and hands out the technician's page.
 */
import { readFileSync } from 'node:fs'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import { fileURLToPath } from 'node:url'
import { build } from 'esbuild'
import type { Desk } from './desk'

type Role = 'till' | 'technician'

/** A relay for the two sides of a session, and the page at which a technician sits. */
export interface Relay {
  /** The technician's page. */
  url: string
  close(): Promise<void>
}

const LOCAL = '127.0.0.1'
const LOOK_MS = 500
const here = (name: string) => fileURLToPath(new URL(name, import.meta.url))

export async function startRelay(desk: Desk): Promise<Relay> {
  const script = await bundled()
  const sides = new Map<Role, ServerResponse>()
  const other = (role: Role): Role => (role === 'till' ? 'technician' : 'till')
  // A word for a side without an open reply is dropped; nothing is queued for later.
  const tell = (role: Role, word: object) => sides.get(role)?.write(`${JSON.stringify(word)}\n`)

  /** A stranger with the room's name alone gets nowhere. */
  function join(role: Role, reply: ServerResponse) {
    sides.get(role)?.end()
    sides.set(role, reply)
    reply.writeHead(200, { 'Content-Type': 'application/x-ndjson', 'Cache-Control': 'no-store' })
    // Node holds the headers back until the first write, so this empty line lets the caller's
    // fetch resolve before there is anything to tell.
    reply.write('\n')
    reply.on('close', () => {
      // When a second join replaces a reply, the old one closes after its successor is in the map.
      // Without this check it would remove the successor and report a departure.
      if (sides.get(role) !== reply) return
      sides.delete(role)
      tell(other(role), { type: 'left' })
    })
    // The till begins, and needs somebody to call.
    if (sides.has('till') && sides.has('technician')) tell('till', { type: 'here' })
  }

  async function serve(request: IncomingMessage, reply: ServerResponse) {
    const { pathname, searchParams } = new URL(request.url ?? '/', 'http://relay')
    // The till's page comes from another address.
    reply.setHeader('Access-Control-Allow-Origin', '*')
    const json = (value: unknown) => reply.writeHead(value ? 200 : 404).end(JSON.stringify(value))
    if (request.method !== 'POST') {
      if (pathname === '/look') return json(desk.look(searchParams.get('id') ?? ''))
      if (pathname === '/technician.js')
        return reply.writeHead(200, { 'Content-Type': 'text/javascript' }).end(script)
      return reply
        .writeHead(200, { 'Content-Type': 'text/html; charset=utf-8' })
        .end(readFileSync(here('./technician.html')))
    }
    const body = JSON.parse(await text(request))
    if (pathname === '/ask') return json({ id: desk.ask(body), accepts: desk.accepts() })
    const { room, password, role, word } = body
    // Joining and speaking both pass here, so each word needs the room and its password again.
    if (!desk.opens(room, password) || (role !== 'till' && role !== 'technician'))
      return reply.writeHead(403).end()
    if (pathname === '/room/join') return join(role, reply)
    tell(other(role), word)
    reply.writeHead(204).end()
  }

  let session: string | undefined
  // Whoever ended the session, nobody stays in its room.
  const watch = setInterval(() => {
    const now = desk.pending().session?.room
    if (now !== session) for (const side of sides.values()) side.end()
    session = now
  }, LOOK_MS)

  const server = createServer((request, reply) => {
    serve(request, reply).catch(() => reply.destroy())
  })
  await new Promise<void>((listening, failed) => {
    server.once('error', failed)
    // Port 0 takes any free port, so the desk can learn the address only after this.
    server.listen(0, LOCAL, listening)
  })
  const url = `http://${LOCAL}:${(server.address() as AddressInfo).port}`
  desk.relayAt(`${url}/room`)
  return {
    url,
    close() {
      clearInterval(watch)
      const closed = new Promise<void>((done) => server.close(() => done()))
      // Replies held open by `join` would otherwise keep `server.close` waiting.
      server.closeAllConnections()
      return closed
    },
  }
}

async function bundled() {
  const { outputFiles } = await build({
    entryPoints: [here('./technician.ts')],
    bundle: true,
    write: false,
    format: 'esm',
    logLevel: 'warning',
  })
  return outputFiles[0]!.text
}
