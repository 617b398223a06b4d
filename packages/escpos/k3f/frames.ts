import { asciiFold, toAscii } from '@zoltpos/pos-core/fiscal-italy/ascii'
import { RtError } from '@zoltpos/pos-core/fiscal-italy/rt-error'
import { toCents } from '@zoltpos/pos-core/money'
import { pad2 } from '@zoltpos/pos-core/time'

const STX = 0x02
const ETX = 0x03

export const ACK = 0x06
export const NAK = 0x15

const k3fChecksum = (text: string): string =>
  pad2([...Buffer.from(text, 'latin1')].reduce((sum, code) => sum + code, 0) % 100)

export function k3fFrame(sequence: number, command: string): Buffer {
  const text = `${pad2(sequence)}0${command}`
  return Buffer.from(`\x02${text}${k3fChecksum(text)}\x03`, 'latin1')
}

/** What the printer said, without sequence and checksum; null while the frame isn't whole. */
export function k3fParseFrame(bytes: Buffer): string | null {
  const start = bytes.indexOf(STX)
  const end = start < 0 ? -1 : bytes.indexOf(ETX, start)
  const text = end < 0 ? '' : bytes.toString('latin1', start + 1, end)
  return text.length < 5 ? null : text.slice(3, -2)
}

/** A text with its length in front. */
export const lun = (text: string): string => pad2(text.length) + text

/** A quantity of one. */
export const ONE = '000000000'

export function line3301(
  type: '1' | '3' | '8',
  { qty = ONE, dept, text, amount }: { qty?: string; dept: number; text: string; amount: string },
): string {
  return `3301${type}${qty}${String(dept).padStart(3, '0')}${lun(text)}${amount}00`
}

const NINE_DIGITS = 999_999_999
const nine = (value: number) => String(value).padStart(9, '0')

export function k3fAmount(euros: number): string {
  const cents = toCents(Math.abs(euros))
  if (cents <= NINE_DIGITS) return nine(cents)
  throw new RtError('amount overflow for K3F frame', { code: 'AMOUNT_OVERFLOW', kind: 'fiscal' })
}

export function k3fQty(qty: number): string {
  const thousandths = Math.round(qty * 1000)
  if (thousandths >= 0 && thousandths <= NINE_DIGITS) return nine(thousandths)
  throw new RtError('quantité hors bornes pour trame K3F', { code: 'QTY_OVERFLOW', kind: 'fiscal' })
}

// On a fiscal document this word belongs to the printer.
const withoutTotal = (text: string) => text.replace(/totale/gi, 'TOT.')

export const k3fSanitize = (text: string, max: number): string =>
  withoutTotal(asciiFold(text)).trim().slice(0, max)

/** As the printer writes it: what is placed in columns must have its length already. */
export const k3fText = (text: string): string => withoutTotal(toAscii(text))

/** A line whose leading blanks place its text on the paper. */
export const k3fLine = (text: string, max: number): string => k3fText(text).trimEnd().slice(0, max)

const MOST_LINES = 3

/** Breaks a description between words where it can; what the last line can't hold is left out. */
export function wrapDescription(text: string, width: number): string[] {
  let rest = text.replace(/\s+/g, ' ').trim()
  const lines: string[] = []
  while (rest.length > width && lines.length < MOST_LINES) {
    const blank = rest.lastIndexOf(' ', width)
    const cut = blank > 0 ? blank : width
    lines.push(rest.slice(0, cut).trimEnd())
    rest = rest.slice(cut).trimStart()
  }
  if (lines.length < MOST_LINES && (rest || lines.length === 0)) lines.push(rest)
  return lines
}
