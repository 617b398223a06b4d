/*
 * Holds the fixed wording of tickets and reports and hands it out by language. Each row of the
 * table is one mention, with its texts in the order French, Dutch, English, German, which has to
 * agree with the order of `LANGUAGES`, since a text is known by its position alone. The table is
 * turned round once, when the module loads, into one complete set of mentions for each language.
 * Callers fetch the set for a ticket's language and read the texts from it by key, so nothing else
 * needs to know about positions.
 */
import { byLanguage, type TextsIn } from '@zoltpos/pos-core/languages'
import { LANGUAGES, type Language } from '../event'

// Prescribed texts of Belgian tickets and reports, one for each language.

const LABELS = {
  vat_ticket: ['TICKET DE CAISSE T.V.A.', 'BTW-KASTICKET', 'VAT RECEIPT', 'MWST-KASSENBON'],
  refund: ['REMBOURSEMENT', 'TERUGBETALING', 'REFUND', 'RÜCKERSTATTUNG'],
  copy: ['COPIE', 'KOPIE', 'COPY', 'KOPIE'],
  copy_ticket: ['TICKET COPIE', 'KOPIE TICKET', 'COPY TICKET', 'KOPIE TICKET'],
  copy_made: ['copie établie le', 'kopie aangemaakt op', 'copy issued on', 'Kopie erstellt am'],
  pro_forma: ['PRO FORMA', 'PRO FORMA', 'PRO FORMA', 'PRO FORMA'],
  provisional_bill: ['ADDITION PROVISOIRE', 'VOORLOPIGE REKENING', 'PROVISIONAL BILL', 'VORLÄUFIGE RECHNUNG'],
  training: ['TRAINING TICKET', 'TRAINING TICKET', 'TRAINING TICKET', 'TRAINING TICKET'],
  not_valid: [
    "CECI N'EST PAS UN TICKET DE CAISSE T.V.A. VALABLE",
    'DIT IS GEEN GELDIG BTW-KASTICKET',
    'THIS IS NOT A VALID VAT RECEIPT',
    'DIES IST KEIN GÜLTIGER MWST-KASSENBON',
  ],
  simulation: [
    'SIMULATION - SANS VALEUR FISCALE',
    'SIMULATIE - ZONDER FISCALE WAARDE',
    'SIMULATION - NO FISCAL VALUE',
    'SIMULATION - OHNE STEUERLICHEN WERT',
  ],
  legal_name: ['Dénomination légale', 'Juridische naam', 'Legal name', 'Rechtlicher Name'],
  vat_no: ['TVA', 'BTW', 'VAT', 'MwSt'],
  est_no: ["Unité d'établissement", 'Vestigingseenheid', 'Establishment unit', 'Niederlassungseinheit'],
  pos_serial: ['POS Serial', 'POS Serial', 'POS Serial', 'POS Serial'],
  software: ['Logiciel de caisse v.', 'Kassasoftware v.', 'POS software v.', 'Kassensoftware v.'],
  terminal: ['Terminal', 'Terminal', 'Terminal', 'Terminal'],
  device: ["Dispositif d'entrée", 'Invoerapparaat', 'Input device', 'Eingabegerät'],
  user: ['Utilisateur', 'Gebruiker', 'User', 'Benutzer'],
  ticket_no: ['Ticket n°', 'Ticketnr.', 'Ticket no.', 'Ticket-Nr.'],
  total: ['TOTAL', 'TOTAAL', 'TOTAL', 'GESAMT'],
  payment: ['Mode de paiement', 'Betaalwijze', 'Payment', 'Zahlungsart'],
  rounding: ['Arrondi', 'Afronding', 'Rounding', 'Rundung'],
  tip: ['Pourboire', 'Fooi', 'Tip', 'Trinkgeld'],
  vat_head: [
    'TVA   CODE      HT     TVA    TTC',
    'BTW   CODE    EXCL     BTW   INCL',
    'VAT   CODE     NET     VAT  GROSS',
    'MWST  CODE   NETTO    MWST BRUTTO',
  ],
  fdm_info: ['INFORMATIONS FDM', 'FDM-GEGEVENS', 'FDM INFORMATION', 'FDM-INFORMATIONEN'],
  fdm_origin: [
    "Informations FDM d'origine",
    'Oorspronkelijke FDM-gegevens',
    'Original FDM information',
    'Ursprüngliche FDM-Informationen',
  ],
  x_turnover: ["X CHIFFRE D'AFFAIRES", 'X OMZET', 'X TURNOVER', 'X UMSATZ'],
  z_turnover: ["Z CHIFFRE D'AFFAIRES", 'Z OMZET', 'Z TURNOVER', 'Z UMSATZ'],
  x_users: ['X UTILISATEURS', 'X GEBRUIKERS', 'X USERS', 'X BENUTZER'],
  z_users: ['Z UTILISATEURS', 'Z GEBRUIKERS', 'Z USERS', 'Z BENUTZER'],
  report_no: ['Rapport n°', 'Rapport nr.', 'Report no.', 'Bericht Nr.'],
  start: ['Début', 'Begin', 'Start', 'Beginn'],
  end: ['Fin', 'Einde', 'End', 'Ende'],
  first_event: ['Premier event', 'Eerste event', 'First event', 'Erstes Event'],
  last_event: ['Dernier event', 'Laatste event', 'Last event', 'Letztes Event'],
  departments: ['Départements', 'Afdelingen', 'Departments', 'Abteilungen'],
  payments: [
    'Paiements enregistrés',
    'Geregistreerde betalingen',
    'Registered payments',
    'Registrierte Zahlungen',
  ],
  drawer_opens: [
    'Tiroir-caisse (sans vente)',
    'Kassalade (zonder verkoop)',
    'Drawer opens (no sale)',
    'Kassenschublade (ohne Verkauf)',
  ],
  training_tickets: ['Tickets de formation', 'Trainingstickets', 'Training tickets', 'Trainingstickets'],
  corrections: ['Corrections', 'Correcties', 'Corrections', 'Korrekturen'],
  price_changes: ['Réductions', 'Kortingen', 'Price changes', 'Rabatte'],
  invoices: ['Factures', 'Facturen', 'Invoices', 'Rechnungen'],
  user_total: ["Chiffre d'affaires", 'Omzet', 'Turnover', 'Umsatz'],
  clock: ['Présence', 'Aanwezigheid', 'Attendance', 'Anwesenheit'],
  robot: ['Robot', 'Robot', 'Robot', 'Roboter'],
  technician: ['Technicien', 'Technicus', 'Technician', 'Techniker'],
  supplementary: [
    'RAPPORT Z SUPPLÉMENTAIRE',
    'AANVULLEND Z-RAPPORT',
    'SUPPLEMENTARY Z REPORT',
    'ZUSÄTZLICHER Z-BERICHT',
  ],
  supplementary_law: [
    'AM 29/04/2024 art. 25 : données reçues après la Z',
    'MB 29/04/2024 art. 25: gegevens ontvangen na de Z',
    'MD 29/04/2024 art. 25: data received after the Z',
    'ME 29/04/2024 Art. 25: Daten nach dem Z erhalten',
  ],
  supplementary_day: ["Jour d'exploitation", 'Exploitatiedag', 'Business day', 'Geschäftstag'],
  terminal_missing: [
    'données non reçues',
    'geen gegevens ontvangen',
    'no data received',
    'keine Daten erhalten',
  ],
  last_data: ['dernières données', 'laatste gegevens', 'last data', 'letzte Daten'],
  never: ['jamais', 'nooit', 'never', 'nie'],
} as const satisfies Record<string, TextsIn<typeof LANGUAGES>>

/**
 * The keys follow from the table, so a new row is at once a member here, and a misspelt key at a
 * caller fails to compile. The `satisfies` check on the table holds each row to the texts that
 * `LANGUAGES` asks for, while `as const` keeps the keys and texts exact. The `vat_head` texts are
 * bound to a layout as well: each is 33 characters wide, like a line of `vatRow` with a label of
 * one letter, 6 + 1 + 1 + 1 + 8 + 1 + 7 + 1 + 7. A change to one of the widths there needs a
 * change to these headings.
 */
export type Mentions = Record<keyof typeof LABELS, string>

/**
 * Goes from one row per mention to one set per language: the row `refund` gives REMBOURSEMENT to
 * the French set and TERUGBETALING to the Dutch one, both under the key `refund`.
 */
const mentions: Record<Language, Mentions> = byLanguage(LANGUAGES, LABELS)

/**
 * Hands out the shared set itself and no copy, so callers must only read from it.
 */
export const beMentions = (language: Language): Mentions => mentions[language]
