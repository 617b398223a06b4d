/*
 * Writes an invoice as FatturaPA XML. The header and body are first built as a tree of name and
 * content pairs, which write then turns into indented text, cleaning and escaping the content of
 * each leaf. The builders therefore pass raw text and must not escape it themselves. Children come
 * out in array order, and the format prescribes that order, so moving an entry changes whether the
 * invoice is accepted. Nothing is validated here: missing required fields are written as empty
 * elements or zeros.
 */
import { cutForPaper, spell, withoutControls } from '@zoltpos/pos-core/spelling'
import { xmlText } from '@zoltpos/pos-core/xml'
import type { InvoiceTotals } from './invoice-lines'
import { digitsOf, type Emittente, type InvoiceCustomer } from './invoice-parties'

export interface InvoiceDocument {
  emittente: Emittente
  customer: InvoiceCustomer
  /** Names the transmission. */
  progressivo: string
  number: number
  year: number
  /** "2027-01-04". */
  date: string
  totals: InvoiceTotals
  /**
   * Mode is written as it stands, as a code such as "MP08". Amounts of zero or less are left out
   * of the XML.
   */
  payments: { mode: string; amount: number }[]
}

/**
 * Text content makes a leaf, a list makes a parent. A null child is skipped, which lets optional
 * elements stand inline in the builders.
 */
type Element = [name: string, content: string | (Element | null)[]]

/** The most letters that the exchange takes. */
const LONGEST: Record<string, number> = {
  Denominazione: 80,
  Indirizzo: 60,
  Comune: 60,
  Descrizione: 1000,
  NumeroCivico: 8,
}

/**
 * True for a single character from U+00A0 to U+00FF, so é passes and the curly apostrophe U+2019
 * doesn't.
 */
const isWestern = (letter: string) => /^[\u00a0-\u00ff]$/.test(letter)

/** It refuses an invoice for a single typographic apostrophe. */
function written(name: string, text: string): string {
  const plain = spell(withoutControls(cutForPaper(text)), isWestern)
    .replace(/\s+/g, ' ')
    .trim()
  // The cut comes before the escaping: done the other way round, it could split an entity such as
  // &amp; and break the XML. A name without an entry in LONGEST gives slice an undefined end,
  // which keeps the full text. Cutting can leave a blank at the end, hence the last trim.
  return xmlText(plain.slice(0, LONGEST[name]).trimEnd())
}

function write([name, content]: Element, indent: string): string {
  if (typeof content === 'string') return `${indent}<${name}>${written(name, content)}</${name}>`
  const inner = content.flatMap((child) => (child ? [write(child, `${indent}  `)] : []))
  return [`${indent}<${name}>`, ...inner, `${indent}</${name}>`].join('\n')
}

/** Left out when nothing of it can be written: the exchange takes no empty element. */
const when = (name: string, text: string | null | undefined): Element | null =>
  text && written(name, text) ? [name, text] : null
/** Codes are typed with blanks, dots and dashes. */
const codeOf = (text: string | null | undefined) => (text ?? '').toUpperCase().replace(/[^A-Z0-9]/g, '')
/**
 * Undefined unless the text starts with two letters: " mi" gives "MI", "Milano" also gives "MI",
 * "1A" gives nothing.
 */
const twoLetters = (text: string | null | undefined) =>
  /^[A-Z]{2}/.exec((text ?? '').trim().toUpperCase())?.[0]
/** A shorter address, or half a one, costs the whole invoice. */
const pecOf = (typed: string | null | undefined) => /^(?=.{7,256}$).+@.+\..+$/.exec(typed?.trim() ?? '')?.[0]
/**
 * "1000" becomes "01000", and a missing postcode becomes "00000", so the element is never empty.
 */
const cap5 = (text: string | null | undefined) => digitsOf(text).padStart(5, '0').slice(0, 5)

/** An ordinary invoice in the Italian exchange format. */
export function generateFatturaPAXml(invoice: InvoiceDocument): string {
  // Written by hand because an Element has no place for attributes or a namespace prefix with
  // declarations.
  const root = [
    '<p:FatturaElettronica versione="FPR12"',
    'xmlns:ds="http://www.w3.org/2000/09/xmldsig#"',
    'xmlns:p="http://ivaservizi.agenziaentrate.gov.it/docs/xsd/fatture/v1.2"',
    'xmlns:xsi="http://www.w3.org/2001/XMLSchema-instance">',
  ].join(' ')
  return [
    '<?xml version="1.0" encoding="UTF-8"?>',
    root,
    write(headerOf(invoice), '  '),
    write(bodyOf(invoice), '  '),
    '</p:FatturaElettronica>',
  ].join('\n')
}

function headerOf({ emittente, customer, progressivo }: InvoiceDocument): Element {
  // Used twice below: the shop is both the sender of the transmission and the seller.
  const issuerId: Element[] = [
    ['IdPaese', emittente.country],
    ['IdCodice', emittente.vatNumber],
  ]
  // "abc" becomes "ABC0000" and a longer code is cut to seven. Without a code it is seven zeros,
  // and then alone is the certified mail address written, since the zeros say that no recipient
  // code is known.
  const recipient = (codeOf(customer.sdi_code) || '0000000').padEnd(7, '0').slice(0, 7)
  return [
    'FatturaElettronicaHeader',
    [
      [
        'DatiTrasmissione',
        [
          ['IdTrasmittente', issuerId],
          ['ProgressivoInvio', progressivo],
          ['FormatoTrasmissione', 'FPR12'],
          ['CodiceDestinatario', recipient],
          recipient === '0000000' ? when('PECDestinatario', pecOf(customer.pec)) : null,
        ],
      ],
      [
        'CedentePrestatore',
        [
          [
            'DatiAnagrafici',
            [
              ['IdFiscaleIVA', issuerId],
              when('CodiceFiscale', codeOf(emittente.fiscalCode)),
              ['Anagrafica', [['Denominazione', emittente.denominazione]]],
              ['RegimeFiscale', emittente.regime],
            ],
          ],
          [
            'Sede',
            [
              ['Indirizzo', emittente.address],
              when('NumeroCivico', emittente.streetNumber),
              ['CAP', cap5(emittente.cap)],
              ['Comune', emittente.city],
              when('Provincia', twoLetters(emittente.province)),
              ['Nazione', emittente.country],
            ],
          ],
        ],
      ],
      buyerOf(customer, emittente.country),
    ],
  ]
}

function buyerOf(customer: InvoiceCustomer, issuerCountry: string): Element {
  const typed = codeOf(customer.vat)
  // "IT01234567890" gives "01234567890". Other numbers leave italian undefined and go on to
  // identityOf with their prefix still attached.
  const [, italian] = /^IT(\d{11})$/.exec(typed) ?? []
  // An Italian VAT number outweighs the typed country. After that comes the customer's own
  // country, then the issuer's.
  const country = (italian && 'IT') || twoLetters(customer.country) || issuerCountry || 'IT'
  const identity = identityOf(italian ?? typed, codeOf(customer.cf), country)
  return [
    'CessionarioCommittente',
    [
      ['DatiAnagrafici', [identity, ['Anagrafica', [['Denominazione', customer.name ?? '']]]]],
      [
        'Sede',
        [
          ['Indirizzo', customer.address ?? ''],
          when('NumeroCivico', customer.street_number),
          ['CAP', cap5(customer.cap)],
          ['Comune', customer.city ?? ''],
          when('Provincia', twoLetters(customer.province)),
          ['Nazione', country],
        ],
      ],
    ],
  ]
}

const vatId = (country: string, number: string): Element => [
  'IdFiscaleIVA',
  [
    ['IdPaese', country],
    ['IdCodice', number],
  ],
]

/**
 * Picks one identity for the buyer, or null if neither number was typed. The order of the checks
 * matters: an 11-character VAT number wins over a fiscal code, while a shorter one gives way to
 * it.
 */
function identityOf(vat: string, fiscalCode: string, country: string): Element | null {
  if (vat.length === 11) return vatId(country, vat)
  // A VAT number of more than 11 characters is written as a fiscal code. A short one without a
  // fiscal code beside it falls through to the split below.
  if (fiscalCode || vat.length > 11 || !vat) return when('CodiceFiscale', fiscalCode || vat)
  // Some countries' numbers are too short for a fiscal code.
  const [, itsOwn = country, number = vat] = /^([A-Z]{2})(.+)$/.exec(vat) ?? []
  // "LU12345678" splits into "LU" and "12345678". A number without two leading letters stays whole
  // and takes the buyer's country.
  return vatId(itsOwn, number)
}

function bodyOf({ totals, payments, date, number, year }: InvoiceDocument): Element {
  // An empty payment block would be refused, so it is left out when no amount is above zero.
  const paid = payments.filter(({ amount }) => amount > 0)
  return [
    'FatturaElettronicaBody',
    [
      [
        'DatiGenerali',
        [
          [
            'DatiGeneraliDocumento',
            [
              ['TipoDocumento', 'TD01'],
              ['Divisa', 'EUR'],
              ['Data', date],
              ['Numero', `${number}/${year}`],
              ['ImportoTotaleDocumento', totals.total.toFixed(2)],
            ],
          ],
        ],
      ],
      ['DatiBeniServizi', [...totals.lines.map(lineOf), ...totals.riepilogo.map(rateOf)]],
      paid.length === 0 ? null : ['DatiPagamento', [['CondizioniPagamento', 'TP02'], ...paid.map(paymentOf)]],
    ],
  ]
}

/**
 * A return of 2 at 5.00 net has quantity -2 and total -10.00. It is written as quantity 2.00 at
 * -5.000000, so quantity times price still gives the total.
 */
const lineOf = (line: InvoiceTotals['lines'][number], at: number): Element => [
  'DettaglioLinee',
  [
    ['NumeroLinea', String(at + 1)],
    ['Descrizione', line.notes ? `${line.product_name} · ${line.notes}` : line.product_name],
    // What came back has a price below zero; the exchange knows no quantity below it.
    ['Quantita', formatQuantita(Math.abs(line.qty))],
    ['PrezzoUnitario', (line.qty < 0 ? -line.netUnit : line.netUnit).toFixed(6)],
    ['PrezzoTotale', line.netTotal.toFixed(2)],
    ['AliquotaIVA', line.vat_rate.toFixed(2)],
    when('Natura', naturaFor(line.vat_rate)),
  ],
]

/**
 * One summary per VAT rate. The reason for a zero rate comes from the same function as on the
 * lines, so the two agree.
 */
const rateOf = ({ rate, imponibile, imposta }: InvoiceTotals['riepilogo'][number]): Element => [
  'DatiRiepilogo',
  [
    ['AliquotaIVA', rate.toFixed(2)],
    when('Natura', naturaFor(rate)),
    ['ImponibileImporto', imponibile.toFixed(2)],
    ['Imposta', imposta.toFixed(2)],
    ['EsigibilitaIVA', 'I'],
  ],
]

const paymentOf = ({ mode, amount }: InvoiceDocument['payments'][number]): Element => [
  'DettaglioPagamento',
  [
    ['ModalitaPagamento', mode],
    ['ImportoPagamento', amount.toFixed(2)],
  ],
]

/** Why a line carries no VAT. */
const naturaFor = (rate: number) => (rate === 0 ? 'N2.2' : null)

/** Two to eight decimals. */
export const formatQuantita = (qty: number) => qty.toFixed(8).replace(/0{1,6}$/, '')
