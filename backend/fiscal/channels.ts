import { dayBoundaryHour } from '@zoltpos/closure/business-day'
import { fetchEstablishmentReport } from '@zoltpos/cloud-sync/shop/establishment-report'
import { fetchPosProfile } from '@zoltpos/cloud-sync/shop/pos-profile'
import { findDocumentByReceipt } from '@zoltpos/fiscal-engine/documents'
import {
  loadCountryRules,
  loadMerchantProfile,
  type ProfilePatch,
  saveMerchantProfile,
} from '@zoltpos/fiscal-engine/merchant-profile'
import { applyItConfig, type ItConfigInput, itConfigSnapshot } from '@zoltpos/fiscal-printers/config'
import { testRt } from '@zoltpos/fiscal-printers/service'
import { authorizeOverride, checkOrder } from '@zoltpos/integrity/gate'
import { integrityStatus } from '@zoltpos/integrity/status'
import { logActivity } from '@zoltpos/local-db/activity'
import { zonedRfc3339 } from '@zoltpos/pos-core/time'
import { orderRemovedLines } from '@zoltpos/pos-services/orders/removed-lines'
import { verifySupervisor } from '@zoltpos/pos-services/staff/staff'
import type { Till } from '@zoltpos/till/till'

export const fiscalChannels = (till: Till) => ({
  'fiscal:profile:get': () => loadMerchantProfile(till.db),
  'fiscal:profile:update': (patch: ProfilePatch) => updateProfile(till, patch),
  'fiscal:rules:get': (country: string) => loadCountryRules(till.db, country),
  'fiscal:document:by-receipt': (receiptId: string) => findDocumentByReceipt(till.db, receiptId) ?? null,

  // The training banner asks every 15 s.
  'fdm:config:get': () => ({
    be: { sceEnabled: till.settings.flag('fdm.sce_enabled'), training: till.settings.flag('fdm.training') },
    it: itConfigSnapshot(till.settings),
  }),
  'fdm:config:set': ({ be, it }: { be?: object; it?: ItConfigInput }) => {
    if (be) throw new Error('not built: Belgian fiscal settings')
    applyItConfig(till, it ?? {})
    return { ok: true, refused: [] as string[] } as const
  },
  'rt:test': () => testRt(till),

  'fdm:order-removed': (orderId: string) => orderRemovedLines(till.db, orderId),
  // No till is the main one of others before the Belgian module is there.
  'fdm:terminals:check': () => ({ ok: true, main: false, terminals: [] as unknown[] }) as const,
  'fdm:establishment-report': async (asked?: { date?: string }) => {
    const date = reportDate(till, asked?.date)
    return { date, ...(await fetchEstablishmentReport(till, date)) }
  },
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

/** The day that somebody asks for, else the last one that was closed, else the running one. */
function reportDate({ db, settings, clock }: Till, asked: unknown) {
  const isDate = (text: unknown): text is string =>
    typeof text === 'string' && /^\d{4}-\d{2}-\d{2}$/.test(text)
  const lastZ = settings.get('fdm.last_z_booking_date')
  if (isDate(asked)) return asked
  return isDate(lastZ) ? lastZ : belgianDay(clock.now() - dayBoundaryHour(db) * 3_600_000)
}

const belgianDay = (at: number) => zonedRfc3339(at, 'Europe/Brussels').slice(0, 10)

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
