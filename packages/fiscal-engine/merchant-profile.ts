/*
 * Keeps the merchant's tax profile in a single row with the id "default", and reads the rules
 * stored for a country. Saving loads the current profile, lays the patch over it and writes the
 * whole row back.
 */
import type { Db, Tx } from '@zoltpos/local-db/store'
import { storedRecord } from '@zoltpos/local-db/stored-json'

export interface MerchantProfile {
  id: 'default'
  /** Selects the fiscal strategy: "IT" or "BE". */
  country: string
  vatNumber?: string | null
  currency: string
  timezone?: string | null
  /** False for a merchant below the country's threshold. */
  fiscalRequired: boolean
  fiscalConfig: Record<string, unknown>
}

/**
 * A missing field keeps the stored value. Null clears the VAT number and the time zone and empties
 * the fiscal config, but leaves country, currency and fiscal_required as they were. A given fiscal
 * config replaces the old one whole; the two are not merged.
 */
export interface ProfilePatch {
  country?: string | null
  vat_number?: string | null
  currency?: string | null
  timezone?: string | null
  fiscal_required?: boolean | number | null
  fiscal_config?: Record<string, unknown> | null
}

interface ProfileRow {
  country: string
  vat_number: string | null
  currency: string
  timezone: string | null
  fiscal_required: number
  fiscal_config: string | null
}

export function loadMerchantProfile(db: Db): MerchantProfile {
  const row = db.prepare<ProfileRow>("SELECT * FROM merchant_tax_profile WHERE id = 'default'").get()
  // Before the first save the till counts as an Italian merchant that must issue fiscal documents.
  if (!row) return { id: 'default', country: 'IT', currency: 'EUR', fiscalRequired: true, fiscalConfig: {} }
  return {
    id: 'default',
    country: row.country,
    vatNumber: row.vat_number,
    currency: row.currency,
    timezone: row.timezone,
    fiscalRequired: row.fiscal_required === 1,
    fiscalConfig: storedRecord(row.fiscal_config) ?? {},
  }
}

/** What the patch leaves out stays as it is; null clears what a profile can be without. */
export function saveMerchantProfile(tx: Tx, patch: ProfilePatch) {
  // The upsert writes each column of the profile, so what the patch leaves out has to be read
  // first or it would be lost.
  const current = loadMerchantProfile(tx)
  const country = patch.country ?? current.country
  // The ?? lets 0 and false through as real answers; || would turn them back into the stored
  // value.
  const fiscalRequired = Boolean(patch.fiscal_required ?? current.fiscalRequired)
  tx.prepare(
    `INSERT INTO merchant_tax_profile
       (id, country, vat_number, currency, timezone, fiscal_required, fiscal_config, updated_at)
     VALUES ('default', ?, ?, ?, ?, ?, ?, datetime('now'))
     ON CONFLICT(id) DO UPDATE SET country = excluded.country, vat_number = excluded.vat_number,
       currency = excluded.currency, timezone = excluded.timezone, fiscal_required = excluded.fiscal_required,
       fiscal_config = excluded.fiscal_config, updated_at = excluded.updated_at`,
  ).run(
    country,
    patch.vat_number === undefined ? current.vatNumber : patch.vat_number,
    patch.currency ?? current.currency,
    patch.timezone === undefined ? current.timezone : patch.timezone,
    fiscalRequired ? 1 : 0,
    JSON.stringify(patch.fiscal_config === undefined ? current.fiscalConfig : (patch.fiscal_config ?? {})),
  )
  return { country, fiscal_required: fiscalRequired }
}

interface CountryRules extends Record<string, unknown> {
  defaultVat?: number
  vatRates?: number[]
}

/**
 * The rules are stored as JSON text. A null from storedRecord becomes undefined, so callers have
 * one kind of absence to test for.
 */
export function loadCountryRules(db: Db, country: string): CountryRules | undefined {
  const row = db.prepare<{ rules: string }>('SELECT rules FROM country_rules WHERE country = ?').get(country)
  return storedRecord(row?.rules) ?? undefined
}
