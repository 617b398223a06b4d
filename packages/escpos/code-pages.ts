import CodepageEncoder from '@point-of-sale/codepage-encoder'
import { spell } from '@zoltpos/pos-core/spelling'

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

/** The text in letters that the printer has: each of them takes one column. */
export const printable = (text: string, pages: CodePages): string =>
  spell(text, (letter) => [...pages.keys()].some((page) => byteIn(letter, page) !== null))

/** What `printable` left of a text, in as few changes of page as it takes. */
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
    current = [current, first, ...pages.keys()].find((each) => byteIn(letter, each) !== null) ?? current
    add(current, [byteIn(letter, current) ?? QUESTION_MARK])
  }
  return runs
}

const QUESTION_MARK = 0x3f

const isPlain = (letter: string) => letter.charCodeAt(0) < 0x80

/** Looking a letter up goes through whole pages, and a ticket asks for the same few again and again. */
const known = new Map<string, number | null>()

function byteIn(letter: string, page: Page): number | null {
  const key = `${page}${letter}`
  let found = known.get(key)
  if (found === undefined) {
    const [byte, ...more] = CodepageEncoder.encode(letter, ENCODINGS[page])
    // Some pages have pictures where a printer reads commands.
    found = byte !== undefined && byte >= 0x80 && more.length === 0 ? byte : null
    known.set(key, found)
  }
  return found
}
