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
  payments: { mode: string; amount: number }[]
}

type Element = [name: string, content: string | (Element | null)[]]

const ENTITIES: Record<string, string> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&apos;',
}

const xmlEsc = (text: string | null | undefined) =>
  (text ?? '').replace(/[&<>"']/g, (char) => ENTITIES[char]!)

function write([name, content]: Element, indent: string): string {
  if (typeof content === 'string') return `${indent}<${name}>${xmlEsc(content)}</${name}>`
  const inner = content.flatMap((child) => (child ? [write(child, `${indent}  `)] : []))
  return [`${indent}<${name}>`, ...inner, `${indent}</${name}>`].join('\n')
}

const when = (name: string, text: string | null | undefined): Element | null => (text ? [name, text] : null)
const cap5 = (text: string | null | undefined) => digitsOf(text).padStart(5, '0').slice(0, 5)

/** An ordinary invoice in the Italian exchange format. */
export function generateFatturaPAXml(invoice: InvoiceDocument): string {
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
  const issuerId: Element[] = [
    ['IdPaese', emittente.country],
    ['IdCodice', emittente.vatNumber],
  ]
  const recipient = (customer.sdi_code?.trim() || '0000000').toUpperCase().padEnd(7, '0').slice(0, 7)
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
          recipient === '0000000' ? when('PECDestinatario', customer.pec?.trim()) : null,
        ],
      ],
      [
        'CedentePrestatore',
        [
          [
            'DatiAnagrafici',
            [
              ['IdFiscaleIVA', issuerId],
              when('CodiceFiscale', emittente.fiscalCode),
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
              when('Provincia', emittente.province),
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
  const country = (customer.country || issuerCountry || 'IT').toUpperCase()
  const vat = (customer.vat ?? '').replace(/\s/g, '')
  const fiscalCode = (customer.cf ?? '').replace(/\s/g, '').toUpperCase()
  const identity: Element | null =
    vat.length === 11
      ? [
          'IdFiscaleIVA',
          [
            ['IdPaese', country],
            ['IdCodice', vat],
          ],
        ]
      : when('CodiceFiscale', fiscalCode || vat)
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
          when('Provincia', customer.province?.toUpperCase().slice(0, 2)),
          ['Nazione', country],
        ],
      ],
    ],
  ]
}

function bodyOf({ totals, payments, date, number, year }: InvoiceDocument): Element {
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

const lineOf = (line: InvoiceTotals['lines'][number], at: number): Element => [
  'DettaglioLinee',
  [
    ['NumeroLinea', String(at + 1)],
    ['Descrizione', line.notes ? `${line.product_name} · ${line.notes}` : line.product_name],
    ['Quantita', formatQuantita(line.qty)],
    ['PrezzoUnitario', line.netUnit.toFixed(6)],
    ['PrezzoTotale', line.netTotal.toFixed(2)],
    ['AliquotaIVA', line.vat_rate.toFixed(2)],
    when('Natura', naturaFor(line.vat_rate)),
  ],
]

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
