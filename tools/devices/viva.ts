import { createServer } from 'node:https'
import type { AddressInfo } from 'node:net'
import { json } from 'node:stream/consumers'
import { consoleLog } from '@zoltpos/runtime/log'
import { guarded } from '@zoltpos/runtime/requests'
import type { throwAwayAuthority } from '../certificates'

/** What the customer does with the card. */
export type Deed = 'visa' | 'bancontact' | 'meal' | 'refuse' | 'cancel' | 'half'

/**
 * A deed without an entry here, `refuse` or `cancel`, makes the payment fail.
 */
const CARDS: Record<string, object> = {
  visa: { applicationLabel: 'VISA DEBIT', bankId: 'NET_VISA' },
  bancontact: { applicationLabel: 'Bancontact', bankId: 'NET_BNCT' },
  meal: { applicationLabel: 'Sodexo Pass', bankId: 'NET_SODX' },
  half: { applicationLabel: 'VISA CREDIT', bankId: 'NET_VISA' },
}

interface Session {
  sessionId: string
  amount: number
  merchantReference: string
  state: 'PROCESSING' | 'SUCCESS' | 'FAILURE'
  saleResponse?: object
}

/** A card terminal with an interface of its own on the shop's network, for development and tests. */
export interface VivaStandIn {
  port: number
  sessions: Session[]
  /** Whoever pays at once; null waits for `pay`. */
  customer: Deed | null
  pay(deed: Deed): void
  waiting(): Session | undefined
  /** Takes the request and breaks the line before it answers. */
  dropAnswers: boolean
  onChange(heard: () => void): void
  close(): Promise<void>
}

export async function startViva({
  authority,
  port = 0,
  customer = null,
}: {
  authority: ReturnType<typeof throwAwayAuthority>
  port?: number
  customer?: Deed | null
}): Promise<VivaStandIn> {
  const heard: (() => void)[] = []
  const answering = guarded(consoleLog, async (request, response) => {
    const body = request.method === 'POST' ? ((await json(request)) as Session) : null
    const [status, answer] = carryOut(`${request.method} ${request.url}`, body)
    // The request has been carried out by now, so a dropped sale still stands in the sessions and
    // can be asked for later.
    if (terminal.dropAnswers) return void response.destroy()
    response.writeHead(status, { 'Content-Type': 'application/json' }).end(JSON.stringify(answer))
  })
  const server = createServer(authority.issue('127.0.0.1'), answering)

  function carryOut(call: string, body: Session | null): [number, unknown] {
    // A sale or an abort names its session in the body, a query in the last part of its path.
    const id = body?.sessionId ?? decodeURIComponent(call.split('/').at(-1)!)
    const known = terminal.sessions.find(({ sessionId }) => sessionId === id)
    if (call === 'POST /pos/v1/sale' && body) {
      // An id is taken for good, even after its sale has ended, so a repeated request can't charge
      // twice.
      if (known) return [409, { message: 'session exists' }]
      // One sale at a time: the second gets a plain 200 with a busy state and isn't kept.
      if (terminal.waiting()) return [200, { state: 'BUSY_ERROR' }]
      terminal.sessions.push({ ...body, state: 'PROCESSING' })
      // The answer is PROCESSING even when the customer has paid by now; the outcome comes with
      // the next query. `pay` tells the listeners itself, hence the else.
      if (terminal.customer) terminal.pay(terminal.customer)
      else say()
      return [200, { state: 'PROCESSING' }]
    }
    if (!known) return [404, { message: 'no such session' }]
    if (call === 'POST /pos/v1/abort') {
      // A session that has ended keeps its outcome. As sales are let in one by one, the waiting
      // session that `pay` finds is this one.
      if (known.state === 'PROCESSING') terminal.pay('cancel')
      return [200, {}]
    }
    return [200, { state: known.state, payloadData: { saleResponse: known.saleResponse } }]
  }
  const say = () => {
    for (const each of heard) each()
  }

  // A port of 0 gets its real number once the server listens, so the terminal is made after this.
  await new Promise<void>((listening) => server.listen(port, '127.0.0.1', listening))
  const terminal: VivaStandIn = {
    port: (server.address() as AddressInfo).port,
    sessions: [],
    customer,
    dropAnswers: false,
    waiting: () => terminal.sessions.find(({ state }) => state === 'PROCESSING'),
    pay(deed) {
      const session = terminal.waiting()
      if (!session) return
      const card = CARDS[deed]
      session.state = card ? 'SUCCESS' : 'FAILURE'
      // `half` is a success for less than was asked: of 1001 it pays 500.
      session.saleResponse = card
        ? {
            isSuccess: true,
            amount: deed === 'half' ? Math.floor(session.amount / 2) : session.amount,
            transactionId: `T${terminal.sessions.length}`,
            ...card,
          }
        : { isSuccess: false, eventId: deed === 'cancel' ? 1016 : 1003 }
      say()
    },
    onChange: (listener) => void heard.push(listener),
    async close() {
      // Connections that are kept alive would hold up the end of `server.close`.
      server.closeAllConnections()
      await new Promise((closed) => server.close(closed))
    },
  }
  return terminal
}
