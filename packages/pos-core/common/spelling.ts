const SPELT: Record<string, string> = {
  '€': 'EUR',
  œ: 'oe',
  Œ: 'OE',
  æ: 'ae',
  Æ: 'AE',
  ß: 'ss',
  ø: 'o',
  Ø: 'O',
  ł: 'l',
  Ł: 'L',
  đ: 'd',
  Đ: 'D',
  ı: 'i',
  '°': 'o',
  '‘': "'",
  '’': "'",
  '“': '"',
  '”': '"',
  '„': '"',
  '«': '"',
  '»': '"',
  '–': '-',
  '—': '-',
  '−': '-',
  '•': '-',
  '·': '-',
  '×': 'x',
  '→': '->',
  '⁄': '/',
}

// biome-ignore lint/suspicious/noControlCharactersInRegex: all that was there before there were accents.
const PLAIN = /^[\x00-\x7f]*$/

/** A letter is what a reader takes for one, however many signs it is stored as. Made at its first use: it costs a start 8 ms. */
let letters: Intl.Segmenter | undefined

function plainLetter(letter: string): string {
  const plain = SPELT[letter] ?? letter.normalize('NFKD').replace(/[\p{M}\p{Cf}]/gu, '')
  if (PLAIN.test(plain)) return plain
  const parts = [...plain].map((part) => SPELT[part] ?? part).join('')
  return PLAIN.test(parts) ? parts : '?'
}

/** The text with nothing but plain letters and those that `has` knows; what can't be written with them is a "?". */
export function spell(text: string, has: (letter: string) => boolean = () => false): string {
  if (PLAIN.test(text)) return text
  letters ??= new Intl.Segmenter()
  return Array.from(letters.segment(text.normalize('NFC')), ({ segment }) =>
    PLAIN.test(segment) || has(segment) ? segment : plainLetter(segment),
  ).join('')
}

const LONGEST = 5000

/** Nobody reads more than half a metre of one text, and to write it would hold up the till. */
export const cutForPaper = (text: string): string =>
  text.length > LONGEST ? `${text.slice(0, LONGEST)}...` : text

/** As people type it when they search: "Bœuf" is "boeuf". */
export function searchText(text: string): string {
  const small = text.trim().toLowerCase()
  if (PLAIN.test(small)) return small
  const plain = small.normalize('NFD').replace(/\p{M}/gu, '')
  return plain.replace(/\P{ASCII}/gu, (letter) => SPELT[letter] ?? letter)
}

const CONTROL = /(?![\t\n\r])[\p{Cc}\p{Cs}\ufffe\uffff]/gu

/** What word processors leave behind in names: XML forbids it, and a printer takes it for a command. */
export const withoutControls = (text: string): string => text.replace(CONTROL, '')
