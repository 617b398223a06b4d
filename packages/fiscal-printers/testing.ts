/*
 * Lets tests sign through a real errand on a test till. Each signing method opens one with
 * runErrand, and a good answer closes it; the client's other methods pass through unchanged.
 */
import { closeErrand, type Errand, runErrand } from '@zoltpos/local-db/errands'
import type { TestTill } from '@zoltpos/till/testing'
import type { RtClient, RtSale, RtSignResult } from './client'

/** Asks a printer as the till does: each document is an errand, which ends with its record. */
export function asErrands(till: TestTill, client: RtClient) {
  async function ask(kind: string, subject: string, work: (errand: Errand) => Promise<RtSignResult>) {
    const { errand, answer } = await runErrand(till, { kind, subject, asked: null }, (open) =>
      work(open).catch((error) => ({ ok: false as const, error })),
    )
    // Thrown before closeErrand, so a failed errand isn't closed here and a test can look at it or
    // ask again.
    if ('error' in answer) throw answer.error
    till.db.write((tx) => closeErrand(tx, errand.id))
    return answer
  }
  return {
    ...client,
    signSale: (sale: RtSale, order = 'o1') => ask('sale', order, (errand) => client.signSale(sale, errand)),
    signRefund: (sale: RtSale) => ask('refund', 'r1', (errand) => client.signSale(sale, errand, true)),
    signVoid: (sale: RtSale) => ask('void', 'r1', (errand) => client.signVoid!(sale, errand)),
  }
}
