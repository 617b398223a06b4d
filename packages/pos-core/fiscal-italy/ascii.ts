import { cutForPaper, spell } from '../common/spelling'

/** What the fiscal printers can write; each letter takes one column. */
export const toAscii = (text: string): string => spell(cutForPaper(text)).replace(/[^ -}]/g, ' ')

export const asciiFold = (text: string): string => toAscii(text).trim()
