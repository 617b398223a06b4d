/*
 * Compares the exact bytes that ticket lines turn into, and the raster of logos, with sequences
 * written out in hex. Each line of the table is printed as a ticket of its own, so the code page
 * that opens a job and the cut that ends it are added around the expected bytes.
 */
import { memoryLog } from '@zoltpos/runtime/log'
import type { TicketLine } from '@zoltpos/till/ticket-line'
import { encode } from 'jpeg-js'
import { PNG } from 'pngjs'
import { expect, test } from 'vitest'
import { logoMaker } from './logo'
import { ticketBytes } from './ticket'

const CUT = '1b6404 1b6404 1d5600 1b40'
const PAGE = '1b7412'
/**
 * Latin-1 gives one byte for each letter, so 'è' is written as e8. Letters that the chosen page
 * keeps elsewhere, such as 82 for 'é', are put into the expected bytes by hand.
 */
const hex = (text: string) => Buffer.from(text, 'latin1').toString('hex')
const bytesOf = async (lines: TicketLine[], paper = {}) =>
  (await ticketBytes(lines, paper, async () => null)).toString('hex')

// Some counts behind the expected bytes: the xlarge text on 10 columns wraps at 5, which parts
// 'Al' from 'ragù'. The 14 digits of the number barcode go as 7 pairs, 29 becoming 1d, and with
// the two signs of '{C' that makes the length 09. In the amount case the left text shrinks to 8
// signs, so 17 - 8 - 4 leaves 5 blanks.
test.each<[string, TicketLine, string, object?]>([
  ['plain text', { kind: 'text', text: 'Tè' }, `1b6100 1b2100 1b7410 ${hex('Tè')} 0a`],
  [
    'the size before what it would take back',
    { kind: 'text', text: 'A', align: 'C', bold: true, underline: true, size: 'xlarge' },
    `1b6101 1b2130 1b4501 1b2d01 41 0a 1b4500 1b2d00 1b2100`,
  ],
  ['a letter that no page has', { kind: 'text', text: 'ṡ→北' }, `1b6100 1b2100 ${hex('s->?')} 0a`],
  ['no commands from names', { kind: 'text', text: 'a\u001b@\u0010b' }, `1b6100 1b2100 ${hex('a@b')} 0a`],
  ['a line of another letter', { kind: 'separator', char: '=' }, `${hex('='.repeat(32))} 0a`, { width: 32 }],
  ['three lines fed', { kind: 'feed', lines: 3 }, '0a0a0a'],
  ['one line fed', { kind: 'feed', lines: 0 }, '0a'],
  [
    'two columns that don’t fit',
    { kind: 'two-col', left: 'Tagliatelle', right: '12,00' },
    `1b6100 ${hex('Tagliatelle')} 0a ${hex('      12,00')} 0a`,
    { width: 11 },
  ],
  [
    'words kept whole',
    { kind: 'text', text: 'Tagliatelle al ragù' },
    `1b6100 1b2100 ${hex('Tagliatelle al')} 0a 1b7410 ${hex('ragù')} 0a`,
    { width: 14 },
  ],
  [
    'large words kept whole too',
    { kind: 'text', text: 'Al ragù', size: 'xlarge' },
    `1b6100 1b2130 ${hex('Al')} 0a 1b7410 ${hex('ragù')} 0a 1b2100`,
    { width: 10 },
  ],
  [
    'a QR code',
    { kind: 'qrcode', data: 'é' },
    '1b6101 1d286b0400314132 00 1d286b030031 4306 1d286b03003145 31 1d286b0500315030 c3a9 1d286b0300315130',
  ],
  ['a barcode', { kind: 'barcode', data: 'A{1' }, `1b6101 1d4800 1d7703 1d68a2 1d6b4906 ${hex('{BA{{1')}`],
  [
    'a number as barcode that fits on narrow paper',
    { kind: 'barcode', data: '29316766139177' },
    `1b6101 1d4800 1d7703 1d68a2 1d6b4909 ${hex('{C')} 1d1f43420d5b4d`,
    { width: 32 },
  ],
  [
    'narrower bars on narrow paper',
    { kind: 'barcode', data: 'HOLDABCDEFGH' },
    `1b6101 1d4800 1d7702 1d68a2 1d6b490e ${hex('{BHOLDABCDEFGH')}`,
    { width: 32 },
  ],
  [
    'an amount in its column, whatever stands before it',
    { kind: 'two-col', left: 'Cafe\u0301 👨‍👩‍👧 €', right: '2,00' },
    `1b6100 ${hex('Caf')} 82 ${hex(' ? ')} 1b7410 80 ${hex('     2,00')} 0a`,
    { width: 17 },
  ],
  ['no barcode that would turn into commands', { kind: 'barcode', data: 'A\u001b@' }, ''],
  ['no barcode on a printer without any', { kind: 'barcode', data: '1' }, '', { model: 'TANCA' }],
])('%s', async (_name, line, bytes, paper) => {
  // The blanks only group the bytes for the reader and are taken out before comparing.
  expect(await bytesOf([line], paper)).toBe(`${PAGE}${bytes}${CUT}`.replaceAll(' ', ''))
})

test('a ticket is cut once at the end, and speaks the same code page after a cut', async () => {
  const text: TicketLine = { kind: 'text', text: 'é' }
  const cut: TicketLine = { kind: 'cut' }
  const printed = '1b6100 1b2100'
  // After the first cut the align and size commands come before the code page, because the page is
  // chosen again only when the next letters are printed. The ticket brings its own last cut, so no
  // third one follows.
  expect(await bytesOf([text, cut, text, cut])).toBe(
    `${PAGE} ${printed} 82 0a ${CUT} ${printed} ${PAGE} 82 0a ${CUT}`.replaceAll(' ', ''),
  )
})

test('a logo is drawn in black dots; one that can’t be read costs no ticket', async () => {
  const log = memoryLog()
  const picture = new PNG({ width: 2, height: 1 })
  // One black dot and one that is black but fully transparent, which counts as white. Scaled to 16
  // dots the picture gets 8 rows, each with 8 black dots and 8 white ones: ff00. The header holds
  // 2 bytes a row and 8 rows, low byte first.
  picture.data.set([0, 0, 0, 255, 0, 0, 0, 0])
  const logo = logoMaker(log)
  const raster = await logo(`data:image/png;base64,${PNG.sync.write(picture).toString('base64')}`, 16)
  expect(Buffer.from(raster!).toString('hex')).toBe(`1d76300002000800${'ff00'.repeat(8)}`)
  const photo = encode({ width: 1, height: 1, data: Buffer.from([0, 0, 0, 255]) }).data
  expect(Buffer.from((await logo(photo.toString('base64'), 8))!).toString('hex')).toBe(
    `1d76300001000800${'ff'.repeat(8)}`,
  )
  expect([await logo('AAAA', 16), await logo('', 16)]).toEqual([null, null])
  expect(log.lines).toEqual(Array(2).fill('[printer] logo: format image non décodable'))
})

test('a logo with more dots than any ticket shows is left out', async () => {
  // The second is a thread that becomes as wide as the paper.
  for (const size of [
    { width: 4000, height: 2600 },
    { width: 2, height: 2000 },
  ]) {
    // Scaled to 384 dots, the first would have only 250 rows, so there the size before scaling
    // matters. The second would grow to 384,000 rows.
    const large = PNG.sync.write(new PNG(size), { colorType: 0 })
    expect(await logoMaker(memoryLog())(large.toString('base64'), 384)).toBeNull()
  }
})
