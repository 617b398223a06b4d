/*
 * Turns the lines of a ticket into one string of HTML. A line of text becomes a paragraph with a
 * span for each run; a barcode, QR code or picture becomes a figure around an SVG or an inline
 * PNG. Nothing is kept between calls, and the looks are left to the page's style sheet through
 * class names and a custom property.
 */
import { PNG } from 'pngjs'
import { create } from 'qrcode'
import { code128Svg } from './code128'
import type { PaperLine, Run } from './paper'

const escaped = (text: string) => text.replace(/[&<>"]/g, (letter) => `&#${letter.charCodeAt(0)};`)

/** A ticket as it comes out of the printer. */
export const ticketHtml = (lines: readonly PaperLine[]) => lines.map(lineHtml).join('')

function lineHtml(line: PaperLine): string {
  if (line.kind === 'text') {
    // The tallest run sets the class of the whole paragraph. The leading 1 gives a line without
    // runs `high1`, where Math.max of nothing would be -Infinity.
    const high = Math.max(1, ...line.runs.map((run) => run.high))
    return `<p class="${line.align} high${high}">${line.runs.map(runHtml).join('') || '&nbsp;'}</p>`
  }
  return `<figure class="${line.align} ${line.kind}">${pictureOf(line)}</figure>`
}

function runHtml({ text, bold, underline, invert, wide, high }: Run): string {
  const looks = [
    bold && 'bold',
    underline && 'underline',
    invert && 'invert',
    wide > 1 && 'wide',
    high > 1 && 'tall',
  ]
  // Each letter has its place, however wide the page's font draws it.
  const columns = `style="--columns:${[...text].length * wide}"`
  return `<span class="${looks.filter(Boolean).join(' ')}" ${columns}><i>${escaped(text)}</i></span>`
}

function pictureOf(line: Exclude<PaperLine, { kind: 'text' }>): string {
  if (line.kind === 'barcode') return code128Svg(line.data)
  if (line.kind === 'qr') return qrSvg(line.data, line.cell)
  return `<img alt="" width="${line.width}" src="data:image/png;base64,${rasterPng(line).toString('base64')}">`
}

function qrSvg(data: string, cell: number): string {
  const { modules } = create(data, { errorCorrectionLevel: 'M' })
  const { size } = modules
  const dots = [...modules.data].map((dark, at) =>
    dark ? `<rect x="${at % size}" y="${Math.floor(at / size)}" width="1.02" height="1.02"/>` : '',
  )
  return `<svg xmlns="http://www.w3.org/2000/svg" width="${size * cell}" viewBox="0 0 ${size} ${size}">${dots.join('')}</svg>`
}

function rasterPng({ width, height, bits }: Extract<PaperLine, { kind: 'picture' }>): Buffer {
  const bytes = Buffer.from(bits, 'base64')
  const image = new PNG({ width, height })
  for (let dot = 0; dot < width * height; dot++) {
    // Eight dots share a byte, the first in its highest bit: dot 10 is in byte 1, shifted right by
    // 5. Rows follow one another without padding.
    const isBlack = (bytes[dot >> 3]! >> (7 - (dot & 7))) & 1
    image.data.set([40, 40, 44, isBlack ? 255 : 0], dot * 4)
  }
  return PNG.sync.write(image)
}
