import { readSetting } from '@zoltpos/local-db/settings'
import type { Db } from '@zoltpos/local-db/store'
import { storedList } from '@zoltpos/local-db/stored-json'
import { type Language, languageOf } from '@zoltpos/pos-core/languages'

type Source = 'takeaway' | 'delivery' | 'counter' | 'dine_in'

export interface ComandaLabels {
  lang: Language
  kitchen: string
  bar: string
  table: string
  /** Names of the courses 0 to 5. */
  courses: readonly string[]
  /** Stands before the number of any other course. */
  course: string
  /** Marks what is added to an earlier ticket. */
  suite: string
  /** Marks what is said of dishes that the kitchen has already. */
  change: string
  /** Nobody makes one more for it. */
  nothingMore: string
  /** In the place of a note that no longer holds. */
  noNote: string
  /** Stands before what a dish was, where the order has several of its name. */
  before: string
  /** Marks what nobody has to make any more. */
  gone: string
  notWanted: string
  /** On paper that a till which stopped may have printed before. */
  again: string
  /** Below what somebody has only practised with. */
  practice: string
  /** Where an order without a table comes from. */
  sources: Record<Source, string>
}

const LABELS: Record<Language, ComandaLabels> = {
  fr: {
    lang: 'fr',
    kitchen: 'CUISINE',
    bar: 'BAR',
    table: 'Table',
    courses: ['Couvert', 'Entrées', 'Premiers plats', 'Plats', 'Desserts', 'Extra'],
    course: 'Service',
    suite: 'SUITE',
    change: 'CHANGEMENT',
    nothingMore: 'Déjà commandé, rien en plus',
    noNote: 'Sans remarque',
    before: 'Avant :',
    gone: 'ANNULATION',
    notWanted: 'Ne plus préparer',
    again: 'PEUT-ÊTRE DÉJÀ REÇU',
    practice: 'FORMATION : NE PAS PRÉPARER',
    sources: { takeaway: 'À emporter', delivery: 'Livraison', counter: 'Comptoir', dine_in: 'Sur place' },
  },
  nl: {
    lang: 'nl',
    kitchen: 'KEUKEN',
    bar: 'BAR',
    table: 'Tafel',
    courses: ['Couvert', 'Voorgerechten', 'Eerste gangen', 'Hoofdgerechten', 'Desserts', 'Extra'],
    course: 'Gang',
    suite: 'AANVULLING',
    change: 'WIJZIGING',
    nothingMore: 'Al besteld, niets extra',
    noNote: 'Geen opmerking',
    before: 'Voorheen:',
    gone: 'ANNULERING',
    notWanted: 'Niet meer bereiden',
    again: 'MISSCHIEN AL ONTVANGEN',
    practice: 'TRAINING: NIET BEREIDEN',
    sources: { takeaway: 'Afhaal', delivery: 'Levering', counter: 'Toog', dine_in: 'Ter plaatse' },
  },
  en: {
    lang: 'en',
    kitchen: 'KITCHEN',
    bar: 'BAR',
    table: 'Table',
    courses: ['Cover', 'Starters', 'First courses', 'Main courses', 'Desserts', 'Extra'],
    course: 'Course',
    suite: 'ADDITION',
    change: 'CHANGE',
    nothingMore: 'Ordered before, nothing extra',
    noNote: 'No note',
    before: 'Before:',
    gone: 'CANCELLED',
    notWanted: 'No longer wanted',
    again: 'MAYBE RECEIVED BEFORE',
    practice: 'TRAINING: DO NOT PREPARE',
    sources: { takeaway: 'Takeaway', delivery: 'Delivery', counter: 'Counter', dine_in: 'Dine-in' },
  },
  it: {
    lang: 'it',
    kitchen: 'CUCINA',
    bar: 'BAR',
    table: 'Tavolo',
    courses: ['Coperto', 'Antipasti', 'Primi', 'Secondi', 'Dolci', 'Extra'],
    course: 'Portata',
    suite: 'AGGIUNTA',
    change: 'MODIFICA',
    nothingMore: 'Già ordinato, niente in più',
    noNote: 'Nessuna nota',
    before: 'Prima:',
    gone: 'ANNULLAMENTO',
    notWanted: 'Da non preparare più',
    again: 'FORSE GIÀ RICEVUTO',
    practice: 'FORMAZIONE: NON PREPARARE',
    sources: { takeaway: 'Asporto', delivery: 'Consegna', counter: 'Banco', dine_in: 'Al tavolo' },
  },
}

/** The kitchen reads what the till speaks. */
const comandaLang = (db: Db): Language => languageOf(readSetting(db, 'app_language'))

export const comandaLabels = (db: Db): ComandaLabels => LABELS[comandaLang(db)]

const tableWords = Object.values(LABELS).map(({ table }) => table)
const TABLE = new RegExp(`^(${tableWords.join('|')}) `)

/** Whoever signs in may choose another language; the table stays the same. */
export const isSameName = (one: string, other: string) => one.replace(TABLE, '') === other.replace(TABLE, '')

/** The shop's own name of a course, else the usual one. */
export function courseNameFor(db: Db, course: number, labels = comandaLabels(db)): string {
  const own =
    course >= 1 ? shopCourses(db).find((entry) => Math.trunc(Number(entry?.course)) === course) : null
  const label = typeof own?.label === 'string' ? own.label.trim() : ''
  return label || (labels.courses[course] ?? `${labels.course} ${course}`)
}

const shopCourses = (db: Db) =>
  storedList<{ course?: unknown; label?: unknown } | null>(readSetting(db, 'suite.courses'))
