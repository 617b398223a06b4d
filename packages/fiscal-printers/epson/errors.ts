/*
 * Turns what goes wrong with the printer into RtErrors: a refusal in the printer's own words, a
 * failure of the network, or a time-out. The words of a refusal are searched for a known cause,
 * and the code found there decides both the message and whether the kind is 'device' or 'fiscal'.
 */
import { frMessageForCode, isRetryableCode, RtError } from '@zoltpos/pos-core/fiscal-italy/rt-error'
import { messageOf } from '@zoltpos/pos-core/message-of'
import type { EpsonReply } from './reply'

/** In this order: a text can name more than one. */
const CAUSES: [code: string, words: string[]][] = [
  ['PAPER_OUT', ['paper']],
  ['COVER_OPEN', ['cover']],
  ['OFFLINE', ['offline', 'off-line']],
  ['PRINTER_NOT_READY', ['not ready', 'notready', 'busy']],
  ['FISCAL_MEMORY_FULL', ['memory']],
  ['DAY_NOT_OPEN', ['day', 'chiusura', 'closure']],
]

function mapPrinterCode(code = '', status = ''): string {
  const said = `${code} ${status}`.toLowerCase()
  // The first cause in the list wins: "Cover open, paper low" gives PAPER_OUT, because paper is
  // looked for before cover. Text without a known word gives COMMAND_ERROR.
  return CAUSES.find(([, words]) => words.some((word) => said.includes(word)))?.[0] ?? 'COMMAND_ERROR'
}

export function rtErrorFromResponse({ code: printerCode, status, printerStatus, raw }: EpsonReply): RtError {
  const said = status ?? printerStatus
  const code = mapPrinterCode(printerCode, said)
  const kind = isRetryableCode(code) ? 'device' : 'fiscal'
  return new RtError(frMessageForCode(code), { code, kind, printerCode, printerStatus: said, raw })
}

export const rtNetworkError = (cause: unknown): RtError =>
  new RtError(`Network error contacting RT: ${messageOf(cause)}`, {
    code: 'NETWORK_ERROR',
    kind: 'network',
    cause,
  })

export const rtTimeoutError = (ms: number): RtError =>
  new RtError(`RT request timed out after ${ms}ms`, { code: 'TIMEOUT', kind: 'timeout' })
