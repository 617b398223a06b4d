import { readSetting, type Settings } from '@zoltpos/local-db/settings'
import type { Db, Tx } from '@zoltpos/local-db/store'
import { storedRecord } from '@zoltpos/local-db/stored-json'
import type { TicketContext } from './template'

/** The first of several settings that holds more than blanks, as it is stored. */
export const setting = (settings: Pick<Settings, 'get'>, ...keys: string[]): string => {
  for (const key of keys) {
    const text = settings.get(key)
    if (text?.trim()) return text
  }
  return ''
}

interface MerchantAddress {
  address: string
  street_number: string
  postal_code: string
  city: string
  phone: string
  vat_number: string
  business_name: string
}

/**
 * Who the shop is, on every document alike. The back office and older versions filled different keys; `read`
 * answers the first that is not empty.
 */
export function readMerchantAddress(read: (...keys: string[]) => string): MerchantAddress {
  return {
    address:
      read('cloud.restaurant_street', 'restaurant_street', 'cloud.street', 'company.street') ||
      read('cloud.restaurant_address', 'restaurant_address', 'cloud.address', 'company.address'),
    street_number: read(
      'cloud.restaurant_street_number',
      'cloud.street_number',
      'restaurant_street_number',
      'company.street_number',
    ),
    postal_code: read(
      'cloud.restaurant_zip',
      'restaurant_zip',
      'cloud.postal_code',
      'cloud.zip',
      'restaurant_postal_code',
      'company.postal_code',
    ),
    city: read('cloud.restaurant_city', 'restaurant_city', 'cloud.city', 'company.city'),
    phone: read('cloud.restaurant_phone', 'restaurant_phone', 'cloud.phone', 'company.phone'),
    vat_number: read(
      'company.vat_number',
      'cloud.vat_number',
      'cloud.vat',
      'cloud.restaurant_vat',
      'restaurant_vat',
    ),
    business_name: read(
      'cloud.company_name',
      'cloud.business_name',
      'cloud.restaurant_name',
      'restaurant_name',
    ),
  }
}

/** Who sells: what every document of a sale says of the shop, also after another company has taken it over. */
export interface Company extends MerchantAddress {
  /** As the Belgian fiscal module's tickets name it, */
  legal_name: string
  /** and under which VAT number it signs. Earlier releases didn't keep it. */
  fdm_vat?: string
}

const companyOf = (settings: Pick<Settings, 'get'>): Company => ({
  ...readMerchantAddress((...keys) => setting(settings, ...keys)),
  legal_name: setting(settings, 'fdm.legal_name'),
  fdm_vat: fdmVatOf(settings),
})

/** As the fiscal module takes it. */
export const fdmVatOf = (settings: Pick<Settings, 'get'>): string =>
  setting(settings, 'fdm.vatNo').replace(/[\s.]/g, '').toUpperCase()

/** At each start and with each sale or signature, so that it belongs to whoever sells now. */
export function noteCompany(tx: Tx, nowMs: number) {
  // Receipts know the second.
  const since = Math.floor(nowMs / 1000) * 1000
  const company = JSON.stringify(companyOf({ get: (key) => readSetting(tx, key) ?? null }))
  if (companyRow(tx, since)?.company === company) return
  tx.prepare('INSERT OR REPLACE INTO companies (since, company) VALUES (?, ?)').run(since, company)
}

/** The one of that time, else the first that anybody noted. */
const companyRow = (db: Db, at: number) =>
  db
    .prepare<{ company: string }>('SELECT company FROM companies ORDER BY since > ?, ABS(since - ?) LIMIT 1')
    .get(at, at)

export const companyAt = (db: Db, settings: Pick<Settings, 'get'>, at: number): Company =>
  (storedRecord(companyRow(db, at)?.company) as Company | null) ?? companyOf(settings)

/** What was signed under a VAT number is of its company, by the name that this had by then. */
export const companySigning = (db: Db, vatNo: string, at: number): Company | null =>
  storedRecord(
    db
      .prepare<{ company: string }>(
        `SELECT company FROM companies WHERE since <= ? AND company ->> 'fdm_vat' = ? ORDER BY since DESC LIMIT 1`,
      )
      .get(at, vatNo)?.company,
  ) as Company | null

export const companyLogo = (settings: Settings): string | null =>
  setting(settings, 'restaurant_logo_base64', 'company.logo_base64') || null

/** The shop's part of every ticket; `company`: whose an old receipt was. */
export function merchant(settings: Settings, company = companyOf(settings)) {
  const { legal_name: _, fdm_vat: __, ...address } = company
  const register = Number.parseInt(settings.text('register_number'), 10)
  return {
    ...address,
    logo_base64: companyLogo(settings),
    business_name: address.business_name || 'ZoltPos',
    pos_name: setting(settings, 'zoltpos-device-name') || 'POS',
    register_number: Number.isNaN(register) ? null : register,
  } satisfies TicketContext
}

/** The same for a document that belongs to no customer: it speaks the till's language. */
export const ticketMerchant = (settings: Settings, company?: Company) => ({
  ...merchant(settings, company),
  lang: tillLanguage(settings),
})

export type TicketMerchant = ReturnType<typeof ticketMerchant>

export const tillLanguage = (settings: Settings): string | undefined =>
  settings.text('app_language').trim() || undefined
