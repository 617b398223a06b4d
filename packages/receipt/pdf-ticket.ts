import { readPng } from '@zoltpos/runtime/pictures'
import type { TicketLine } from '@zoltpos/till/ticket-line'
import { PNG } from 'pngjs'
import QRCode from 'qrcode'
import { type Doc, drawHr, MARGIN, makeRoom, WIDTH, write, writeColumns } from './pdf-page'

const PICTURE = { width: WIDTH / 2, height: 90 }

const ALIGN = { L: 'left', C: 'center', R: 'right' } as const

export function drawTicketLine(doc: Doc, line: TicketLine) {
  switch (line.kind) {
    case 'text':
      return write(doc, line.text || ' ', {
        font: line.bold ? 'Courier-Bold' : 'Courier',
        size: line.size === 'large' ? 12 : 8,
        align: ALIGN[line.align ?? 'L'],
        underline: line.underline,
      })
    case 'two-col':
      return writeColumns(
        doc,
        { text: line.left, width: WIDTH * 0.6 },
        { text: line.right, width: WIDTH * 0.4 },
        { font: 'Courier', size: 8 },
      )
    case 'separator':
      return drawHr(doc, '#999999')
    case 'feed':
      return void doc.moveDown(0.6 * Math.max(1, line.lines ?? 1))
    case 'image':
      return drawLogo(doc, line.base64)
    case 'barcode':
      return write(doc, line.data, { font: 'Courier-Bold', size: 10, align: 'center' })
    case 'qrcode':
      return drawQr(doc, line.data)
  }
}

function drawLogo(doc: Doc, base64: string) {
  try {
    const picture = doc.openImage(opaque(base64))
    const scale = Math.min(PICTURE.width / picture.width, PICTURE.height / picture.height, 1)
    const width = picture.width * scale
    const height = picture.height * scale
    makeRoom(doc, height)
    const top = doc.y
    doc.image(picture, MARGIN + (WIDTH - width) / 2, top, { width, height })
    doc.y = top + height + 8
  } catch {
    // A logo that nobody can read must not cost the customer the receipt.
  }
}

// Taking a transparent logo apart costs more than the whole ticket, and every ticket has the same one.
let lastLogo: { base64: string; bytes: Buffer } | undefined

function opaque(base64: string): Buffer {
  if (lastLogo?.base64 !== base64) {
    const bytes = Buffer.from(base64.replace(/^data:image\/[\w.+-]+;base64,/, ''), 'base64')
    lastLogo = { base64, bytes: isPng(bytes) ? PNG.sync.write(readPng(bytes), OPAQUE) : bytes }
  }
  return lastLogo.bytes
}

const OPAQUE = { colorType: 2, bgColor: { red: 255, green: 255, blue: 255 } } as const
const isPng = (bytes: Buffer) => bytes.subarray(1, 4).toString('latin1') === 'PNG'

/** Drawn as shapes: sharp at every size, and far cheaper than a picture. */
function drawQr(doc: Doc, data: string) {
  const modules = qrModules(data)
  if (!modules) return
  const side = Math.min(PICTURE.width, PICTURE.height)
  const unit = side / (modules.size + 2)
  makeRoom(doc, side)
  const left = MARGIN + (WIDTH - side) / 2 + unit
  const top = doc.y + unit
  for (let row = 0; row < modules.size; row++) {
    for (let column = 0; column < modules.size; column++) {
      if (!modules.get(row, column)) continue
      let end = column + 1
      while (end < modules.size && modules.get(row, end)) end++
      // A little taller than the row, or some viewers show white lines between the rows.
      doc.rect(left + column * unit, top + row * unit, (end - column) * unit, unit * 1.02)
      column = end
    }
  }
  doc.fill('black')
  doc.y = top - unit + side + 8
}

function qrModules(data: string) {
  try {
    return data ? QRCode.create(data).modules : null
  } catch {
    // Too long for a code.
    return null
  }
}
