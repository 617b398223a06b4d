import CodepageEncoder from '@point-of-sale/codepage-encoder'

const ENCODINGS = {
  437: 'cp437',
  850: 'cp850',
  852: 'cp852',
  858: 'cp858',
  866: 'cp866',
  1250: 'windows1250',
  1252: 'windows1252',
} as const

export type Page = keyof typeof ENCODINGS

/** What a family of printers calls the code pages that it has; the first is its usual one. */
export type CodePages = ReadonlyMap<Page, number>

/** "PC852_LATIN2" and "WPC1252" name the pages 852 and 1252. */
export function pageOf(name: string | undefined, pages: CodePages): Page {
  const number = name?.match(/\d{3,4}/)?.[0]
  const [usual, ...others] = pages.keys()
  return others.find((page) => String(page) === number) ?? usual!
}

export interface Run {
  /** Null for letters that every page has. */
  page: Page | null
  bytes: number[]
}

/** The text in as few changes of page as it takes; a letter that no page has becomes its nearest plain one. */
export function encode(text: string, first: Page, pages: CodePages): Run[] {
  const runs: Run[] = []
  let current = first
  const add = (page: Page | null, bytes: number[]) => {
    const last = runs.at(-1)
    if (last && (page === null || last.page === null || last.page === page)) {
      last.bytes.push(...bytes)
      last.page ??= page
    } else runs.push({ page, bytes })
  }
  for (const letter of text) {
    if (isPlain(letter)) {
      add(null, [letter.charCodeAt(0)])
      continue
    }
    const page = [current, first, ...pages.keys()].find((each) => byteIn(letter, each) !== null)
    if (page === undefined)
      add(
        null,
        [...plainLetters(letter)].map((plain) => plain.charCodeAt(0)),
      )
    else {
      current = page
      add(page, [byteIn(letter, page)!])
    }
  }
  return runs
}

const isPlain = (letter: string) => letter.charCodeAt(0) < 0x80

function byteIn(letter: string, page: Page): number | null {
  const [byte, ...more] = CodepageEncoder.encode(letter, ENCODINGS[page])
  // Some pages have pictures where a printer reads commands.
  return byte !== undefined && byte >= 0x80 && more.length === 0 ? byte : null
}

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
  '…': '...',
  '×': 'x',
}

function plainLetters(letter: string): string {
  const plain = SPELT[letter] ?? letter.normalize('NFKD').replace(/[\u0300-\u036f]/g, '')
  return [...plain].every(isPlain) ? plain : ' '
}
