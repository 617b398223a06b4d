import { readSetting } from '@zoltpos/local-db/settings'
import type { Db } from '@zoltpos/local-db/store'
import { storedList } from '@zoltpos/local-db/stored-json'

type Lang = 'fr' | 'nl' | 'en' | 'it'
type Source = 'takeaway' | 'delivery' | 'counter' | 'dine_in'

export interface ComandaLabels {
  lang: Lang
  kitchen: string
  bar: string
  table: string
  /** Names of the courses 0 to 5. */
  courses: readonly string[]
  /** Stands before the number of any other course. */
  course: string
  /** Marks what is added to an earlier ticket. */
  suite: string
  /** Where an order without a table comes from. */
  sources: Record<Source, string>
}

const LABELS: Record<Lang, ComandaLabels> = {
  fr: {
    lang: 'fr',
    kitchen: 'CUISINE',
    bar: 'BAR',
    table: 'Table',
    courses: ['Couvert', 'Entrées', 'Premiers plats', 'Plats', 'Desserts', 'Extra'],
    course: 'Service',
    suite: 'SUITE',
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
    sources: { takeaway: 'Asporto', delivery: 'Consegna', counter: 'Banco', dine_in: 'Al tavolo' },
  },
}

/** The language that the kitchen reads: the till's, French when it has no kitchen words. */
export function comandaLang(db: Db): Lang {
  const lang = readSetting(db, 'app_language')?.slice(0, 2).toLowerCase()
  return lang === 'nl' || lang === 'en' || lang === 'it' ? lang : 'fr'
}

export const comandaLabels = (db: Db): ComandaLabels => LABELS[comandaLang(db)]

/** The shop's own name of a course, else the usual one. */
export function courseNameFor(db: Db, course: number, labels = comandaLabels(db)): string {
  const own =
    course >= 1 ? shopCourses(db).find((entry) => Math.trunc(Number(entry?.course)) === course) : null
  const label = typeof own?.label === 'string' ? own.label.trim() : ''
  return label || (labels.courses[course] ?? `${labels.course} ${course}`)
}

const shopCourses = (db: Db) =>
  storedList<{ course?: unknown; label?: unknown } | null>(readSetting(db, 'suite.courses'))
