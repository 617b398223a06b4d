/*
 * Turns a customer into the texts that a form can edit, and back. `formOf` and `customerOf` are
 * the two directions: missing values become empty texts, and the receipt preference is a list in
 * the form but one formatted value in the customer. A field added to `TEXTS` is at once part of
 * the form type, of empty forms and of filled ones.
 */
import { knownLanguage, type Language } from '@zoltpos/pos-core/languages'
import { formatReceiptPref, parseReceiptPref, type ReceiptChannel } from '../../state/receipt-delivery'
import type { Customer } from '../screen'

const TEXTS = [
  'name',
  'phone',
  'email',
  'vat',
  'national_id',
  'address',
  'street_number',
  'cap',
  'city',
  'province',
  'sdi_code',
  'pec',
  'country',
] as const
type TextName = (typeof TEXTS)[number]

export interface CustomerForm extends Record<TextName, string> {
  language: Language
  receipt_pref: ReceiptChannel[]
}

/** What an Italian electronic invoice needs. */
export const INVOICE_FIELDS: { name: TextName; label: string; upper?: true; most?: number; wide?: true }[] = [
  { name: 'vat', label: 'vat' },
  { name: 'national_id', label: 'tax_code', upper: true },
  { name: 'address', label: 'street' },
  { name: 'street_number', label: 'street_number' },
  { name: 'cap', label: 'cap', most: 5 },
  { name: 'city', label: 'city' },
  { name: 'province', label: 'province', upper: true, most: 2 },
  { name: 'sdi_code', label: 'sdi', upper: true, most: 7 },
  { name: 'pec', label: 'pec', wide: true },
]

export const emptyForm = (language: string | undefined): CustomerForm => ({
  ...(Object.fromEntries(TEXTS.map((name) => [name, ''])) as Record<TextName, string>),
  language: knownLanguage(language) ?? 'fr',
  receipt_pref: [],
})

/**
 * The language is the customer's own if it is a known one, then the one passed in, then French.
 */
export const formOf = (customer: Customer, language: string | undefined): CustomerForm => ({
  ...(Object.fromEntries(TEXTS.map((name) => [name, customer[name] ?? ''])) as Record<TextName, string>),
  language: knownLanguage(customer.language) ?? knownLanguage(language) ?? 'fr',
  receipt_pref: parseReceiptPref(customer.receipt_pref),
})

export const customerOf = (form: CustomerForm) => ({
  ...form,
  receipt_pref: formatReceiptPref(form.receipt_pref),
})

/**
 * Any of these makes the invoice section start open. A street, number or province alone doesn't.
 */
const SHOWN_AT_ONCE = ['vat', 'national_id', 'sdi_code', 'pec', 'cap', 'city'] as const

export const hasInvoiceDetails = (form: CustomerForm) => SHOWN_AT_ONCE.some((name) => form[name])
