import { createRequire } from 'node:module'
import { cutForPaper, spell } from '@zoltpos/pos-core/spelling'

/** Receipt paper, 80 mm wide, in points. */
const PAGE_WIDTH = 227
export const MARGIN = 10
export const WIDTH = PAGE_WIDTH - 2 * MARGIN

export type Doc = PDFKit.PDFDocument & {
  /** Missing in the package's types. */
  openImage(bytes: Buffer): PDFKit.Mixins.ImageSrc & { width: number; height: number }
}
export type Font = 'Helvetica' | 'Helvetica-Bold' | 'Helvetica-Oblique' | 'Courier' | 'Courier-Bold'

interface TextStyle extends PDFKit.Mixins.TextOptions {
  font?: Font
  size?: number
  color?: string
}

/** Loaded with the first document: it is too large for the start of a till. */
const loadPdfWriter = async () => (await import('pdfkit')).default

/** One document, complete in memory. */
export async function writePdf(height: number, draw: (doc: Doc) => void): Promise<Buffer> {
  const Document = await loadPdfWriter()
  return new Promise((resolve, reject) => {
    const doc = new Document({ size: [PAGE_WIDTH, height], margin: MARGIN }) as Doc
    const chunks: Buffer[] = []
    doc.on('data', (chunk: Buffer) => chunks.push(chunk))
    doc.on('end', () => resolve(Buffer.concat(chunks)))
    doc.on('error', reject)
    draw(doc)
    doc.end()
  })
}

/** A text over the whole width, below what was written last. */
export function write(
  doc: Doc,
  text: string,
  { font = 'Helvetica', size = 9, color, ...options }: TextStyle,
) {
  const written = printable(text)
  takeFont(doc, written, font, size)
  doc.fillColor(color ?? 'black').text(written, MARGIN, doc.y, { width: WIDTH, ...options })
}

/** Two texts side by side; what follows begins below the taller one. */
export function writeColumns(
  doc: Doc,
  left: { text: string; width: number },
  right: { text: string; width: number },
  { font = 'Helvetica', size = 9, color = 'black' }: TextStyle,
) {
  const columns = [
    { ...left, text: printable(left.text), x: MARGIN, align: 'left' as const },
    { ...right, text: printable(right.text), x: MARGIN + WIDTH - right.width, align: 'right' as const },
  ]
  takeFont(doc, columns.map(({ text }) => text).join(''), font, size)
  doc.fillColor(color)
  const height = Math.max(...columns.map(({ text, width }) => doc.heightOfString(text, { width })))
  makeRoom(doc, height)
  const top = doc.y
  for (const { text, x, width, align } of columns) doc.text(text, x, top, { width, align })
  doc.y = top + height
}

export function drawHr(doc: Doc, color = '#CCCCCC') {
  makeRoom(doc, 1)
  doc
    .moveTo(MARGIN, doc.y)
    .lineTo(MARGIN + WIDTH, doc.y)
    .lineWidth(0.5)
    .strokeColor(color)
    .stroke()
  doc.moveDown(0.3)
}

/** What is drawn at a fixed place doesn't flow to the next page by itself. */
export function makeRoom(doc: Doc, height: number) {
  if (doc.y + height > doc.page.maxY() && doc.y > MARGIN) doc.addPage()
}

// The standard fonts know Western European letters only; one other character garbles the rest of its line.
const STANDARD = /^[\n\x20-\x7e\xa0-\xff€‚ƒ„…†‡ˆ‰Š‹ŒŽ‘’“”•–—˜™š›œžŸ]*$/
const EUROPEAN = /^[\p{sc=Latin}\p{sc=Greek}\p{sc=Cyrillic}]$/u

const WIDER: Record<Font, string> = {
  Helvetica: 'DejaVuSans',
  'Helvetica-Bold': 'DejaVuSans-Bold',
  'Helvetica-Oblique': 'DejaVuSans-Oblique',
  Courier: 'DejaVuSansMono',
  'Courier-Bold': 'DejaVuSansMono-Bold',
}

const packages = createRequire(import.meta.url)

const printable = (text: string): string =>
  spell(
    inPieces(cutForPaper(text).replace(/[^\S\n]/g, ' ')),
    (letter) => STANDARD.test(letter) || EUROPEAN.test(letter),
  )

/** For every line of a word that needs several, the writer measures all that is left of it. */
const inPieces = (text: string) => text.replace(/\S{100}(?=\S)/g, '$&\n')

const takeFont = (doc: Doc, written: string, font: Font, size: number) =>
  doc.font(STANDARD.test(written) ? font : packages.resolve(`dejavu-fonts-ttf/ttf/${WIDER[font]}.ttf`), size)
