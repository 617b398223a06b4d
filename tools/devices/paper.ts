/*
 * Reads the ESC/POS bytes sent to a receipt printer and builds the lines that would come out on
 * paper. Bytes gather until a command is complete; letters join runs of equal look, runs become
 * lines, and a cut hands the finished lines to the caller. The caller also gets what isn't paper:
 * the drawer, questions and unknown commands. Look, code page and alignment last from one call of
 * print to the next, so the bytes must come in order.
 */
import CodepageEncoder from '@point-of-sale/codepage-encoder'

export interface Run {
  text: string
  bold: boolean
  underline: boolean
  invert: boolean
  /** Times the normal width and height. */
  wide: number
  high: number
}

type Align = 'left' | 'center' | 'right'

export type PaperLine = { align: Align } & (
  | { kind: 'text'; runs: Run[] }
  | { kind: 'picture'; width: number; height: number; bits: string }
  | { kind: 'qr'; data: string; cell: number }
  | { kind: 'barcode'; data: string }
)

export interface Paper {
  /** What has come out so far, up to the next cut. */
  lines: PaperLine[]
  /** Prints what was sent; an unfinished command waits for its rest. */
  print(bytes: Uint8Array): void
}

interface Mechanics {
  columns: number
  cut(lines: PaperLine[]): void
  drawer(): void
  /** What isn't for the paper: the printer answers it. */
  ask(question: { job: string } | { report: number }): void
  unknown(bytes: Uint8Array): void
}

const ALIGN: Align[] = ['left', 'center', 'right']
const PAGES = {
  0: 'cp437',
  2: 'cp850',
  16: 'windows1252',
  17: 'cp866',
  18: 'cp852',
  19: 'cp858',
  45: 'windows1250',
} as const

/**
 * Bytes that haven't come yet count as 0 below, but each sum includes the full header, so a
 * command without its size bytes is never taken for complete. A picture 2 bytes wide and 3 dots
 * high takes 8 + 2 * 3 = 14.
 */
type Head = Buffer
/** How many bytes a command has, as far as those that are there tell it. */
const lengths: Record<string, (head: Head) => number> = {
  '10 04': () => 3,
  '1b 40': () => 2,
  '1b 70': () => 5,
  '1d 6b': (head) => 4 + (head[3] ?? 0),
  '1d 28': (head) => 5 + (head[3] ?? 0) + (head[4] ?? 0) * 256,
  '1d 76': (head) => 8 + ((head[4] ?? 0) + (head[5] ?? 0) * 256) * ((head[6] ?? 0) + (head[7] ?? 0) * 256),
  ...Object.fromEntries(
    '1b 74,1b 61,1b 21,1b 45,1b 2d,1b 64,1d 42,1d 56,1d 48,1d 77,1d 68,1d 61'
      .split(',')
      .map((name) => [name, () => 3]),
  ),
}

const plain = { bold: false, underline: false, invert: false, wide: 1, high: 1 }

const two = (pair: number) => String(pair).padStart(2, '0')

/** The paper of a receipt printer, which draws what it is sent. */
export function loadPaper({ columns, cut, drawer, ask, unknown }: Mechanics): Paper {
  let rest = Buffer.alloc(0)
  let look = { ...plain }
  let page: keyof typeof PAGES = 0
  let align: Align = 'left'
  let runs: Run[] = []
  // Columns taken in the current line; a letter of double width takes two.
  let used = 0
  let qr = { cell: 3, data: '' }

  function endLine() {
    paper.lines.push({ kind: 'text', align, runs })
    runs = []
    used = 0
  }

  function draw(byte: number) {
    // Wraps before the letter that no longer fits: at 41 of 42 columns a normal letter still does,
    // one of double width goes to the next line.
    if (used + look.wide > columns) endLine()
    used += look.wide
    const letter = byte < 0x80 ? byte : CodepageEncoder.getEncoding(PAGES[page]).codepoints[byte]
    const text = String.fromCodePoint(letter || 0xfffd)
    const last = runs.at(-1)
    // Compares just the look, so letters printed alike in a row share one run.
    const isSame = last && Object.entries(look).every(([key, value]) => last[key as keyof Run] === value)
    if (isSame) last.text += text
    else runs.push({ ...look, text })
  }

  // A code comes in several commands: cell size and data are kept until 0x51 prints them. The
  // defaults then return, so that the next code inherits nothing.
  function qrCode(command: Buffer) {
    if (command[6] === 0x43) qr.cell = command[7]!
    if (command[6] === 0x50) qr.data = command.subarray(8).toString('utf8')
    if (command[6] === 0x51) paper.lines.push({ kind: 'qr', align, ...qr })
    if (command[6] === 0x51) qr = { cell: 3, data: '' }
  }

  const acts: Record<string, (command: Buffer) => void> = {
    '10 04': () => {},
    '1b 40': () => {
      // Drops the unfinished line, while lines that are already out stay on the paper.
      runs = []
      used = 0
      look = { ...plain }
      page = 0
      align = 'left'
    },
    '1b 70': drawer,
    '1b 74': ([, , n]) => {
      page = n as keyof typeof PAGES
    },
    '1b 61': ([, , n]) => {
      align = ALIGN[n!] ?? 'left'
    },
    '1b 21': ([, , n = 0]) => {
      // One byte sets all four: 0x30 gives double height and width and turns bold and underline
      // off. Inversion has its own command and is kept.
      look = {
        ...look,
        bold: (n & 8) > 0,
        underline: (n & 128) > 0,
        high: n & 16 ? 2 : 1,
        wide: n & 32 ? 2 : 1,
      }
    },
    '1b 45': ([, , n]) => {
      look.bold = n === 1
    },
    '1b 2d': ([, , n]) => {
      look.underline = n === 1
    },
    '1d 42': ([, , n]) => {
      look.invert = n === 1
    },
    '1b 64': ([, , n = 0]) => {
      // The first feed ends the line in progress, so 3 after some text gives that line and two
      // empty ones.
      for (let line = 0; line < n; line++) endLine()
    },
    '1d 56': () => {
      cut(paper.lines)
      // A new array, because the caller may keep the one it was handed as the ticket.
      paper.lines = []
    },
    '1d 6b'(command) {
      // The signs follow two bytes that choose the code set. In set C each byte stands for two
      // digits, so 12 and 5 become "1205".
      const signs = command.subarray(6)
      const isPairs = command[5] === 0x43
      const data = isPairs ? Array.from(signs, two).join('') : signs.toString('latin1')
      paper.lines.push({ kind: 'barcode', align, data })
    },
    '1d 28': (command) => {
      // Commands run in the order they came, so the question is passed on only after everything
      // sent before it has been handled.
      if (command[2] === 0x48) ask({ job: command.subarray(7).toString('ascii') })
      else qrCode(command)
    },
    '1d 76': (command) => {
      const height = command.readUInt16LE(6)
      // The width comes in bytes of eight dots each, the height in single dots.
      const width = command.readUInt16LE(4) * 8
      const bits = command.subarray(8).toString('base64')
      paper.lines.push({ kind: 'picture', align, width, height, bits })
    },
    '1d 61': ([, , n]) => ask({ report: n! }),
    '1d 48': () => {},
    '1d 77': () => {},
    '1d 68': () => {},
  }

  const paper: Paper = {
    lines: [],
    print(bytes) {
      rest = Buffer.concat([rest, bytes])
      while (rest.length > 0) {
        const first = rest[0]!
        if (first >= 0x20) draw(first)
        else if (first === 0x0a) endLine()
        if (first >= 0x20 || first === 0x0a) {
          rest = rest.subarray(1)
          continue
        }
        const name = rest
          .subarray(0, 2)
          .toString('hex')
          .replace(/(..)(..)/, '$1 $2')
        const length = lengths[name]?.(rest)
        // One byte can't name a command, and a known one must be whole. What is there stays in
        // rest until the next call brings more.
        if (rest.length < 2 || (length && (rest.length < length || (rest.length < 8 && name === '1d 76'))))
          return
        if (length) acts[name]!(rest.subarray(0, length))
        else unknown(rest.subarray(0, 2))
        // After an unknown command just its first byte is skipped and the second is read afresh:
        // 1b 63 is reported, then prints a "c".
        rest = rest.subarray(length ?? 1)
      }
    },
  }
  return paper
}
