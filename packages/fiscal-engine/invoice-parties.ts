/*
 * Gathers the issuer of an invoice from the settings and the merchant profile, and names the
 * fields that an issuer or customer still lacks. The validators return Italian field names and an
 * empty list when nothing is missing; they neither throw nor change anything. They have to run
 * before the XML is written, because the writer pads or blanks what is absent.
 */
import type { Settings } from '@zoltpos/local-db/settings'
import type { Db } from '@zoltpos/local-db/store'
import { readMerchantAddress, setting } from '@zoltpos/receipt/merchant'
import { loadMerchantProfile } from './merchant-profile'

/**
 * Missing values are empty strings, not null, and the validator relies on that.
 */
export interface Emittente {
  country: string
  vatNumber: string
  fiscalCode: string
  denominazione: string
  regime: string
  address: string
  streetNumber: string
  cap: string
  city: string
  province: string
}

/**
 * As typed, so blanks, punctuation and null are to be expected in any field.
 */
export interface InvoiceCustomer {
  name?: string | null
  vat?: string | null
  /** Fiscal code. */
  cf?: string | null
  address?: string | null
  street_number?: string | null
  cap?: string | null
  city?: string | null
  province?: string | null
  country?: string | null
  email?: string | null
  sdi_code?: string | null
  pec?: string | null
}

/**
 * "IT 012-34" gives "01234"; null gives an empty string.
 */
export const digitsOf = (text: string | null | undefined) => (text ?? '').replace(/\D/g, '')

/** Who issues the invoice, from the settings that also name the shop on its tickets. */
export function loadFatturaPAEmittente(db: Db, settings: Settings): Emittente {
  const read = (...keys: string[]) => setting(settings, ...keys).trim()
  const profile = loadMerchantProfile(db)
  const shop = readMerchantAddress(read)
  // A value may be stored under any of four key spellings. It comes back in capitals, or empty
  // when none is set.
  const named = (name: string) =>
    read(`cloud.restaurant_${name}`, `restaurant_${name}`, `company.${name}`, `cloud.${name}`).toUpperCase()
  return {
    country: profile.country.toUpperCase() || 'IT',
    vatNumber: digitsOf(shop.vat_number) || digitsOf(profile.vatNumber),
    fiscalCode: named('fiscal_code'),
    denominazione: shop.business_name,
    regime: named('tax_regime') || 'RF01',
    address: shop.address,
    streetNumber: shop.street_number,
    cap: digitsOf(shop.postal_code),
    city: shop.city,
    province: named('province').slice(0, 2),
  }
}

/**
 * Names come back in the order in which the checks are written.
 */
const namesOf = (missing: Record<string, boolean>) => Object.keys(missing).filter((name) => missing[name])

/** The fields that an invoice can't do without. */
export function validateEmittente(issuer: Emittente): string[] {
  // Italy asks for exactly 11 digits of VAT number and 5 of postcode. Elsewhere it is enough that
  // they aren't empty.
  const inItaly = issuer.country === 'IT'
  return namesOf({
    denominazione: !issuer.denominazione,
    partita_iva: inItaly ? issuer.vatNumber.length !== 11 : !issuer.vatNumber,
    indirizzo: !issuer.address,
    cap: inItaly ? issuer.cap.length !== 5 : !issuer.cap,
    comune: !issuer.city,
    regime_fiscale: !issuer.regime,
  })
}

export function validateCustomer(customer: InvoiceCustomer, country: string): string[] {
  // Digits alone are counted, before any padding: "1000" is reported for Italy here, though the
  // XML writer would pad it to "01000".
  const cap = digitsOf(customer.cap)
  return namesOf({
    nome: !customer.name?.trim(),
    indirizzo: !customer.address?.trim(),
    cap: country === 'IT' ? cap.length !== 5 : !cap,
    comune: !customer.city?.trim(),
  })
}
