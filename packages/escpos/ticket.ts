/*
 * Turns the lines of a ticket into one buffer of printer commands. A job, opened for the printer's
 * model, gathers the bytes in order and remembers which code page the printer is on, so that a
 * page command is sent only when the page changes. Text is first reduced to letters that the
 * printer's pages hold, then wrapped, then encoded. Lines that the model has no command for, and
 * barcodes with unfit data, are left out without an error.
 */
import type { EscPosConfig } from '@zoltpos/till/printer'
import type { TextLine, TicketLine } from '@zoltpos/till/ticket-line'
import { encode, type Page, pageOf, printable } from './code-pages'
import { commandsOf } from './commands'
import type { Logo } from './logo'
import { DEFAULT_WIDTH, escposSafe, twoColumnLines, wrap } from './text-layout'

const LF = 0x0a
const QR_CELL = 6
const LARGEST_QR_CELL = 8
const LOGO_SHARE = 0.55
const NARROW_PAPER = { columns: 33, dots: 384 }
const WIDE_PAPER_DOTS = 576
const LONGEST_BARCODE = 200

type Paper = Pick<EscPosConfig, 'model' | 'width' | 'codepage'>

/** Everything that a ticket sends to the printer, in one piece. */
export async function ticketBytes(lines: readonly TicketLine[], paper: Paper, logo: Logo): Promise<Buffer> {
  const job = startJob(paper)
  const { commands, width, letters } = job
  // 32 columns count as 384 dots, which gives a logo 211 of them; 42 columns count as 576, and the
  // logo gets 317.
  const dots = width <= NARROW_PAPER.columns ? NARROW_PAPER.dots : WIDE_PAPER_DOTS
  for (const line of lines) {
    if (line.kind === 'text') printText(job, line)
    else if (line.kind === 'two-col') {
      job.add(commands.align.L)
      for (const row of twoColumnLines(letters(line.left), letters(line.right), width)) job.print(row)
    } else if (line.kind === 'separator')
      job.print(
        letters(line.char || '-')
          .charAt(0)
          .repeat(width),
      )
    else if (line.kind === 'feed') job.add(Array(Math.max(1, Math.trunc(line.lines ?? 1))).fill(LF))
    else if (line.kind === 'cut') job.cut()
    else if (line.kind === 'image') {
      // A model without raster commands never has the logo made; a logo that comes back null is
      // skipped and the ticket goes on.
      const raster = commands.raster && (await logo(line.base64, Math.round(dots * LOGO_SHARE)))
      if (raster) job.add([...commands.align.C, ...raster, LF, ...commands.align.L])
    } else if (line.kind === 'qrcode') {
      const cell = line.size || QR_CELL
      // A missing size or 0 has become 6 above. 7.5 is cut to 7, while 12 or 0.5 is passed on as
      // undefined.
      const isKnown = cell >= 1 && cell <= LARGEST_QR_CELL
      const data = [...Buffer.from(line.data)]
      job.add([...commands.align.C, ...commands.qrCode(data, isKnown ? Math.trunc(cell) : undefined)])
    } else if (line.kind === 'barcode' && commands.code128 && isBarcode(line.data)) {
      job.add([...commands.align.C, ...commands.code128(line.data, dots)])
    }
  }
  // A ticket that brings a cut of its own gets no second one.
  if (!lines.some(({ kind }) => kind === 'cut')) job.cut()
  return job.bytes()
}

export const rawBytes = (bytes: Uint8Array, paper: Paper): Buffer => {
  const job = startJob(paper)
  job.add(bytes)
  return job.bytes()
}

/** A printer that finds a letter it can't draw takes the rest of the code for commands. */
const isBarcode = (data: string) => /^[\x20-\x7e]+$/.test(data) && data.length <= LONGEST_BARCODE

function startJob({ model, width: columns, codepage }: Paper) {
  const commands = commandsOf(model)
  const width = columns || DEFAULT_WIDTH
  const first = pageOf(codepage, commands.pages)
  const parts: number[] = []
  // The page that the printer is on as far as this job knows; null means that it has to be told
  // before the next letters.
  let page: Page | null = null

  const add = (bytes: Iterable<number>) => {
    for (const byte of bytes) parts.push(byte)
  }
  const turnTo = (next: Page) => {
    if (next !== page) add(commands.codePage(commands.pages.get(next)!))
    page = next
  }
  turnTo(first)
  return {
    commands,
    width,
    add,
    // To be applied before anything is measured: columns are counted in signs, so a letter made of
    // several would shift the amount beside it.
    letters: (text: string) => printable(escposSafe(text), commands.pages),
    print(text: string, columns = width) {
      for (const line of wrap(text, columns)) {
        for (const run of encode(line, first, commands.pages)) {
          // A run that names no page stays on the current one, or takes the first page after a
          // cut.
          turnTo(run.page ?? page ?? first)
          add(run.bytes)
        }
        add([LF])
      }
    },
    cut() {
      add(commands.cut)
      // A cut resets the printer, its code page too.
      page = null
    },
    bytes: () => Buffer.from(parts),
  }
}

/**
 * Whatever is switched on here is switched off again at the end, since the next line sets only
 * what it needs itself. Alignment is left as it is, because each text line sets its own.
 */
function printText({ commands, width, letters, add, print }: ReturnType<typeof startJob>, line: TextLine) {
  const { align = 'L', size = 'normal', bold, underline, invert } = line
  // The size comes first: choosing one takes bold and underline back.
  add([...(commands.align[align] ?? commands.align.L), ...(commands.size[size] ?? commands.size.normal)])
  if (bold) add(commands.bold(true))
  if (underline) add(commands.underline(true))
  if (invert) add(commands.invert(true))
  // A dish whose name breaks within a word is hard to read across a kitchen.
  print(letters(line.text), size === 'xlarge' ? Math.floor(width / 2) : width)
  if (bold) add(commands.bold(false))
  if (underline) add(commands.underline(false))
  if (invert) add(commands.invert(false))
  if (size !== 'normal') add(commands.size.normal)
}
