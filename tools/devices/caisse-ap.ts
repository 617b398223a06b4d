import { type AddressInfo, createServer } from 'node:net'

/** A card terminal that takes one request per connection, for development and tests. */
interface CaisseApStandIn {
  port: number
  requests: string[]
  /** What it says, in the pieces in which it says it; null hangs up without a word. */
  answer: string[] | null
  close(): Promise<void>
}

export async function startCaisseAp(): Promise<CaisseApStandIn> {
  const server = createServer((socket) => {
    socket.on('error', () => {})
    socket.on('data', async (chunk) => {
      terminal.requests.push(chunk.toString('latin1'))
      for (const piece of terminal.answer ?? []) {
        socket.write(piece)
        await new Promise((next) => setTimeout(next, 10))
      }
      if (!terminal.answer) socket.destroy()
    })
  })
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening))
  const terminal: CaisseApStandIn = {
    port: (server.address() as AddressInfo).port,
    requests: [],
    answer: ['AE0010'],
    close: () => new Promise((closed) => server.close(() => closed())),
  }
  return terminal
}
