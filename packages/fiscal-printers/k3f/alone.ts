import { k3fQueue } from '@zoltpos/escpos/k3f/link'
import { RtError } from '@zoltpos/pos-core/fiscal-italy/rt-error'
import { claimWhenFree } from '@zoltpos/till/peers'
import type { K3fPrinter } from './document'

/**
 * Has the printer to itself for a whole document: it puts every line on the one that is open, whichever till of the shop
 * sends it.
 */
export const alone = <T>({ link, till }: K3fPrinter, work: () => Promise<T>): Promise<T> =>
  k3fQueue(link.key, async () => {
    const claim = await claimWhenFree(till, `printer ${link.key}`)
    if (claim.ok) return work().finally(claim.end)
    throw new RtError("K3F error ERR213: stampante occupata da un'altra cassa", {
      code: 'ERR_213',
      kind: 'fiscal',
      retryable: true,
    })
  })
