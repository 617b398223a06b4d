/*
 * Serves one page for a shop's simulated printers, its payment terminal and, if there is one, its
 * fiscal printer. Changes in the devices are gathered for a moment, then the whole state goes to
 * every page that holds a /state stream open. A POST travels the other way: its JSON is a wish
 * that act passes to the device concerned, and the effect comes back through the stream.
 */
import { readFileSync } from 'node:fs'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import { consoleLog } from '@zoltpos/runtime/log'
import { guarded } from '@zoltpos/runtime/requests'
import type { FiscalPrinter } from './fiscal/demo'
import { fiscalTicket } from './fiscal/ticket'
import type { Condition, PrinterStandIn } from './printer'
import { ticketHtml } from './ticket-html'
import type { Deed, VivaStandIn } from './viva'

/**
 * Numbers are given before the cut, so a ticket keeps its own when older ones drop out: of 35
 * tickets, 34 down to 5 are shown.
 */
const MOST_SHOWN = 30

export interface Devices {
  printers: { name: string; device: PrinterStandIn }[]
  terminal: VivaStandIn
  fiscal?: FiscalPrinter
}

type Act = { printer: number; change?: Partial<Condition>; pull?: true } | { pay: Deed } | { trouble: string }

/** Shows what a shop's devices do, and lets somebody play its paper, its cables and its customers. */
export async function serveDevices({ printers, terminal, fiscal }: Devices) {
  const watching = new Set<ServerResponse>()

  const state = () => ({
    printers: printers.map(({ name, device }) => ({
      name,
      condition: device.condition,
      connected: device.lines.size > 0,
      drawer: device.drawer,
      printing: ticketHtml(device.started()),
      tickets: device.tickets
        .map(({ at, lines }, number) => ({ number, at, html: ticketHtml(lines) }))
        .slice(-MOST_SHOWN)
        .reverse(),
    })),
    fiscal: fiscal && {
      name: fiscal.name,
      display: fiscal.display()?.join('\n') ?? null,
      troubles: Object.keys(fiscal.troubles),
      tickets: fiscal.papers
        .map((paper, number) => ({ number, html: ticketHtml(fiscalTicket(paper)) }))
        .slice(-MOST_SHOWN)
        .reverse(),
    },
    amount: terminal.waiting()?.amount ?? null,
    last: terminal.sessions.at(-1)?.state ?? null,
  })

  // False while a timer runs. Further changes in those 50 ms need no timer of their own, because
  // the state is read when it fires.
  let isTold = true
  const tell = () => {
    // A ticket comes in many small pieces.
    if (isTold) setTimeout(tellAll, 50)
    isTold = false
  }
  const tellAll = () => {
    isTold = true
    // The empty line ends an event. JSON escapes line breaks within texts, so the data stays on
    // one line.
    const news = `data: ${JSON.stringify(state())}\n\n`
    for (const page of watching) page.write(news)
  }
  for (const { device } of printers) device.onChange(tell)
  terminal.onChange(tell)
  fiscal?.onChange(tell)

  function act(wish: Act) {
    if ('pay' in wish) return terminal.pay(wish.pay)
    if ('trouble' in wish) return fiscal?.troubles[wish.trouble]?.()
    const device = printers[wish.printer]!.device
    if (wish.change) device.change(wish.change)
    if (wish.pull) device.pullLine()
    // pullLine tells no listener, so without this the page would go on showing the printer as
    // connected.
    tell()
  }

  const answer = async (request: IncomingMessage, response: ServerResponse) => {
    if (request.method === 'POST') {
      act(JSON.parse(await text(request)))
      response.end()
    } else if (request.url === '/state') {
      response.writeHead(200, { 'Content-Type': 'text/event-stream' })
      // A new page gets the state at once and needn't wait for the next change.
      response.write(`data: ${JSON.stringify(state())}\n\n`)
      watching.add(response)
      request.on('close', () => watching.delete(response))
    } else {
      response.writeHead(200, { 'Content-Type': 'text/html; charset=utf-8' })
      // Read anew for each request, so a changed page shows on reload without a restart.
      response.end(readFileSync(new URL('page.html', import.meta.url)))
    }
  }
  const server = createServer(guarded(consoleLog, answer))
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening))
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    async close() {
      // The state streams never end by themselves, and close would wait for them forever.
      server.closeAllConnections()
      await new Promise((closed) => server.close(closed))
    },
  }
}
