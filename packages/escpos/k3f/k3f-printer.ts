/*
 * Makes a K3F fiscal printer usable through the same adapter as the receipt printers. Tickets are
 * rendered as plain lines and printed as a non-fiscal document over one link, which the status and
 * drawer calls share. `answer` translates the protocol's results into the reasons that the rest of
 * the till knows.
 */
import { parseRtHost } from '@zoltpos/pos-core/fiscal-italy/rt-host'
import type { K3fConfig, PrintAnswer } from '@zoltpos/till/printer'
import type { PrinterAdapter, PrinterTools } from '../adapter'
import { fontSampleLines, pitchOf, renderK3fLines } from './lines'
import { k3fLink } from './link'
import { openDrawer, printNonFiscal, status } from './printer'

/** What every printer calls it. */
const FAULTS: Record<string, string | undefined> = {
  PAPER_OUT: 'paper_end',
  COVER_OPEN: 'cover_open',
  CONNECT_FAILED: 'offline',
  CONNECT_TIMEOUT: 'offline',
}

/**
 * With these codes the printer itself has replied, which sets `answered`. Connection failures stay
 * outside, so a caller can tell a refusal from silence.
 */
const SAID_BY_PRINTER = /^(ERR_|NACK|DOCUMENT_LEFT_OPEN|PAPER_OUT|COVER_OPEN)/

interface K3fPrinter extends PrinterAdapter {
  printFontSample(): Promise<PrintAnswer>
}

/** Prints tickets on the fiscal printer, as documents that aren't fiscal. */
export function k3fPrinter(
  config: K3fConfig,
  tools: Pick<PrinterTools, 'clock' | 'log' | 'peers'>,
): K3fPrinter {
  // A port written into the host wins over the configured one; the defaults apply only to what the
  // parsed address lacks.
  const { host = config.host, port = config.port } = parseRtHost(config.host)
  const link = k3fLink({ host, port, timeoutMs: 8000 }, tools)
  const pitch = pitchOf(config.pitch)

  const answer = async (
    work: Promise<{ ok: boolean; message?: string; code?: string }>,
    reason: string,
  ): Promise<PrintAnswer> => {
    // A result without a code gets an empty one, which matches neither the table nor the pattern,
    // so the caller's own reason stands.
    const { ok, message, code = '' } = await work
    if (ok) return { ok, message }
    // PAPER_OUT gives `paper_end` with `answered`. ERR_213 isn't in the table, so it keeps the
    // caller's reason but is marked as answered too.
    return {
      ok,
      reason: FAULTS[code] ?? reason,
      message,
      ...(SAID_BY_PRINTER.test(code) && { answered: true }),
    }
  }
  return {
    status: () => answer(status(link), 'printer_error'),
    // Ready-made bytes are refused without contacting the printer, while a reset succeeds without
    // sending anything.
    printRaw: async () => ({ ok: false, reason: 'unsupported_on_k3f' }),
    printReceipt: (ticket) => answer(printNonFiscal(link, renderK3fLines(ticket, pitch)), 'k3f_print_failed'),
    openDrawer: () => answer(openDrawer(link), 'k3f_drawer_failed'),
    reset: async () => ({ ok: true }),
    printFontSample: () => answer(printNonFiscal(link, fontSampleLines()), 'k3f_print_failed'),
  }
}
