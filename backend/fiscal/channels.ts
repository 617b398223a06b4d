/*
 * Maps the channel names for fiscal profile, documents, printer test and integrity to the services
 * that do the work, all bound to one till. Most calls are handed straight on; an override first
 * has its supervisor verified, and a profile change is also written to the activity log.
 */
import { findDocumentByReceipt } from '@zoltpos/fiscal-engine/documents'
import {
  loadCountryRules,
  loadMerchantProfile,
  type ProfilePatch,
  saveMerchantProfile,
} from '@zoltpos/fiscal-engine/merchant-profile'
import { testRt } from '@zoltpos/fiscal-printers/service'
import { authorizeOverride, checkOrder } from '@zoltpos/integrity/gate'
import { integrityStatus } from '@zoltpos/integrity/status'
import { logActivity } from '@zoltpos/local-db/activity'
import { verifySupervisor } from '@zoltpos/pos-services/staff/staff'
import type { Till } from '@zoltpos/till/till'

export const fiscalChannels = (till: Till) => ({
  'fiscal:profile:get': () => loadMerchantProfile(till.db),
  'fiscal:profile:update': (patch: ProfilePatch) => updateProfile(till, patch),
  'fiscal:rules:get': (country: string) => loadCountryRules(till.db, country),
  'fiscal:document:by-receipt': (receiptId: string) => findDocumentByReceipt(till.db, receiptId) ?? null,

  'rt:test': () => testRt(till),

  'integrity:authorize-override': async ({ order_id, code, pin }: OverrideAsk) =>
    authorizeOverride(till, order_id, await verifySupervisor(till, code, pin)),
  'integrity:check': (orderId: string) => checkOrder(till, orderId),
  'integrity:status': () => integrityStatus(till),
})

/**
 * The code and PIN go to verifySupervisor, and what that returns, not the PIN, reaches
 * authorizeOverride.
 */
interface OverrideAsk {
  order_id: string
  code: string
  pin: string
}

/**
 * Saves in a write transaction and logs afterwards, with the details that the save returned, so
 * the log entry isn't part of that transaction.
 */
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
