/*
 * Runs an HTTPS server that answers a till's GraphQL requests as a fiscal data module would.
 * `serve` picks a planned fault for the request, if there is one, and otherwise hands the body to
 * `carryOut`, which has `flawOf` check the input and `sign` make the event or find it again. The
 * log and the map of known hashes hold the same events and must grow together, as the counters
 * come from the log's length. With a file, both are filled from it at the start.
 */
import { createHash } from 'node:crypto'
import { appendFileSync, existsSync, readFileSync } from 'node:fs'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { createServer } from 'node:https'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import { OPERATIONS, type Operation, operationName } from '@zoltpos/fdm/operations'
import { throwAwayAuthority } from '../certificates'
import { flawOf, type Input, partsOf, worthOf } from './checks'

/** How the next requests are answered. */
export interface FdmFault {
  /** "SignSale"; every request when absent. */
  operation?: string
  /** How many requests it hits; all until it is taken back when absent. */
  times?: number
  /** Refuses in the module's own words, with status 200 or another, and signs nothing. */
  refuse?: { code: string; message?: string; status?: number }
  /** Answers with this status alone, and signs nothing. */
  httpStatus?: number
  /** Neither signs nor answers. */
  deaf?: boolean
  /** What becomes of the answer to an event that was signed. */
  reply?: 'none' | 'hang up' | 'half'
  delayMs?: number
  /** Comes with the answer; the till must show it. */
  warning?: { code: string; message: string }
  /** Of "Status": it isn't initialised, and says why. */
  lacks?: string
}

/** An event as the module keeps it. */
interface SignedEvent {
  operation: Operation
  isTraining: boolean
  /** Of the input: the same one gets the same answer. */
  hash: string
  input: Input
  answer: Record<string, unknown>
}

interface Options {
  /** 0 takes any free port. */
  port?: number
  /** Keeps what was signed between two runs. */
  file?: string
  token?: string
  onSigned?: (event: SignedEvent) => void
}

const ID = 'DEMO0000001'
const BY_NAME = new Map(
  (Object.keys(OPERATIONS) as Operation[]).map((operation) => [operationName(operation), operation]),
)
const RATES: Record<string, number> = { A: 21, B: 12, C: 6, D: 0, X: 0 }

/** A Belgian fiscal data module for development and tests, which only tills with its certificate can reach. */
export async function startFdm({ port = 0, file, token, onSigned }: Options = {}) {
  const authority = throwAwayAuthority('Demo FDM')
  // One event per line, oldest first. The file ends with a line break, and the filter drops the
  // empty piece behind it.
  const log: SignedEvent[] =
    file && existsSync(file)
      ? readFileSync(file, 'utf8')
          .split('\n')
          .filter(Boolean)
          .map((line) => JSON.parse(line))
      : []
  const known = new Map(log.map((event) => [event.hash, event]))
  const faults: FdmFault[] = []
  // An object, so that whoever holds the returned `state` sees the count go on.
  const state = { heard: 0 }

  // Runs without an await, so two requests at once can't get the same counter.
  function sign(operation: Operation, input: Input, isTraining: boolean) {
    // Made from the JSON text, with the training flag in it: the same input in training is another
    // event.
    const hash = createHash('sha256')
      .update(JSON.stringify([operation, input, isTraining]))
      .digest('base64')
    const before = known.get(hash)
    // A repeat gets the first answer with its old time and counters; it is neither logged nor
    // passed to `onSigned` again.
    if (before) return before
    const eventLabel = isTraining ? 'T' : OPERATIONS[operation].label
    // Each label has a count of its own beside the total: with two events of this label among
    // five, the next is 3/6.
    const eventCounter = log.filter(({ answer }) => refOf(answer).eventLabel === eventLabel).length + 1
    const totalCounter = log.length + 1
    const signature = createHash('sha512').update(`${ID}|${totalCounter}|${hash}`)
    const digitalSignature = signature.digest('base64')
    const shortSignature = createHash('sha1').update(digitalSignature).digest('hex')
    const { posId, posFiscalTicketNo, posDateTime, terminalId, deviceId } = input
    const answer = {
      ...{ posId, posFiscalTicketNo, posDateTime, terminalId, deviceId },
      eventOperation: operation,
      fdmRef: { fdmId: ID, fdmDateTime: new Date().toISOString(), eventLabel, eventCounter, totalCounter },
      fdmSwVersion: '1.0',
      digitalSignature,
      shortSignature,
      verificationUrl: `https://verify.fdm.example/?s=${shortSignature.slice(0, 12)}`,
      vatCalc: vatOf(input),
      bufferCapacityUsed: Math.min(0.99, log.length / 100_000),
      warnings: [],
      informations: [],
      footer: [`${ID} ${eventLabel} ${eventCounter}/${totalCounter}`],
    }
    const event: SignedEvent = { operation, isTraining, hash, input, answer }
    log.push(event)
    known.set(hash, event)
    // Kept before it is answered, as a till may ask again after a power cut.
    if (file) appendFileSync(file, `${JSON.stringify(event)}\n`)
    onSigned?.(event)
    return event
  }

  function carryOut(body: string, fault: FdmFault): { status: number; json: unknown } {
    const { query = '', operationName: name = '', variables = {} } = JSON.parse(body)
    if (name === 'Status') return { status: 200, json: { data: { status: status(fault.lacks) } } }
    const operation = BY_NAME.get(name)
    const { field, input: type } = operation ? OPERATIONS[operation] : { field: '', input: '' }
    // Compares the query's text, spacing included: a space after the colon in `(data: $data`, none
    // in the declaration of `$data`.
    if (!operation || !query.includes(`${field}(data: $data`) || !query.includes(`$data:${type}!`)) {
      return refusal('INVALID_REQUEST', 'unknown operation')
    }
    const { data, isTraining } = variables as { data: Input; isTraining: boolean }
    const flaw = flawOf(operation, data)
    // Refused input doesn't reach `sign`, so it uses up no counter.
    if (flaw) return refusal('INVALID_REQUEST', `invalid ${flaw}`, flaw)
    const { answer } = sign(operation, data, isTraining)
    // Only what was asked for is answered.
    const selected = Object.fromEntries(
      Object.entries(answer).filter(([member]) => new RegExp(`\\b${member}\\b`).test(query)),
    )
    // The warning goes into this answer, not into the kept event, so a repeat without the fault
    // comes without it.
    const { code, message } = fault.warning ?? {}
    const warnings = code ? [{ message, extensions: { category: 'FDM', code, showPos: 'MANDATORY' } }] : []
    return { status: 200, json: { data: { [field]: { ...selected, warnings } } } }
  }

  const status = (lacks?: string) => ({
    device: {
      fdmId: ID,
      fdmSwVersion: '1.0',
      fdmDateTime: new Date().toISOString(),
      bufferCapacityUsed: Math.min(0.99, log.length / 100_000),
    },
    initialized: !lacks,
    informations: [],
    warnings: [],
    errors: lacks ? [{ message: lacks }] : [],
  })

  async function serve(request: IncomingMessage, reply: ServerResponse) {
    const body = await text(request)
    const { operationName: name } = JSON.parse(body || '{}')
    state.heard++
    // The first fault that fits wins, in the order they were added.
    const fault = faults.find(({ operation }) => !operation || operation === name) ?? {}
    // Counted down before the wait below, so a request that comes meanwhile doesn't use the same
    // turn. With `times` at 2, the second hit brings it to 0 and takes the fault out.
    if (fault.times && --fault.times === 0) faults.splice(faults.indexOf(fault), 1)
    if (fault.delayMs) await new Promise((next) => setTimeout(next, fault.delayMs))
    // The request stays open until the till gives up or the server closes.
    if (fault.deaf) return
    if (fault.httpStatus) return void reply.writeHead(fault.httpStatus).end()
    // Comes after the faults above, which therefore hit requests without a valid token too.
    if (token && request.headers.authorization !== `Bearer ${token}`) return void reply.writeHead(401).end()
    const { refuse } = fault
    const answer = refuse
      ? { ...refusal(refuse.code, refuse.message ?? refuse.code), status: refuse.status ?? 200 }
      : carryOut(body, fault)
    // Unless it was refused, the event is signed by now though the till hears nothing; sending the
    // same input again brings the kept answer.
    if (fault.reply === 'none') return
    if (fault.reply === 'hang up') return void reply.destroy()
    const bytes = Buffer.from(JSON.stringify(answer.json))
    reply.writeHead(answer.status, { 'Content-Type': 'application/json', 'Content-Length': bytes.length })
    // The header promises the full length, so after at most 40 bytes and a broken connection the
    // till can tell that the answer is cut short.
    if (fault.reply === 'half') return void reply.write(bytes.subarray(0, 40), () => reply.destroy())
    reply.end(bytes)
  }

  // With `requestCert`, Node by default turns away clients without a certificate from this
  // authority before `serve` is called.
  const server = createServer(
    { ...authority.issue('localhost', '127.0.0.1'), ca: authority.certificate, requestCert: true },
    (request, reply) => {
      // Whatever `serve` throws, as on a body that isn't JSON, breaks the connection instead of
      // becoming an unhandled rejection.
      serve(request, reply).catch((error) => {
        console.error('[fdm stand-in]', error)
        reply.destroy()
      })
    },
  )
  // Without the error listener a port that is taken would not reject this promise.
  await new Promise<void>((done, fail) => {
    server.once('error', fail)
    server.listen(port, '127.0.0.1', done)
  })
  const client = authority.issue('till')

  return {
    url: `https://localhost:${(server.address() as AddressInfo).port}/graphql`,
    /** The files that a shop gets with its module: the till's certificate with its key, and the authority. */
    files: [client.cert + client.key, authority.certificate],
    log,
    /** Requests of any kind. */
    state,
    // Works on a copy, because `times` is counted down in it. The returned function takes back
    // just this fault and does nothing once it is used up.
    fault(fault: FdmFault) {
      const kept = { ...fault }
      faults.push(kept)
      return () => void (faults.includes(kept) && faults.splice(faults.indexOf(kept), 1))
    },
    async close() {
      const closed = new Promise((done) => server.close(done))
      server.closeAllConnections()
      await closed
    },
  }
}

export type DemoFdm = Awaited<ReturnType<typeof startFdm>>

const refOf = (answer: Record<string, unknown>) => answer.fdmRef as { eventLabel: string }

/**
 * Errors come with status 200, as is usual in GraphQL; `serve` puts another status over it where a
 * fault asks for one.
 */
const refusal = (code: string, message: string, field?: string) => ({
  status: 200,
  json: {
    errors: [
      {
        message,
        extensions: {
          category: 'FDM',
          code,
          data: field ? [{ name: 'INPUT_FIELD_NAME', value: field }] : [],
        },
      },
    ],
  },
})

/**
 * Adds up whole cents per label over all lines; input without a transaction gives an empty list.
 */
function vatOf({ transaction }: Input) {
  const totals = new Map<string, number>()
  for (const { label, ...vat } of (transaction?.transactionLines ?? [])
    .flatMap(partsOf)
    .flatMap(({ vats }) => vats)) {
    totals.set(label, (totals.get(label) ?? 0) + worthOf({ label, ...vat }))
  }
  return [...totals].map(([label, total]) => {
    const rate = RATES[label] ?? 0
    // Prices include VAT: 1000 cents at 12 % are 893 net. The VAT is the rest, 107, so both parts
    // always add up to the total in spite of rounding.
    const net = Math.round((total * 100) / (100 + rate))
    return {
      label,
      rate,
      taxableAmount: net / 100,
      vatAmount: (total - net) / 100,
      totalAmount: total / 100,
      outOfScope: label === 'X',
    }
  })
}
