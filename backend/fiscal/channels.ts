import { fetchPosProfile } from '@zoltpos/cloud-sync/pos-profile'
import { findDocumentByReceipt } from '@zoltpos/fiscal-engine/documents'
import {
  loadCountryRules,
  loadMerchantProfile,
  type ProfilePatch,
  saveMerchantProfile,
} from '@zoltpos/fiscal-engine/merchant-profile'
import { orderRemovedLines } from '@zoltpos/fiscal-engine/removed-lines'
import { logActivity } from '@zoltpos/pos-services/activity/log'
import { verifySupervisor } from '@zoltpos/pos-services/staff/staff'
import { authorizeOverride, checkOrder } from '@zoltpos/sale-flow/integrity/gate'
import { integrityStatus } from '@zoltpos/sale-flow/integrity/status'
import type { Till } from '@zoltpos/till/till'

export const fiscalChannels = (till: Till) => ({
  'fiscal:profile:get': () => loadMerchantProfile(till.db),
  'fiscal:profile:update': (patch: ProfilePatch) => updateProfile(till, patch),
  'fiscal:rules:get': (country: string) => loadCountryRules(till.db, country),
  'fiscal:document:by-receipt': (receiptId: string) => findDocumentByReceipt(till.db, receiptId) ?? null,

  'fdm:order-removed': (orderId: string) => orderRemovedLines(till.db, orderId),
  // No till is the main one of others before the Belgian module is there.
  'fdm:terminals:check': () => ({ ok: true, main: false, terminals: [] as unknown[] }) as const,
  'fdm:profile:get': async () => ({
    profileId: till.settings.text('fdm.profile_id'),
    profileLabel: till.settings.text('fdm.profile_label'),
    cloud: await fetchPosProfile(till),
  }),

  'integrity:authorize-override': async ({ order_id, code, pin }: OverrideAsk) =>
    authorizeOverride(till, order_id, await verifySupervisor(till, code, pin)),
  'integrity:check': (orderId: string) => checkOrder(till, orderId),
  'integrity:status': () => integrityStatus(till),
})

interface OverrideAsk {
  order_id: string
  code: string
  pin: string
}

function updateProfile(till: Till, patch: ProfilePatch) {
  const details = till.db.write((tx) => saveMerchantProfile(tx, patch))
  logActivity(till, {
    action: 'fiscal.profile.update',
    entity: 'merchant_tax_profile',
    entity_id: 'default',
    details,
  })
  return { ok: true } as const
}
