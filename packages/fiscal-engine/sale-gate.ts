import type { Errand } from '@zoltpos/local-db/errands'
import { fdmErrorDetail } from '@zoltpos/pos-core/fiscal-belgium/fdm-error'
import type { SaleRequest } from '@zoltpos/pos-core/sale'
import type { FiscalAnswer, FiscalDoor } from '@zoltpos/till/fiscal'

interface FiscalSaleRefusal {
  ok: false
  fiscal_error: true
  reason: 'fdm_refused' | 'rt_refused'
  message: string
  code?: string
  retryable?: boolean
}

/** Has the sale signed by every device that is on, before anything of it is written. */
export async function signSaleBeforeWrite(
  devices: FiscalDoor,
  sale: SaleRequest,
  errand: Errand,
): Promise<FiscalAnswer | FiscalSaleRefusal> {
  let fdm: FiscalAnswer['fdm']
  try {
    fdm = await devices.belgian.signSale(sale, errand)
  } catch (error) {
    return refusal('fdm_refused', fdmErrorDetail(error), error)
  }
  try {
    return { ok: true, fdm, rt: await devices.italian.signSale(sale, errand) }
  } catch (error) {
    return refusal('rt_refused', (error as Error | null)?.message || 'RT error', error)
  }
}

function refusal(reason: FiscalSaleRefusal['reason'], message: string, error: unknown): FiscalSaleRefusal {
  return { ok: false, fiscal_error: true, reason, message, ...errorMeta(error) }
}

/** Both devices' errors say what went wrong and whether asking again can help. */
function errorMeta(error: unknown): { code?: string; retryable?: boolean } {
  const { code, retryable } = (error ?? {}) as Record<string, unknown>
  return {
    ...(typeof code === 'string' && { code }),
    ...(typeof retryable === 'boolean' && { retryable }),
  }
}
