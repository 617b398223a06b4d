/*
 * Sells over a counter of the backend, turns the receipt into an electronic invoice and lets
 * xmllint check the stored XML against the exchange's schema. The cases vary the bill lines and
 * the buyer, while the shop's own awkward data stay the same. An empty list of faults is the
 * proof, so a last test makes sure that the check can find some.
 */
import { readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { expect, test } from 'vitest'
import { openCounter, written } from '../backend/receipts/testing'

const packages = createRequire(import.meta.url)
const { validateXML } = packages('xmllint-wasm')

/** The exchange's own schema; it took the finer codes for "no VAT" in later, and nothing here is signed. */
const schema = readFileSync(packages.resolve('@digitalia/fatturapa/src/schemas/Schema_1.2.1.xsd'), 'utf8')
  .replace('<xs:enumeration value="N2">', '<xs:enumeration value="N2.2"/>$&')
  .replace(/schemaLocation="[^"]+"/, 'schemaLocation="signature.xsd"')
/**
 * The schema above is made to look for its signature part under this file name, so both names have
 * to agree. The element has no type and therefore takes any content.
 */
const signature = {
  fileName: 'signature.xsd',
  contents: `<xs:schema xmlns:xs="http://www.w3.org/2001/XMLSchema"
    targetNamespace="http://www.w3.org/2000/09/xmldsig#"><xs:element name="Signature"/></xs:schema>`,
}

async function faultsOf(xml: string): Promise<string[]> {
  const { errors } = await validateXML({
    xml: { fileName: 'invoice.xml', contents: xml },
    schema: { fileName: 'invoice.xsd', contents: schema },
    preload: [signature],
  })
  return errors.map(({ message }: { message: string }) => message)
}

const SHOP = {
  restaurant_name: 'Trattoria L’Àncora & Figli – dal 1950 😀',
  restaurant_vat: 'IT09876543210',
  restaurant_street: 'Via dell’Œuvre\u000b',
  restaurant_zip: '20100',
  restaurant_city: 'Łódź',
  restaurant_province: 'Milano',
}
const customer = { name: 'Ada <Spa>', vat: 'IT12345678901', address: 'Via Po', cap: '10100', city: 'Torino' }

// A row holds its name, the lines, the total to pay and the buyer. A line that names neither price
// nor quantity counts 10: the bottle gives 3 × 10 − 2 × 0.5 = 29, the discount 10 less 10 percent
// = 9.
test.each<[string, object[], number, object]>([
  ['a name from a word processor', [{ product_name: 'Menù “à la carte” 10 € … ½ 北京\u0092' }], 10, customer],
  [
    'a bottle that came back',
    [{ qty: 3 }, { product_name: 'Vuoto', qty: -2, unit_price: 0.5 }],
    29,
    customer,
  ],
  ['no VAT, and a discount', [{ vat_rate: 0, discount_type: 'percent', discount_value: 10 }], 9, customer],
  [
    'all that can be too long or too free',
    [{ product_name: 'x'.repeat(2000) }],
    10,
    {
      ...customer,
      vat: '',
      cf: 'rss mra 80a01 h501u',
      name: 'Ditta '.repeat(40),
      address: 'Strada provinciale '.repeat(9),
      street_number: '12/A interno 4',
      province: 'to',
      country: 'Italia',
      sdi_code: 'abc-12',
    },
  ],
  [
    'a company from Luxembourg, and hardly an address',
    [{}],
    10,
    { ...customer, vat: 'LU 1234 5678', country: 'LU', street_number: '  ', pec: 'x' },
  ],
  [
    'a Danish number without its country, and half a PEC',
    [{}],
    10,
    { ...customer, vat: '12345678', pec: 'a@b.i' },
  ],
])('the exchange takes an invoice with %s', async (_what, lines, total, buyer) => {
  const { order, pay, receipts, till, row } = openCounter()
  for (const [key, value] of Object.entries(SHOP)) till.settings.set(key, value)
  const payments = [{ media: 'card', amount: total }]
  const id = order(
    'o1',
    lines.map((line) => ({ vat_rate: 22, ...line })),
  )
  const { id: receipt_id } = written(await pay(id, total, { payments, amount_card: total }))
  written(receipts['db:invoices:create-from-receipt']({ receipt_id, customer: buyer }))
  // Without an invoice this becomes the text 'undefined', which is no XML and fails the check
  // below.
  const xml = String(row('SELECT sdi_xml FROM invoices')?.sdi_xml)
  expect(await faultsOf(xml)).toEqual([])
  // The emoji is two UTF-16 units but leaves one question mark; the long dash becomes a hyphen,
  // the apostrophe and the ampersand are escaped, and À stays.
  expect(xml).toContain('<Denominazione>Trattoria L&apos;Àncora &amp; Figli - dal 1950 ?</Denominazione>')
  // MP01 is the format's code for cash, and this bill was paid by card.
  expect(xml).not.toContain('MP01')
})

test('a schema that finds nothing would prove nothing', async () => {
  expect(await faultsOf('<FatturaElettronica/>')).not.toEqual([])
})
