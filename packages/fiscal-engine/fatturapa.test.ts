/*
 * Checks the way of an invoice from receipt lines through net totals to the finished XML, and the
 * checks on both parties before it. The helpers supply a valid line, issuer and document, and each
 * test overrides just what it is about. Nothing here needs a database.
 */
import { r2 } from '@zoltpos/pos-core/money'
import { expect, test } from 'vitest'
import { formatQuantita, generateFatturaPAXml, type InvoiceDocument } from './fatturapa'
import { computeInvoiceTotals, invoiceLinesFromReceipt } from './invoice-lines'
import { type Emittente, validateCustomer, validateEmittente } from './invoice-parties'

const line = (fields: object) => ({
  product_name: 'Soup',
  qty: 1,
  unit_price: 6,
  vat_rate: 10,
  notes: null,
  discount_value: 0,
  discount_type: null,
  ...fields,
})

// The two soups come to 12.00 against a charged total of 10.00, so each is brought down to 5.00.
// The line with quantity 0 drops out, as no unit price could be worked out for it.
test('the lines of an invoice add up to what the receipt charged', () => {
  const lines = invoiceLinesFromReceipt({ total: 10, split_lines: null }, [
    line({}),
    line({ vat_rate: 22 }),
    line({ qty: 0 }),
  ])
  expect(lines.map(({ qty, unit_price }) => qty * unit_price)).toEqual([5, 5])
})

// 0.671 × 12.90 is 8.6559, which alone would round to 8.66, yet 8.65 is expected: the four amounts
// must add up to the 19.64 that was charged. The unit prices have long fractions, hence the
// rounding of each product before comparing.
test('weighed goods cost the same on the invoice as on the receipt’s fiscal document', () => {
  const ham = { product_name: 'Ham', unit_price: 12.9, vat_rate: 10 }
  const cheese = { product_name: 'Cheese', unit_price: 9.9, vat_rate: 4 }
  const lines = [
    line({ ...ham, qty: 0.671 }),
    line({ ...ham, qty: 0.254 }),
    line({ ...cheese, qty: 0.45 }),
    line({ ...cheese, qty: 0.329 }),
  ]
  const invoiced = invoiceLinesFromReceipt({ total: 19.64, split_lines: null }, lines)
  expect(invoiced.map(({ qty, unit_price }) => r2(qty * unit_price))).toEqual([8.65, 3.28, 4.45, 3.26])
})

// The ordered soup is ignored once split lines are stored. The part names just a product and a
// price; quantity, VAT rate and notes are filled in.
test('a part of a split bill is invoiced with its own lines', () => {
  const split_lines = '[{"product_name":"Part","unit_price":3.5}]'
  expect(invoiceLinesFromReceipt({ total: 3.5, split_lines }, [line({})])).toEqual([
    { product_name: 'Part', qty: 1, unit_price: 3.5, vat_rate: 0, notes: null },
  ])
})

// 12.20 / 1.22 is 10 net, times 3 is 30, and 22% of that is 6.60. With the untaxed 1.00 the total
// is 37.60. Rate 0 comes first although its line came second.
test('VAT is computed anew from the net prices', () => {
  const totals = computeInvoiceTotals([
    line({ qty: 3, unit_price: 12.2, vat_rate: 22 }),
    line({ vat_rate: 0, unit_price: 1 }),
  ])
  expect(totals).toMatchObject({
    riepilogo: [
      { rate: 0, imponibile: 1, imposta: 0 },
      { rate: 22, imponibile: 30, imposta: 6.6 },
    ],
    total: 37.6,
  })
})

const emittente: Emittente = {
  country: 'IT',
  vatNumber: '01234567890',
  fiscalCode: '',
  denominazione: 'Bar & Grill',
  regime: 'RF01',
  address: 'Via Roma',
  streetNumber: '1',
  cap: '20100',
  city: 'Milano',
  province: 'MI',
}

/**
 * Line breaks and indentation are stripped, so an expected part can span several elements.
 */
const xmlOf = (document: Partial<InvoiceDocument>) =>
  generateFatturaPAXml({
    emittente,
    customer: { name: 'Ada <Spa>', address: 'Via Po', cap: 'I-123', city: 'Torino' },
    progressivo: 'Y27N7',
    number: 7,
    year: 2027,
    date: '2027-01-04',
    totals: computeInvoiceTotals([line({ vat_rate: 0, notes: 'rare' })]),
    payments: [
      { mode: 'MP01', amount: 0 },
      { mode: 'MP08', amount: 6 },
    ],
    ...document,
  }).replace(/\n */g, '')

// The postcode "I-123" keeps its digits and is padded to five. The MP01 payment is of 0, so it
// must not appear, and without payments the whole payment block goes.
test('what people wrote changes nothing but itself, and nothing is left out that the exchange needs', () => {
  const xml = xmlOf({})
  for (const part of [
    '<Denominazione>Bar &amp; Grill</Denominazione>',
    '<Denominazione>Ada &lt;Spa&gt;</Denominazione>',
    '<CAP>00123</CAP>',
    '<Numero>7/2027</Numero>',
    '<Descrizione>Soup · rare</Descrizione><Quantita>1.00</Quantita><PrezzoUnitario>6.000000</PrezzoUnitario>',
    '<AliquotaIVA>0.00</AliquotaIVA><Natura>N2.2</Natura><ImponibileImporto>6.00</ImponibileImporto>',
    '<DatiPagamento><CondizioniPagamento>TP02</CondizioniPagamento><DettaglioPagamento><ModalitaPagamento>MP08<',
  ]) {
    expect(xml).toContain(part)
  }
  expect(xml).not.toContain('MP01')
  expect(xmlOf({ payments: [] })).not.toContain('DatiPagamento')
})

// The given customer replaces the default one whole, so the missing name and address come out
// empty here. An 11-character number takes the issuer's country, a longer foreign one moves to the
// fiscal code, and a shorter one is split into country and number. A recipient code makes the
// certified mail address superfluous.
test.each([
  [
    { vat: '012 34567890', cf: 'X' },
    '<IdFiscaleIVA><IdPaese>IT</IdPaese><IdCodice>01234567890</IdCodice></IdFiscaleIVA>',
  ],
  [{ cf: 'rss mra' }, '<DatiAnagrafici><CodiceFiscale>RSSMRA</CodiceFiscale>'],
  [{ vat: 'BE01234567890' }, '<DatiAnagrafici><CodiceFiscale>BE01234567890</CodiceFiscale>'],
  [{ vat: 'LU 12345678' }, '<IdFiscaleIVA><IdPaese>LU</IdPaese><IdCodice>12345678</IdCodice></IdFiscaleIVA>'],
  [
    { sdi_code: 'abc', pec: 'ada@b.it' },
    '<CodiceDestinatario>ABC0000</CodiceDestinatario></DatiTrasmissione>',
  ],
  [
    { pec: ' ada@b.it ' },
    '<CodiceDestinatario>0000000</CodiceDestinatario><PECDestinatario>ada@b.it</PECDestinatario>',
  ],
])('a customer with %j is named as the exchange wants it', (customer, part) => {
  expect(xmlOf({ customer })).toContain(part)
})

// 1.125 first becomes 1.12500000 and loses five zeros; 10.00000000 loses six at most, which leaves
// two decimals.
test.each([
  [2, '2.00'],
  [0.5, '0.50'],
  [1.125, '1.125'],
  [10, '10.00'],
])('a quantity of %d is written %s', (qty, text) => {
  expect(formatQuantita(qty)).toBe(text)
})

// Ten digits are one short for an Italian VAT number, while a Belgian issuer just needs one that
// isn't empty. The postcode "1000" likewise fails for Italy and passes for Belgium.
test('what an invoice lacks is named', () => {
  expect(validateEmittente({ ...emittente, vatNumber: '0123456789', city: '' })).toEqual([
    'partita_iva',
    'comune',
  ])
  expect(validateEmittente({ ...emittente, country: 'BE', vatNumber: '1', cap: '1' })).toEqual([])
  expect(validateCustomer({ name: ' ', cap: '1000' }, 'IT')).toEqual(['nome', 'indirizzo', 'cap', 'comune'])
  expect(validateCustomer({ name: 'A', address: 'B', cap: '1000', city: 'C' }, 'BE')).toEqual([])
})
