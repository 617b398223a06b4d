import type { Store } from '@zoltpos/local-db/store'
import { readOnChange } from '@zoltpos/local-db/table-changes'
import { searchText } from '@zoltpos/pos-core/spelling'
import { letOthers } from '@zoltpos/runtime/turns'

interface Person {
  id: string
  name: string
  /** All that somebody may type of them. */
  text: string
  /** As `digitsOf` gives it. */
  phone: string
}

type Row = Record<'name' | 'phone' | 'email' | 'loyalty_card', string | null> & { id: string }

/** Twenty thousand names are spelt and sorted once, not for each letter that somebody types. */
const peopleOf = readOnChange(
  'customer_directory',
  { customers: ['name', 'phone', 'email', 'loyalty_card', 'active'] },
  (db) => read(db),
)

const PORTION = 500

/** The till sells meanwhile. */
async function read(db: Store): Promise<Person[]> {
  const portion = db.prepare<Row & { row: number }>(
    `SELECT rowid AS row, id, name, phone, email, loyalty_card FROM customers
     WHERE active = 1 AND rowid > ? ORDER BY rowid LIMIT ${PORTION}`,
  )
  const people: Person[] = []
  for (let rows = portion.all(0); rows.length > 0; rows = portion.all(rows.at(-1)!.row)) {
    for (const { id, name, phone, email, loyalty_card } of rows)
      people.push({
        id,
        name: searchText(name ?? ''),
        text: searchText([name, phone, email, loyalty_card].join('\n')),
        phone: digitsOf(phone ?? ''),
      })
    if (rows.length < PORTION) break
    await letOthers()
  }
  return people.sort((a, b) => (a.name < b.name ? -1 : Number(a.name > b.name)))
}

/** Without what stands between the digits, and the zeros that a country's number hasn't. */
const digitsOf = (text: string) => text.replace(/\D/g, '').replace(/^0+/, '')

const PHONE = /^[\d\s./()+-]+$/
const SHORTEST = 3
/** A number that isn't only an extension. */
const WHOLE = 8

/** Ids by name, whatever accents, capitals and blanks were typed. */
export async function findCustomers(till: { db: Store }, search: string, most: number): Promise<string[]> {
  const wanted = searchText(search)
  const digits = PHONE.test(wanted) ? digitsOf(wanted) : ''
  const fits = ({ text, phone }: Person) =>
    text.includes(wanted) ||
    (digits.length >= SHORTEST &&
      (phone.includes(digits) || (phone.length >= WHOLE && digits.endsWith(phone))))
  const found: string[] = []
  for (const person of await peopleOf(till)) {
    if (found.length >= most) break
    if (fits(person)) found.push(person.id)
  }
  return found
}
