import { readFileSync } from 'node:fs'
import { createServer, type IncomingMessage, request, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'

/**
 * A waiter's phone in a browser window. Its page speaks to the till as a phone does; only the way leads through here,
 * because a till answers no page of another address.
 */
export async function startPhone(tillUrl: () => Promise<string>, { lan = false } = {}) {
  async function forward(asked: IncomingMessage, reply: ServerResponse) {
    const { method, url = '/', headers } = asked
    const till = new URL(url, await tillUrl())
    asked.pipe(
      request(till, { method, headers: { ...headers, host: till.host } }, (answer) => {
        reply.writeHead(answer.statusCode ?? 502, answer.headers)
        answer.pipe(reply)
      }).on('error', () => reply.destroy()),
    )
  }
  const server = createServer((asked, reply) => {
    if (asked.url?.startsWith('/phone/')) return void forward(asked, reply).catch(() => reply.destroy())
    reply.writeHead(200, { 'Content-Type': 'text/html; charset=utf-8' })
    reply.end(readFileSync(new URL('page.html', import.meta.url)))
  })
  await new Promise<void>((listening) => server.listen(0, lan ? '0.0.0.0' : '127.0.0.1', listening))
  // A real phone opens it where it finds the till.
  const host = lan ? new URL(await tillUrl()).hostname : '127.0.0.1'
  return {
    url: `http://${host}:${(server.address() as AddressInfo).port}`,
    async close() {
      server.closeAllConnections()
      await new Promise((closed) => server.close(closed))
    },
  }
}
