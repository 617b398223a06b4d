import type { CatalogState, SaleIssue } from '@zoltpos/sale-flow/sale'
import type { Till } from '@zoltpos/till/till'

const notBuilt = (name: string): never => {
  throw new Error(`not built: ${name}`)
}

export interface MerchantProfile {
  id: 'default'
  country: string
  vatNumber?: string | null
  currency: string
  timezone?: string | null
  fiscalRequired: boolean
  fiscalConfig: Record<string, unknown>
}

export const fiscalChannels = (_till: Till) => ({
  'fiscal:profile:get': (): MerchantProfile => notBuilt('fiscal:profile:get'),
  'fiscal:profile:update': (_patch: {
    country?: string | null
    vat_number?: string | null
    currency?: string | null
    timezone?: string | null
    fiscal_required?: boolean | number | null
    fiscal_config?: Record<string, unknown> | null
  }): { ok: true } => notBuilt('fiscal:profile:update'),
  'fiscal:rules:get': (
    _country: string,
  ): ({ defaultVat?: number; vatRates?: number[] } & Record<string, unknown>) | undefined =>
    notBuilt('fiscal:rules:get'),
  'fiscal:document:by-receipt': (
    _receiptId: string,
  ): {
    id: string
    receipt_id: string
    country: string
    doc_type: string
    status: string
    external_id: string | null
    signature: string | null
    payload: string | null
    response: string | null
    error: string | null
    retries: number
    created_at: string
    finalized_at: string | null
  } | null => notBuilt('fiscal:document:by-receipt'),

  'fdm:order-removed': (_orderId: string): { name: string; qty: number; amount: number }[] =>
    notBuilt('fdm:order-removed'),
  'fdm:terminals:check': async (): Promise<{ ok: true; main: boolean; terminals: unknown[] }> =>
    notBuilt('fdm:terminals:check'),
  'fdm:profile:get': async (): Promise<{
    profileId: string
    profileLabel: string
    cloud: { status: string; profile: unknown; choices: unknown[] } | null
  }> => notBuilt('fdm:profile:get'),

  'integrity:authorize-override': async (_ask: {
    order_id: string
    code: string
    pin: string
  }): Promise<{ ok: true; grant: string } | { ok: false; reason: 'order_required' | 'not_authorized' }> =>
    notBuilt('integrity:authorize-override'),
  'integrity:check': (
    _orderId: string,
  ): { catalog_state: CatalogState; ok: boolean; blocked: boolean; issues: SaleIssue[] } =>
    notBuilt('integrity:check'),
  'integrity:status': (): {
    catalog_state: CatalogState
    catalog_issued_at: string | null
    chain_id: string | null
    seq: number
    log: { ok: true; rows: number } | { ok: false; rows: number; broken_at: number }
  } => notBuilt('integrity:status'),
})
