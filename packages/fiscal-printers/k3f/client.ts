/*
 * Offers a K3F printer as an RtClient. Sales, refunds and voids all go through printDocument and
 * differ only in the type they pass; reports run as a single command in a raw session, while test,
 * state and drawer use the link directly. All methods share one link, and reports and settling
 * take it for themselves while they work.
 */
import { clearPrinter } from '@zoltpos/escpos/k3f/left-open'
import { type K3fAddress, k3fLink } from '@zoltpos/escpos/k3f/link'
import { openDrawer, status } from '@zoltpos/escpos/k3f/printer'
import type { RtClient, RtSignResult } from '../client'
import type { RtTill } from '../service'
import { type K3fPrinter, printDocument } from './document'
import { testLink } from './test-link'
import { hasOpenErrands, settleOpen } from './unsettled'

interface Options extends K3fAddress {
  /** Width of an item's description on the paper. */
  descCols?: number
}

const DEFAULT_DESC_COLS = 18
const SHORTEST_DESC = 8
const LONGEST_DESC = 44

const descColsOf = (asked = DEFAULT_DESC_COLS) => {
  const columns = Math.round(asked)
  // A width out of range falls back to the default and is not cut to the nearest limit: 50 gives
  // 18, not 44. NaN fails both comparisons and gives 18 too.
  return columns >= SHORTEST_DESC && columns <= LONGEST_DESC ? columns : DEFAULT_DESC_COLS
}

export function k3fClient({ descCols, ...address }: Options, till: RtTill): RtClient {
  const link = k3fLink(address, till)
  const printer: K3fPrinter = { link, descCols: descColsOf(descCols), till }
  const report = async (command: string, receiptType: string): Promise<RtSignResult> => {
    await link.alone(() =>
      link.rawSession(async (exec, renew) => {
        await clearPrinter(exec, renew, link)
        // A closure also prints, and may talk to the tax office.
        await exec(command, 6 * link.timeoutMs)
      }),
    )
    return { ok: true, receiptType }
  }
  return {
    testConnection: () => testLink(link),
    status: () => status(link),
    signSale: (sale, errand, isRefund = false) =>
      printDocument(printer, isRefund ? 'refund' : 'sale', sale, errand),
    signVoid: (sale, errand) => printDocument(printer, 'void', sale, errand),
    // Looks for open errands first, so the printer is not occupied when there is nothing to
    // settle.
    settle: async () => hasOpenErrands(printer) && link.alone(() => settleOpen(printer)),
    printXReport: () => report('2003', 'x_report'),
    printZReport: () => report('2002', 'z_report'),
    openDrawer: () => openDrawer(link),
  }
}
