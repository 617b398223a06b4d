/*
 * Renders a ticket to PDF and checks that letters beyond Latin-1 survive, by inflating the streams
 * of the file and reading the code points in its character maps. Latin-1 keeps one character per
 * byte, so compressed data passes through the string unharmed.
 */
import { inflateSync } from 'node:zlib'
import { renderTicketPDF } from '@zoltpos/receipt/pdf'
import { expect, test } from 'vitest'

/** Which letters the fonts of a PDF were told to have. */
const lettersOf = (pdf: Buffer) =>
  [...pdf.toString('latin1').matchAll(/stream\r?\n([\s\S]*?)\r?\nendstream/g)]
    .map(([, data = '']) => inflateSync(Buffer.from(data, 'latin1')).toString('latin1'))
    .filter((text) => text.includes('begincmap'))
    .flatMap((text) => [...text.matchAll(/<([\da-f]{4})>/g)])
    .map(([, code = '']) => String.fromCharCode(Number.parseInt(code, 16)))

test('names from all over Europe stand in a PDF as they are written', async () => {
  const pdf = await renderTicketPDF([
    { kind: 'text', text: 'Łódź' },
    { kind: 'two-col', left: 'Μουσακάς', right: '9,00' },
  ])
  // The order is left open, because the maps tell which letters a font has, not where they stand.
  expect(lettersOf(pdf)).toEqual(expect.arrayContaining([...'ŁódźΜουσακάς']))
})
