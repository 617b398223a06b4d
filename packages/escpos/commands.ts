/*
 * Holds, for each printer family, the byte sequences that make it align, size, cut, print codes or
 * open the drawer; nothing is sent from here. `commandsOf` picks the table for a model name, and
 * the caller joins the sequences into a job. TANCA and BROTHER are spread copies of the Epson
 * table with a few entries replaced, and CUSTOM is that very table, so a change to `epson` reaches
 * them too.
 */
import type { PrinterModel } from '@zoltpos/pos-core/printer-models'
import type { TextLine } from '@zoltpos/till/ticket-line'
import type { CodePages, Page } from './code-pages'

type Bytes = readonly number[]
type Switch = (on: boolean) => Bytes

/** What one family of printers understands. */
export interface Commands {
  pages: CodePages
  codePage(n: number): Bytes
  align: Record<NonNullable<TextLine['align']>, Bytes>
  size: Record<NonNullable<TextLine['size']>, Bytes>
  bold: Switch
  underline: Switch
  invert: Switch
  /** A missing cell size leaves the printer's own. */
  qrCode(data: Bytes, cellSize?: number): Bytes
  /** As wide as the paper, which has `dots`, lets it be. Null where the family prints none. */
  code128: ((data: string, dots: number) => Bytes) | null
  /** Whether it prints the raster that a logo is made into. */
  raster: boolean
  cut: Bytes
  drawer(pin?: number): Bytes
}

const ESC = 0x1b
const GS = 0x1d
const LF = 0x0a

/**
 * Low byte first: 300 becomes 44, 1. A length above 65535 doesn't fit into the two bytes.
 */
const word = (length: number): Bytes => [length & 0xff, length >> 8]
const ascii = (text: string): Bytes => [...Buffer.from(text, 'latin1')]
const onOff =
  (...command: number[]): Switch =>
  (on) => [...command, on ? 1 : 0]

/**
 * The order counts, not only the numbers: `pageOf` falls back on the first page, and `encode`
 * tries the pages in this order once the current and the first page lack a letter.
 */
const epsonPages = new Map<Page, number>([
  [852, 18],
  [1252, 16],
  [858, 19],
  [850, 2],
  [437, 0],
  [1250, 45],
  [866, 17],
])

/**
 * The length covers the 0x31 as well as the content, hence the + 1: `qr(0x45, 0x31)` announces 3
 * bytes.
 */
const qr = (...content: number[]): Bytes => [GS, 0x28, 0x6b, ...word(content.length + 1), 0x31, ...content]

/** Code 128 takes 11 of its narrowest bars for a sign, and 35 besides. A code wider than the paper isn't printed. */
const barWidthFor = (signs: number, dots: number): number => ((11 * signs + 35) * 3 <= dots ? 3 : 2)

const epson: Commands = {
  pages: epsonPages,
  codePage: (n) => [ESC, 0x74, n],
  align: { L: [ESC, 0x61, 0], C: [ESC, 0x61, 1], R: [ESC, 0x61, 2] },
  size: { normal: [ESC, 0x21, 0], large: [ESC, 0x21, 16], xlarge: [ESC, 0x21, 48] },
  bold: onOff(ESC, 0x45),
  underline: onOff(ESC, 0x2d),
  invert: onOff(GS, 0x42),
  // The settings go ahead of the data, and the closing sequence, which carries no data, has to
  // follow the one that stores it.
  qrCode: (data, cellSize) => [
    ...qr(0x41, 0x32, 0),
    ...(cellSize ? qr(0x43, cellSize) : []),
    ...qr(0x45, 0x31),
    ...qr(0x50, 0x30, ...data),
    ...qr(0x51, 0x30),
  ],
  code128(data, dots) {
    // Gift cards and vouchers are long numbers: two digits fit into one sign.
    const pairs = /^(\d\d)+$/.test(data) ? data.match(/../g)! : null
    // "1234" becomes {C and the two bytes 12 and 34. In the other form a brace introduces a code
    // set, so one that belongs to the data is doubled.
    const content = pairs ? [...ascii('{C'), ...pairs.map(Number)] : ascii(`{B${data.replaceAll('{', '{{')}`)
    // Pairs count as one sign each: 20 digits are 10 signs, (110 + 35) * 3 = 435 dots, and keep
    // the wide bars on paper of 576 dots. Counted singly they would need 765 and get the narrow
    // ones.
    const barWidth = barWidthFor(pairs?.length ?? data.length, dots)
    const look = [GS, 0x48, 0, GS, 0x77, barWidth, GS, 0x68, 162]
    // The length is a single byte and includes the two signs that choose the code set.
    return [...look, GS, 0x6b, 73, content.length, ...content]
  },
  raster: true,
  cut: [ESC, 0x64, 4, ESC, 0x64, 4, GS, 0x56, 0, ESC, 0x40],
  drawer: (pin) => [ESC, 0x70, pin === 5 ? 1 : 0, 25, 250],
}

const star: Commands = {
  pages: new Map<Page, number>([
    [852, 5],
    [1252, 32],
    [858, 4],
    [437, 1],
    [1250, 33],
    [866, 10],
  ]),
  codePage: (n) => [ESC, GS, 0x74, n],
  align: { L: [ESC, GS, 0x61, 0], C: [ESC, GS, 0x61, 1], R: [ESC, GS, 0x61, 2] },
  size: { normal: [ESC, 0x69, 0, 0], large: [ESC, 0x69, 1, 0], xlarge: [ESC, 0x69, 1, 1] },
  bold: (on) => [ESC, on ? 0x45 : 0x46],
  underline: onOff(ESC, 0x2d),
  invert: (on) => [ESC, on ? 0x34 : 0x35],
  qrCode: (data, cellSize) => [
    ...[ESC, GS, 0x79, 0x53, 0x30, 2],
    ...[ESC, GS, 0x79, 0x53, 0x31, 1],
    ...(cellSize ? [ESC, GS, 0x79, 0x53, 0x32, cellSize] : []),
    ...[ESC, GS, 0x79, 0x44, 0x31, 0, ...word(data.length), ...data],
    ...[ESC, GS, 0x79, 0x50, LF],
  ],
  // No length goes in front here: the 0x1e ends the data. Bar widths 2 and 3 become 0x31 and 0x32.
  code128: (data, dots) => [
    ESC,
    0x62,
    0x36,
    0x31,
    0x2f + barWidthFor(data.length, dots),
    162,
    ...ascii(data),
    0x1e,
  ],
  raster: false,
  cut: [ESC, 0x64, 2, ESC, 0x40],
  // The pin is ignored: this family gets the same sequence whatever the till is set to.
  drawer: () => [ESC, 0x07, 11, 55, 7],
}

/**
 * `satisfies` makes the compiler ask for an entry per model. Without 852, the usual page of
 * BROTHER becomes 1252, the next one in the map.
 */
export const FAMILIES = {
  EPSON: epson,
  STAR: star,
  TANCA: { ...epson, code128: null },
  BROTHER: {
    ...epson,
    pages: new Map([...epsonPages].filter(([page]) => page !== 852)),
    code128: null,
  },
  CUSTOM: epson,
} satisfies Record<PrinterModel, Commands>

/**
 * Only a missing model means EPSON. A name outside the table throws, and `hasOwn` keeps inherited
 * names such as "toString" from passing as a family.
 */
export function commandsOf(model = 'EPSON'): Commands {
  if (!Object.hasOwn(FAMILIES, model)) throw new Error(`unknown printer family: ${model}`)
  return FAMILIES[model as keyof typeof FAMILIES]
}
