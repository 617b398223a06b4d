/*
 * Drives an Epson fiscal printer over HTTP: a command becomes an XML body that is posted to one
 * endpoint, and the answer comes back as an EpsonReply or is thrown as an RtError. Requests take
 * turns by endpoint, so that closing the day can read the printer's state and print the Z as one
 * step. Commands that print run under an errand through printUnseen, whose onSent callback is
 * handed down to httpPost; the state query, the connection test and the drawer do without one.
 */
import { type Errand, noteTrail } from '@zoltpos/local-db/errands'
import { RtError } from '@zoltpos/pos-core/fiscal-italy/rt-error'
import { messageOf } from '@zoltpos/pos-core/message-of'
import { deviceLog } from '@zoltpos/runtime/device-log'
import { type HttpAnswer, httpPost } from '@zoltpos/runtime/http-post'
import { inTurn } from '@zoltpos/runtime/memory'
import type { Till } from '@zoltpos/till/till'
import type { RtClient, RtSignResult } from '../client'
import { forgetReports, printUnseen, reportUnseen } from '../unknown-outcome'
import { rtErrorFromResponse, rtNetworkError, rtTimeoutError } from './errors'
import { type EpsonReply, parseRtResponse } from './reply'
import { fiscalReceipt, openDrawer, statusQuery, xReport, zReport } from './requests'

interface Options {
  host: string
  port?: number
  timeoutMs?: number
  /** Sent as it stands in the request's header of that name. */
  authorization?: string | null
}

const DEVICE = 'local_printer'

/**
 * A host that brings its own scheme is kept as it is. A bare host with a colon is taken for an
 * IPv6 address and put in brackets, so a port belongs in `port` and not in `host`: `printer` with
 * port 8080 becomes `printer:8080` behind the scheme. The time limit in the query is the same one
 * that httpPost gets.
 */
export function epsonEndpoint(host: string, port: number | undefined, timeoutMs: number): string {
  const hasScheme = /^https?:\/\//i.test(host)
  const named = !hasScheme && host.includes(':') ? `[${host}]` : host
  const base = `${hasScheme ? '' : 'http://'}${named}${port ? `:${port}` : ''}`
  return `${base}/cgi-bin/fpmate.cgi?devid=${DEVICE}&timeout=${timeoutMs}`
}

type Send = (onSent: () => void) => Promise<EpsonReply>

export function epsonClient(options: Options, till: Pick<Till, 'db' | 'clock' | 'log'>): RtClient {
  const { host, port, timeoutMs = 8000, authorization } = options
  const endpoint = epsonEndpoint(host, port, timeoutMs)
  const headers = {
    'Content-Type': 'text/xml; charset=utf-8',
    ...(authorization && { Authorization: authorization }),
  }
  const log = deviceLog('rt', till)

  // A Z among the sales closes those before it, and no other.
  const post = (body: string, label: string, onSent?: () => void) =>
    inTurn(till, endpoint, () => postNow(body, label, onSent))

  // Sends without waiting for a turn, so the caller must already hold the one of this endpoint.
  // Only a reply whose success is true is returned; a time-out, a broken connection, an HTTP
  // status outside 200 to 299 and a refusal by the printer are all thrown as RtErrors.
  async function postNow(body: string, label: string, onSent = () => {}): Promise<EpsonReply> {
    log.info(`→ ${label}`, { endpoint, length: body.length })
    const terms = { clock: till.clock, timeoutMs, onSent }
    const answer = await httpPost(endpoint, body, headers, terms).catch((error) => {
      const isLate = error.name === 'TimeoutError'
      log.error(`✗ ${label} ${isLate ? 'timeout' : 'network error'}`)
      throw isLate ? rtTimeoutError(timeoutMs) : rtNetworkError(error)
    })
    if (answer.status < 200 || answer.status > 299) throw httpFailure(label, answer)
    const reply = parseRtResponse(answer.text)
    const { code, status, fiscalReceiptNumber, zRepNumber } = reply
    // Has to come before the next check, since `!null` is true as well: an answer without a
    // verdict would otherwise count as a refusal by the printer instead of a network error.
    if (reply.success === null) {
      log.error(`✗ ${label} no answer of a printer`, { body: answer.text.slice(0, 500) })
      throw rtNetworkError('unreadable answer')
    }
    if (!reply.success) {
      log.error(`✗ ${label} fiscal error`, { code, status })
      throw rtErrorFromResponse(reply)
    }
    log.info(`← ${label} ok`, { fiscalReceiptNumber, zRepNumber })
    return reply
  }

  function httpFailure(label: string, { status, text: raw }: HttpAnswer): RtError {
    log.error(`✗ ${label} HTTP ${status}`, { body: raw.slice(0, 500) })
    const isRefused = status === 401 || status === 403
    return new RtError(`RT returned HTTP ${status}`, {
      ...(isRefused ? { code: 'UNAUTHORIZED', kind: 'fiscal' } : { code: 'NETWORK_ERROR', kind: 'network' }),
      raw,
    })
  }

  const printed = async (errand: Errand, send: Send, trail?: object) =>
    resultOf(await printUnseen(till, errand, send, trail))

  /** Its closures are counted, so the printer can tell whether one came out whose answer was lost. */
  const closeDay = (errand: Errand) =>
    inTurn(till, endpoint, async () => {
      // Uses postNow because the turn is already held here; post would ask for the same turn again
      // from within it.
      const { zRepNumber: z } = await postNow(statusQuery(), 'status')
      const { z: before } = (errand.trail ?? {}) as { z?: number }
      if (z && before) {
        // The trail holds the number that was read before the earlier try. With 41 in the trail
        // and 42 in the answer, that closure did come out, and it is reported as 41 without
        // printing another.
        if (z !== before) return { ok: true, zRepNumber: before }
        // The number has not moved, so the earlier try closed nothing: its trail is emptied before
        // the Z is sent again.
        till.db.write((tx) => noteTrail(tx, errand.id, null))
      }
      return printed(errand, (onSent) => postNow(zReport(), 'printZReport', onSent), { z })
    })

  // Turns an error into an answer, so that testConnection and openDrawer resolve with `ok: false`
  // where status rejects.
  const failed = (error: unknown) => ({
    ok: false,
    message: error instanceof RtError ? error.frMessage : messageOf(error),
  })
  return {
    testConnection: () =>
      post(statusQuery(), 'testConnection').then(
        ({ serial }) => ({ ok: true, message: `RT en ligne${serial ? ` (${serial})` : ''}` }),
        (error) => ({ ...failed(error), code: error instanceof RtError ? error.code : undefined }),
      ),
    async status() {
      const reply = await post(statusQuery(), 'status')
      const { serial, zRepNumber, raw } = reply
      const printerStatus = reply.printerStatus ?? reply.status
      return { ok: true, online: true, printerStatus, serial, zRepNumber, raw }
    },
    async signSale(sale, errand, isRefund = false) {
      // Comes first, so that a refund neither forgets the reports nor sends anything.
      if (isRefund) throw refundUnsupported()
      forgetReports(till)
      return printed(errand, (onSent) => post(fiscalReceipt(sale), 'signSale', onSent))
    },
    printXReport: () =>
      reportUnseen(till, 'x', (errand) =>
        printed(errand, (onSent) => post(xReport(), 'printXReport', onSent)),
      ),
    printZReport: () => reportUnseen(till, 'z', closeDay),
    openDrawer: () => post(openDrawer(), 'openDrawer').then(() => ({ ok: true }), failed),
  }
}

const resultOf = (reply: EpsonReply): RtSignResult => ({
  ok: true,
  fiscalReceiptNumber: reply.fiscalReceiptNumber,
  fiscalReceiptDate: reply.fiscalReceiptDate,
  fiscalReceiptTime: reply.fiscalReceiptTime,
  zRepNumber: reply.zRepNumber,
  receiptType: reply.receiptType,
  serial: reply.serial,
  raw: reply.raw,
})

const refundUnsupported = () =>
  new RtError('Reso non supportato dal protocollo Epson FP: emettere il documento di reso dalla stampante.', {
    code: 'REFUND_UNSUPPORTED',
    kind: 'fiscal',
  })
