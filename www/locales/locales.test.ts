/*
 * Holds the four dictionaries against each other as flat maps from dotted keys to texts. The
 * French keys serve as the common list, which is enough because the first test demands the same
 * keys of every language.
 */
import { withMarks } from '@zoltpos/local-db/schema/until-1.3/named-credits'
import type { Language } from '@zoltpos/pos-core/languages'
import { expect, test } from 'vitest'
import { type Dictionary, withPlurals } from '../shell/i18n/plurals.ts'
import en from './en.json'
import fr from './fr.json'
import it from './it.json'
import nl from './nl.json'

const texts: Record<Language, ReturnType<typeof flat>> = {
  fr: flat(fr),
  it: flat(it),
  en: flat(en),
  nl: flat(nl),
}
const languages = Object.keys(texts) as (keyof typeof texts)[]
const keys = Object.keys(texts.fr)

/**
 * Stays a function declaration: texts above calls it before this point is reached, which a const
 * would not allow.
 */
function flat(dictionary: Dictionary, path = ''): Record<string, string> {
  return Object.fromEntries(
    Object.entries(dictionary).flatMap(([key, text]) =>
      typeof text === 'string' ? [[path + key, text]] : Object.entries(flat(text, `${path}${key}.`)),
    ),
  )
}

/**
 * Sorted and without repeats, so word order may differ between languages: "{{qty}} {{name}}
 * {{qty}}" and "{{name}} {{qty}}" both give "{{name {{qty".
 */
const placeholders = (text: string) => [...new Set(text.match(/\{\{\w+/g))].sort().join(' ')

test('the four languages have the same keys', () => {
  for (const language of languages) expect(Object.keys(texts[language]).sort()).toEqual(keys.toSorted())
})

test('no text is empty', () => {
  const empty = languages.flatMap((language) =>
    keys.filter((key) => !texts[language][key]?.trim()).map((key) => `${language} ${key}`),
  )
  expect(empty).toEqual([])
})

test('a text takes the same values in every language', () => {
  const different = keys.filter(
    (key) => new Set(languages.map((l) => placeholders(texts[l][key] ?? ''))).size > 1,
  )
  expect(different).toEqual([])
})

test('every plural has both halves', () => {
  // Keys that end like a plural but have no partner. The comparison is exact, so a key that gains
  // its partner has to leave the list.
  const ordinary = [
    'supervisor.act.payment_other',
    'pos.apply_to_one',
    'pos.settings.reset_pending_other',
    'delivery.reason_other',
    'delivery.fee_other',
  ]
  const alone = keys.filter((key) => {
    const other = key.replace(/_(one|other)$/, (half) => (half === '_one' ? '_other' : '_one'))
    // The other half may have the plain name.
    const plain = key.replace(/_one$/, '')
    // A key without either ending equals its "other" and drops out. For a lone "_other" plain is
    // the key itself, so the plain name excuses only a lone "_one".
    return other !== key && !keys.includes(other) && (plain === key || !keys.includes(plain))
  })
  expect(alone.sort()).toEqual(ordinary.sort())
})

test('no brace of a placeholder or of a plural is ever shown', () => {
  for (const dictionary of [fr, it, en, nl]) {
    // Whole placeholders are cut out first, so that what is left with a brace is stray.
    const stray = Object.entries(flat(withPlurals(dictionary))).filter(([, text]) =>
      /[{}]/.test(text.replace(/\{\{\w+\}\}/g, '')),
    )
    expect(stray).toEqual([])
  }
})

test('tills of 1.1 know a redeemed voucher by its title, in each language', () => {
  for (const language of languages) {
    const product_name = `${texts[language]['pos.avoir.bon_title']} AB12CD`
    expect(withMarks({ product_name, qty: 1, unit_price: -3 })).toMatchObject({ credit_note: 'AB12CD' })
  }
})
