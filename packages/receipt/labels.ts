/*
 * Holds the words of tickets, closure reports and PDFs in four languages and hands out the set for
 * one of them. Each text is a list with one entry for each language, without naming it, so
 * position alone decides which is which. The lists are turned into tables by language once, when
 * the module loads; the exported functions only pick a table, after languageOf has settled on a
 * known language.
 */
import {
  byLanguage,
  type EachLanguage,
  LANGUAGES,
  type Language,
  languageOf,
} from '@zoltpos/pos-core/languages'
import { isMedia, PAYMENT_MEDIA } from '@zoltpos/pos-core/payments'

/**
 * Used with "satisfies", so that a list of the wrong length is a type error while the exact keys
 * stay known to callers.
 */
type Texts = Record<string, EachLanguage>

/**
 * The order in each list is French, Italian, English, Dutch. Swapping two entries raises no type
 * error and prints the wrong language. The keys discount, promo, prepaid and paid are also the
 * kinds of a deduction row, which looks up its label by kind, so they must be renamed together.
 * The PDF texts start from this list, so a change here reaches them too unless they have their own
 * entry.
 */
const TICKET = {
  qr_hint: [
    'Ticket en ligne — scannez le QR',
    'Scontrino online — scansiona il QR',
    'Receipt online — scan the QR',
    'Bon online — scan de QR',
  ],
  thanks: [
    'Merci de votre visite !',
    'Grazie della visita!',
    'Thanks for your visit!',
    'Bedankt voor uw bezoek!',
  ],
  duplicate: ['DUPLICATA', 'COPIA', 'DUPLICATE', 'DUPLICAAT'],
  void: ['ANNULÉ', 'ANNULLATO', 'VOID', 'GEANNULEERD'],
  provisional_bill: [
    'ADDITION PROVISOIRE (non fiscale)',
    'PRECONTO (non fiscale)',
    'PROVISIONAL BILL (not fiscal)',
    'VOORLOPIGE REKENING (niet fiscaal)',
  ],
  cash: ['Espèces', 'Contanti', 'Cash', 'Contant'],
  card: ['Carte', 'Carta', 'Card', 'Kaart'],
  voucher: ['Bon', 'Buono', 'Voucher', 'Bon'],
  payment: ['Paiement', 'Pagamento', 'Payment', 'Betaling'],
  change: ['Rendu', 'Resto', 'Change', 'Wisselgeld'],
  cash_given: ['Espèces reçues', 'Contanti ricevuti', 'Cash received', 'Contant ontvangen'],
  paid: ['Payé', 'Pagato', 'Paid', 'Betaald'],
  customer: ['Client', 'Cliente', 'Customer', 'Klant'],
  points: ['Points', 'Punti', 'Points', 'Punten'],
  gross_total: ['Total brut', 'Totale lordo', 'Gross total', 'Brutototaal'],
  discount: ['Remise', 'Sconto', 'Discount', 'Korting'],
  promo: ['Promotions', 'Promozioni', 'Promotions', 'Promoties'],
  prepaid: ['Prepaye', 'Prepagato', 'Prepaid', 'Vooruitbetaald'],
  left_to_pay: ['Reste à payer', 'Resta da pagare', 'Left to pay', 'Nog te betalen'],
  vat_rate: ['Taux', 'Aliq.', 'Rate', 'Tarief'],
  vat_net: ['HTVA', 'Imponib.', 'Net', 'Excl.'],
  vat_tax: ['TVA', 'IVA', 'VAT', 'BTW'],
  vat_gross: ['TVAC', 'Totale', 'Gross', 'Incl.'],
} as const satisfies Texts

/**
 * In the same language order as the ticket texts, but with nothing shared: cash and card stand in
 * both lists, and a change to one leaves the other as it was. The texts that begin with "dont" or
 * "of which" name a part of another amount, not a further one to add.
 */
const CLOSURE = {
  title_x: ['CLÔTURE X', 'LETTURA X', 'X REPORT', 'X-RAPPORT'],
  title_z: ['CLÔTURE Z', 'CHIUSURA Z', 'Z REPORT', 'Z-AFSLUITING'],
  sub_x: ['Rapport intermédiaire (X)', 'Rapporto intermedio (X)', 'Interim report (X)', 'Tussenrapport (X)'],
  sub_z: ['Clôture journalière', 'Chiusura giornaliera', 'Daily closure', 'Dagafsluiting'],
  date: ['Date', 'Data', 'Date', 'Datum'],
  register: ['Caisse', 'Cassa', 'Register', 'Kassa'],
  tickets: ['Tickets', 'Scontrini', 'Receipts', 'Bonnen'],
  cash: ['Espèces', 'Contanti', 'Cash', 'Contant'],
  card: ['Carte', 'Carta', 'Card', 'Kaart'],
  total: ['TOTAL', 'TOTALE', 'TOTAL', 'TOTAAL'],
  rounding: ['dont arrondis', 'di cui arrotondamenti', 'of which rounding', 'waarvan afronding'],
  refunds: ['dont retours', 'di cui resi', 'of which refunds', 'waarvan terugnames'],
  voided: ['Annulés', 'Annullati', 'Voided', 'Geannuleerd'],
  late_voids: ['Annulés après Z', 'Annullati dopo Z', 'Voided after Z', 'Geannuleerd na Z'],
  late_corrections: ['Corrigés après Z', 'Corretti dopo Z', 'Corrected after Z', 'Gecorrigeerd na Z'],
  module_follows: [
    'Z du module fiscal : à suivre',
    'Z del modulo fiscale: segue',
    'Z of fiscal module: to follow',
    'Z van de fiscale module: volgt',
  ],
  vat: ['TVA', 'IVA', 'VAT', 'BTW'],
  unexplained: ['Écart', 'Scarto', 'Discrepancy', 'Verschil'],
  opening: ['Fond de caisse', 'Fondo cassa', 'Opening float', 'Beginkas'],
  cash_in: ['Versements', 'Versamenti', 'Paid in', 'Stortingen'],
  cash_out: ['Prélèvements', 'Prelievi', 'Paid out', 'Opnames'],
  from_last_z: ['Espèces du Z précédent', 'Contanti Z precedente', 'Cash of the last Z', 'Contant vorige Z'],
  next_drawer: ['Espèces du lendemain', 'Contanti di domani', 'Cash of the next day', 'Contant volgende dag'],
  expected: ['ESPÈCES ATTENDUES', 'CONTANTI ATTESI', 'EXPECTED CASH', 'VERWACHT CONTANT'],
} as const satisfies Texts

/** Of bills and receipts as a PDF, where there is room for more. */
const PDF = {
  ...TICKET,
  preconto_title: ['ADDITION', 'PRECONTO', 'BILL', 'REKENING'],
  preconto_sub: [
    'Document non fiscal',
    'Documento non fiscale',
    'Non-fiscal document',
    'Niet-fiscaal document',
  ],
  receipt_title: ['TICKET DE CAISSE', 'SCONTRINO FISCALE', 'RECEIPT', 'KASSABON'],
  receipt_n: ['N°', 'N.', 'No.', 'Nr.'],
  prepaid: ['Prépayé', 'Prepagato', 'Prepaid', 'Vooruitbetaald'],
  subtotal: ['Sous-total', 'Subtotale', 'Subtotal', 'Subtotaal'],
  total: ['TOTAL', 'TOTALE', 'TOTAL', 'TOTAAL'],
  vat_summary: ['Récapitulatif TVA', 'Riepilogo IVA', 'VAT summary', 'BTW-overzicht'],
  vat_rate_on: ['sur', 'su', 'on', 'op'],
  mixed: ['Mixte', 'Misto', 'Mixed', 'Gemengd'],
  voucher: ['Bon', 'Voucher', 'Voucher', 'Voucher'],
  table: ['Table', 'Tavolo', 'Table', 'Tafel'],
  vat_id: ['TVA', 'P.IVA', 'VAT', 'BTW'],
  preconto_note1: [
    'Document non valable fiscalement',
    'Documento non valido ai fini fiscali',
    'Not valid as a fiscal document',
    'Niet geldig als fiscaal document',
  ],
  preconto_note2: [
    'À conserver pour le paiement',
    'Conservare per il pagamento',
    'Keep for payment',
    'Bewaren voor betaling',
  ],
} as const satisfies Texts

/**
 * Built once at load, so a lookup while printing is no more than reading a key. A text added to a
 * list above appears in its table without further work.
 */
const ticket = byLanguage(LANGUAGES, TICKET)
const closure = byLanguage(LANGUAGES, CLOSURE)
/**
 * PDF spreads the ticket texts first and its own after them, so its own win where a key stands
 * twice: prepaid is "Prepaye" on the ticket but "Prépayé" in a PDF, and the Italian voucher is
 * "Buono" on one and "Voucher" on the other. With the spread last, those would be lost.
 */
const PDF_LABELS = byLanguage(LANGUAGES, PDF)

/**
 * The labels of a single language, derived from the table, so a new PDF text becomes part of the
 * type by itself.
 */
export type PdfLabels = (typeof PDF_LABELS)[Language]

/**
 * The language may be missing or null; languageOf decides what is used then, so callers can pass a
 * customer's or a setting's value as it is.
 */
export const ticketLabels = (language?: string | null) => ticket[languageOf(language)]

export const closureLabels = (language?: string | null) => closure[languageOf(language)]

export const pdfLabels = (language?: string | null): PdfLabels => PDF_LABELS[languageOf(language)]

/**
 * A name that is no known medium is returned unchanged, so a payment under a shop's own name still
 * prints. For a known one, names is read at the position of the language in LANGUAGES and must
 * therefore keep that order; the "!" only tells the type checker that the position exists.
 */
export const paymentMediaLabel = (name: string, language?: string | null): string =>
  isMedia(name) ? PAYMENT_MEDIA[name].names[LANGUAGES.indexOf(languageOf(language))]! : name
