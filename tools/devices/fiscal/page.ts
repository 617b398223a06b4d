/*
 * Runs a simulated fiscal printer of either kind and serves a web page on a loopback port where
 * somebody can watch its paper and cause it trouble. Each opener wraps its printer in the same
 * shape, Shown, so that the HTTP server needn't know which kind it has. A request for /state gets
 * the printer's present state as JSON, and a POST runs the trouble that its path names. The
 * printer must be up before the page is, and closing ends both.
 */
import { readFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { startEpson } from './epson'
import { startK3f } from './k3f'
import type { Paper } from './paper'

const NAMES = ['k3f', 'epson'] as const
type PrinterName = (typeof NAMES)[number]

/**
 * Narrows a plain string to a PrinterName, which startFiscalPrinter demands.
 */
export const isFiscalPrinter = (name: string): name is PrinterName => NAMES.some((known) => known === name)

interface Shown {
  title: string
  papers: Paper[]
  display(): string[] | null
  /** What somebody can make the printer do wrong. */
  troubles: Record<string, () => void>
  close(): Promise<void>
}

/**
 * The K3F carries a command out and saves it before this wait, so the till may give up on
 * something that has been done.
 */
const BUSY_MS = 4000

async function openK3f(file: string) {
  const printer = await startK3f({ file })
  const { device, state, fault } = printer
  // Each call adds a new fault for a single command, so calling a trouble twice hits two matching
  // commands.
  const once = (trouble: Parameters<typeof fault>[0]) => () => void fault({ times: 1, ...trouble })
  const shown: Shown = {
    title: 'Custom K3F',
    papers: printer.papers,
    // A function, so that each request reads the display as it is then.
    display: () => device.display,
    troubles: {
      'Answer late': once({ code: '3003', delayMs: BUSY_MS }),
      'Refuse a payment': once({ code: '3007', refuse: '05' }),
      'Busy with the tax office': once({ code: '3301', refuse: '213' }),
      'Lose the last answer': once({ code: '3011', reply: 'none' }),
      'Break the line at the end': once({ code: '3011', deaf: true }),
      'Lose it, then stay silent': () => {
        // Both faults wait side by side and are matched by code: the next 3011 is carried out
        // without an answer, and so is the next 1011.
        once({ code: '3011', reply: 'none' })()
        once({ code: '1011', reply: 'none' })()
      },
      'Byte by byte': () => {
        // Switches back and forth. An answer that is already being written goes on in the way it
        // began.
        state.singleBytes = !state.singleBytes
      },
      'Paper in or out': () => {
        device.paperOut = !device.paperOut
      },
    },
    close: printer.close,
  }
  return { printer, protocol: 'custom_k3f', shown }
}

async function openEpson(file: string) {
  const printer = await startEpson({ file })
  const once = (trouble: Parameters<typeof printer.fault>[0]) => () =>
    void printer.fault({ times: 1, ...trouble })
  const shown: Shown = {
    title: 'Epson FP',
    papers: printer.papers,
    display: () => null,
    troubles: {
      'Answer late': once({ delayMs: BUSY_MS }),
      'Paper out': once({ refuse: { code: 'EPTR_REC_EMPTY', status: 'paper end' } }),
      'Lose the answer': once({ reply: 'none' }),
      'Break the line': once({ reply: 'hang up' }),
      'Half an answer': once({ reply: 'half' }),
    },
    close: printer.close,
  }
  return { printer, protocol: 'epson_fp', shown }
}

/** A fiscal printer for the demo shop, with a page that shows its paper. */
export async function startFiscalPrinter(name: PrinterName, file: string) {
  const { printer, protocol, shown } = await (name === 'k3f' ? openK3f(file) : openEpson(file))
  const page = await servePage(shown)
  return {
    url: page.url,
    /** What the till must know of it. */
    config: { rtEnabled: true, protocol, host: `${printer.host}:${printer.port}` },
    close: () => Promise.all([page.close(), shown.close()]),
  }
}

async function servePage({ title, papers, display, troubles }: Shown) {
  const html = readFileSync(new URL('page.html', import.meta.url))
  const server = createServer((request, response) => {
    const path = decodeURIComponent(request.url ?? '/')
    if (path === '/state') {
      // Troubles are functions, which JSON can't carry, so only their names go out; such a name
      // comes back as the path of a POST.
      const state = { title, papers: papers.slice(-40), display: display(), troubles: Object.keys(troubles) }
      response.writeHead(200, { 'Content-Type': 'application/json' }).end(JSON.stringify(state))
    } else if (request.method === 'POST') {
      troubles[path.slice(1)]?.()
      response.end()
    } else {
      response.writeHead(200, { 'Content-Type': 'text/html; charset=utf-8' }).end(html)
    }
  })
  // Port 0 lets the system pick a free one, which can be read only once the server listens.
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done))
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    async close() {
      // Closing stops new connections but waits for the open ones, and a browser may keep its own
      // open. They are cut after that, and only then can the promise resolve.
      const closed = new Promise((done) => server.close(done))
      server.closeAllConnections()
      await closed
    },
  }
}
