/** What the fiscal printers can write: accents fall off, anything else that they lack becomes a blank. */
export const toAscii = (text: string): string =>
  text
    .normalize('NFD')
    .replace(/[\u0300-\u036f]/g, '')
    .replace(/[^ -}]/gu, ' ')

export const asciiFold = (text: string): string => toAscii(text).trim()
