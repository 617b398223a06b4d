import type { Till } from '@zoltpos/till/till'

export type CustomerLanguage = 'fr' | 'en' | 'nl' | 'it'

export interface Customer {
  id: string
  name: string
  phone: string | null
  email: string | null
  address: string | null
  vat: string | null
  notes: string | null
  language: CustomerLanguage
  loyalty_points: number | null
  loyalty_card: string | null
  visits: number | null
  total_spent: number | null
  last_visit_at: string | null
  national_id: string | null
  sdi_code: string | null
  pec: string | null
  street_number: string | null
  cap: string | null
  city: string | null
  province: string | null
  country: string
  receipt_pref: string | null
  active: number
  /** 1 while a local change has not reached the back office. */
  pending_push: number
  created_at: string
  updated_at: string
}

export interface CustomerFilter {
  search?: string
  limit?: number
}

export type NewCustomer = Pick<Customer, 'name'> & Partial<Customer>
export type CustomerPatch = Partial<Customer>

export function listCustomers(_till: Till, _filter?: CustomerFilter | null): Customer[] {
  throw new Error('not built: listCustomers')
}

export async function refreshCustomers(_till: Till, _filter?: CustomerFilter | null): Promise<Customer[]> {
  throw new Error('not built: refreshCustomers')
}

export function getCustomer(_till: Till, _id: string): Customer | null {
  throw new Error('not built: getCustomer')
}

export function createCustomer(_till: Till, _customer: NewCustomer): { id: string } {
  throw new Error('not built: createCustomer')
}

export function updateCustomer(_till: Till, _id: string, _patch: CustomerPatch): { ok: true } {
  throw new Error('not built: updateCustomer')
}

export function deleteCustomer(_till: Till, _id: string): { ok: true } {
  throw new Error('not built: deleteCustomer')
}
