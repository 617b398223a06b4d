/*
 * Plays a fiscal printer over HTTP on the loopback address. serve records a request, takes the
 * fault at the head of the queue and has answerTo and carryOut turn the XML into a receipt, a
 * report or an opened drawer, before it decides how the reply leaves. A reply that is late, lost
 * or cut therefore still has its paper, while a refusal has none. Counters and papers live in one
 * memory object, which goes to the file, if there is one, before the reply does.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import type { Paper, PaperLine } from './paper'
import { type Element, parseXml } from './xml'

/** How the next request is answered. */
export interface EpsonFault {
  /** How many requests it hits; all until it is taken back when absent. */
  times?: number
  /** Refuses with these words and prints nothing. */
  refuse?: { code: string; status: string }
  /**
   * Sent before the XML is looked at, so nothing is printed.
   */
  httpStatus?: number
  /** What becomes of the answer to a request that was carried out. */
  reply?: 'none' | 'hang up' | 'half'
  /** The same answer as another page. */
  body?: string
  /**
   * Waited after the work is done: the paper is there before the answer.
   */
  delayMs?: number
}

interface Options {
  /** 0 takes any free port. */
  port?: number
  /** Keeps what was printed between two runs. */
  file?: string
  /** Asked of every request when given. */
  authorization?: string
  now?: () => number
  /** The till now waits for an answer that never comes. */
  onSilence?: () => void
}

interface Memory {
  /**
   * The period that is open now; a Z report closes it and raises the number.
   */
  z: number
  /**
   * The number of the next receipt, from 1 again after each Z report.
   */
  next: number
  papers: Paper[]
}

/**
 * VAT in percent by department; a department that isn't here is refused.
 */
const RATES: Record<string, number> = { 1: 22, 3: 10, 5: 5, 7: 4, 9: 0 }
const SERIAL = '99IEB012345'
const PATH = '/cgi-bin/fpmate.cgi'

class Refusal extends Error {}
/**
 * Leaves the command at once; answerTo turns the code into an unsuccessful response.
 */
const refuse = (code: string): never => {
  throw new Refusal(code)
}

/** An Epson FP for development and tests: reads the posted XML, prints, and misbehaves when asked to. */
export async function startEpson(options: Options = {}) {
  const { port = 0, file, authorization, now = Date.now, onSilence } = options
  const memory: Memory =
    file && existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')) : { z: 12, next: 1, papers: [] }
  const requests: { path: string; authorization?: string; body: string }[] = []
  // The first one applies until its count runs out, then the next takes its place.
  const faults: EpsonFault[] = []
  const watching: (() => void)[] = []
  const state = { drawerOpened: 0 }

  const issue = (paper: Omit<Paper, 'at'>) => void memory.papers.push({ ...paper, at: now() })

  // Goes through the whole receipt before it touches the memory, so a refusal at any element
  // prints nothing and uses up no number.
  function receipt(children: Element[]): string {
    const [first, ...rest] = children
    // The pop also takes the closing element off, which leaves just items, adjustments and
    // payments for the loop.
    if (first?.name !== 'beginFiscalReceipt' || rest.pop()?.name !== 'endFiscalReceipt') refuse('ORDER')
    const lines: PaperLine[] = []
    const payments: NonNullable<Paper['payments']> = []
    for (const { name, attributes } of rest) {
      const { description: text = '' } = attributes
      if (name === 'printRecTotal') {
        // Once this list has an entry, the branch below refuses any further item or adjustment.
        payments.push({ code: attributes.paymentType ?? '', text, cents: centsOf(attributes.payment) })
      } else if (payments.length > 0) {
        refuse('ITEM_AFTER_TOTAL')
      } else if (name === 'printRecItem') {
        const vatRate = RATES[attributes.department ?? '']
        if (vatRate === undefined) refuse('DEPARTMENT')
        const qty = Number(attributes.quantity)
        // Rounded per line: 0.25 at 3.99 is 99.75 cents and counts as 100.
        lines.push({ text, qty, cents: Math.round(qty * centsOf(attributes.unitPrice)), vatRate })
      } else if (name === 'printRecItemAdjustment') {
        // Kept as a negative line, so the sum below gives the total after discounts.
        lines.push({ text, cents: -centsOf(attributes.amount) })
      } else {
        refuse('UNKNOWN_COMMAND')
      }
    }
    const totalCents = lines.reduce((sum, { cents = 0 }) => sum + cents, 0)
    // Paying more than the total is accepted, as cash with change would be.
    if (payments.reduce((sum, { cents }) => sum + cents, 0) < totalCents) refuse('PAYMENT_MISSING')
    const number = memory.next++
    issue({ kind: 'sale', z: memory.z, number, lines, payments, totalCents })
    const at = new Date(now())
    // Day, month and hour have no leading zero, but minutes do: 5/3/2031 and 9:07.
    const date = `${at.getDate()}/${at.getMonth() + 1}/${at.getFullYear()}`
    const time = `${at.getHours()}:${String(at.getMinutes()).padStart(2, '0')}`
    return fields({ fiscalReceiptNumber: number, fiscalReceiptDate: date, fiscalReceiptTime: time })
  }

  function report({ name }: Element): string {
    const closes = name === 'printZReport'
    if (!closes && name !== 'printXReport') refuse('UNKNOWN_COMMAND')
    issue({ kind: 'report', z: closes ? memory.z : undefined, lines: [{ text: name }] })
    // Built before the counter moves, so the answer to a Z report names the period it closed and
    // not the new one.
    const answer = fields({})
    if (closes) {
      memory.z++
      memory.next = 1
    }
    return answer
  }

  // Adds the Z number and the serial number to whatever a command answers.
  const fields = (more: Record<string, string | number>) =>
    Object.entries({ ...more, zRepNumber: memory.z, serialNumber: SERIAL })
      .map(([name, value]) => `<${name}>${value}</${name}>`)
      .join('')

  function carryOut(body: string): string {
    // The command sits two levels below the root, inside the envelope and its body.
    const command = parseXml(body)?.children[0]?.children[0]
    const [first] = command?.children ?? []
    if (!command || !first) return refuse('NO_COMMAND')
    if (command.name === 'printerFiscalReceipt') return receipt(command.children)
    // A report is named by the first element inside the command; later ones are not read.
    if (command.name === 'printerFiscalReport') return report(first)
    if (first.name === 'openDrawer') state.drawerOpened++
    else if (first.name !== 'queryPrinterStatus') refuse('UNKNOWN_COMMAND')
    return fields({ printerStatus: '02000' })
  }

  function answerTo(body: string, fault: EpsonFault): string {
    try {
      // Returns before carryOut runs, so neither paper nor counters change.
      if (fault.refuse) return response(false, fault.refuse)
      return response(true, { code: '', status: '2' }, carryOut(body))
    } catch (error) {
      if (error instanceof Refusal) return response(false, { code: error.message, status: '16' })
      // Anything but a refusal goes on to the handler of the server, which logs it and hangs up.
      throw error
    }
  }

  async function serve(request: IncomingMessage, reply: ServerResponse) {
    const body = await text(request)
    const { url: path = '', headers } = request
    requests.push({ path, authorization: headers.authorization, body })
    const fault = faults[0] ?? {}
    // With times 2 the first request leaves 1 and the second removes the fault, yet still suffers
    // it, since fault holds it by then. A request that is turned away below counts as well.
    if (fault.times && --fault.times === 0) faults.shift()
    if (authorization && headers.authorization !== authorization) return void reply.writeHead(401).end()
    if (fault.httpStatus) return void reply.writeHead(fault.httpStatus).end('<error/>')
    if (request.method !== 'POST' || !path.startsWith(PATH)) return void reply.writeHead(404).end()
    const said = answerTo(body, fault)
    const answer = Buffer.from(fault.body ?? said)
    // Written before any trouble with the reply, so a receipt whose answer got lost is still on
    // file after a restart.
    if (file) writeFileSync(file, JSON.stringify(memory))
    for (const heard of watching) heard()
    if (fault.delayMs) await new Promise((next) => setTimeout(next, fault.delayMs))
    // The connection stays open without a word, so the till has to run into its own time limit.
    if (fault.reply === 'none') return onSilence?.()
    if (fault.reply === 'hang up') return void reply.destroy()
    reply.writeHead(200, { 'Content-Type': 'text/xml', 'Content-Length': answer.length })
    // The header has promised the full length, so the till can tell that these 40 bytes are not
    // all.
    if (fault.reply === 'half') return void reply.write(answer.subarray(0, 40), () => reply.destroy())
    reply.end(answer)
  }

  const server = createServer((request, reply) => {
    serve(request, reply).catch((error) => {
      console.error('[epson]', error)
      reply.destroy()
    })
  })
  await new Promise<void>((done, fail) => {
    // A port that is taken rejects the start instead of leaving it waiting.
    server.once('error', fail)
    server.listen(port, '127.0.0.1', done)
  })

  return {
    host: '127.0.0.1',
    port: (server.address() as AddressInfo).port,
    state,
    requests,
    papers: memory.papers,
    onChange: (heard: () => void) => void watching.push(heard),
    fault(fault: EpsonFault) {
      // A copy, because serve counts times down and the caller's object should stay as it was. The
      // answered function takes the fault back and does nothing once it is used up.
      const kept = { ...fault }
      faults.push(kept)
      return () => void (faults.includes(kept) && faults.splice(faults.indexOf(kept), 1))
    },
    async close() {
      // Closing first stops new connections; those still open, such as one left in silence, are
      // then cut, or the wait would not end.
      const closed = new Promise((done) => server.close(done))
      server.closeAllConnections()
      await closed
    },
  }
}

/**
 * Rounding mends the binary fraction: 4.35 times 100 is 434.99999999999994 and becomes 435.
 */
const centsOf = (euros: string | undefined) => Math.round(Number(euros) * 100)

const response = (success: boolean, { code, status }: { code: string; status: string }, inner = '') =>
  `<?xml version="1.0" encoding="utf-8"?><soapenv:Envelope xmlns:soapenv="http://schemas.xmlsoap.org/soap/envelope/"><soapenv:Body><response success="${success}" code="${code}" status="${status}"><addInfo>${inner}</addInfo></response></soapenv:Body></soapenv:Envelope>`
