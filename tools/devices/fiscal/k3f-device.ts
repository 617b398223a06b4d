/*
 * Answers printer commands given as text: a code of four digits, then fields of fixed length or
 * with their length in front. answer finds the handler, which takes its fields from a reader and
 * either returns text to append or throws a Refusal. A sale goes from item lines through 3003 and
 * the payments to 3011, which turns the open document into a numbered paper. What is open lives in
 * the closure and not in the memory, so it is lost when the device is made anew.
 */
import type { Paper, PaperLine } from './paper'

/** What the printer remembers when it is switched off. */
export interface K3fMemory {
  /**
   * The open period, raised by each daily closure.
   */
  z: number
  next: number
  /** VAT rates of departments 1 to 11; null where none is programmed. */
  rates: (number | null)[]
  papers: Paper[]
}

export const newMemory = (): K3fMemory => ({
  z: 12,
  next: 1,
  rates: [22, 10, 4, 5, null, null, null, null, null, null, null],
  papers: [],
})

interface OpenDocument {
  kind: 'sale' | 'refund' | 'void'
  of?: Paper['of']
  lines: PaperLine[]
  payments: NonNullable<Paper['payments']>
  lotteryCode?: string
  /**
   * Set by 3003: items are refused from then on, and payments are accepted.
   */
  itemsEnded: boolean
  /**
   * Set when the whole sale is taken back before its end. It then closes without payment, but
   * still uses up a number.
   */
  voided: boolean
}

export const SERIAL = '12345678'

class Refusal extends Error {}
const refuse = (number: string) => {
  throw new Refusal(`ERR${number}`)
}

/** The printer behind the line: answers each command, and prints. */
export function k3fDevice(memory: K3fMemory, now: () => number) {
  // At most one of these two is open; what opens either checks both.
  let document: OpenDocument | null = null
  let ticket: PaperLine[] | null = null
  const device = {
    memory,
    cover: false,
    paperOut: false,
    drawerOpened: 0,
    display: null as string[] | null,
    answer,
  }

  const issue = (paper: Omit<Paper, 'at'>) => {
    memory.papers.push({ ...paper, at: now() })
    // The oldest paper goes after 500, and a receipt that is gone can no longer be taken back.
    if (memory.papers.length > 500) memory.papers.shift()
  }
  const totalOf = ({ lines }: OpenDocument) => lines.reduce((sum, { cents = 0 }) => sum + cents, 0)
  const isFiscal = ({ number }: Paper) => number !== undefined

  // Success repeats the code, with the handler's text if there is one: 1021 at rest gives 102100.
  // A refusal puts its error there instead: 3003 without a document gives 3003ERR03.
  function answer(command: string): string {
    const code = command.slice(0, 4)
    const work = commands[code]
    if (!work) return `${code}ERR99`
    try {
      const said = work(reader(command.slice(4)))
      return typeof said === 'string' ? code + said : code
    } catch (error) {
      if (error instanceof Refusal) return code + error.message
      throw error
    }
  }

  /** Takes the fields of a command one after the other; a field that is cut short is refused. */
  function reader(text: string) {
    // The place of the next field, shared by all the functions below, so a handler must read its
    // fields in the order of the protocol, even those it doesn't use.
    let at = 0
    const take = (length: number) => {
      const field = text.slice(at, at + length)
      if (field.length < length) refuse('03')
      at += length
      return field
    }
    const number = (length: number) => {
      const field = take(length)
      return /^\d+$/.test(field) ? Number(field) : refuse('03')!
    }
    // A text has its length in two digits before it: 05Latte reads as Latte.
    return { take, number, text: () => take(number(2)), rest: () => text.slice(at) }
  }
  type Fields = ReturnType<typeof reader>

  // Called by what prints or changes a document. Queries leave it out, so the till can still ask
  // what is wrong.
  function ready() {
    if (device.cover || device.paperOut) refuse('99')
  }

  const begin = (kind: OpenDocument['kind'], of?: Paper['of']): OpenDocument => {
    ready()
    // One document at a time: a second would overwrite the lines of the first.
    if (document || ticket) refuse('03')
    document = { kind, of, lines: [], payments: [], itemsEnded: false, voided: false }
    return document
  }

  // Sells an item with type 1, takes an amount off with type 3, or voids the open sale with type
  // 8. A first line opens the sale by itself.
  function itemLine(fields: Fields) {
    ready()
    const type = fields.take(1)
    // Thousandths: 000001500 is 1.5, and zero stands for one piece.
    const qty = fields.number(9) / 1000 || 1
    const department = fields.number(3)
    const text = fields.text()
    const amount = fields.number(9)
    if (fields.rest() !== '00') refuse('03')
    // Before the department is looked up, as a void needs no valid one.
    if (type === '8') return voidOpen(amount)
    // Departments count from 1; one without a rate is refused.
    const vatRate = memory.rates[department - 1] ?? refuse('03')!
    if (document && (document.itemsEnded || document.voided)) refuse('03')
    const open = document ?? begin('sale')
    // A quantity of 1.5 at 250 cents gives a line of 375.
    if (type === '1') open.lines.push({ text, qty, cents: Math.round(qty * amount), vatRate })
    else if (type !== '3') refuse('03')
    else if (amount > totalOf(open)) refuse('05')
    else open.lines.push({ text, cents: -amount, vatRate })
  }

  function voidOpen(amount: number) {
    // The amount must match the running total exactly, so a part of the sale can't be voided this
    // way.
    if (!document || amount !== totalOf(document)) return refuse('05')
    document.voided = true
  }

  function close() {
    if (!document) return refuse('03')
    ready()
    const { kind, of, lines, payments, voided } = document
    const totalCents = totalOf(document)
    // A refusal here leaves the document open, and the till can still add the missing payment.
    if (!voided && payments.reduce((sum, { cents }) => sum + cents, 0) < totalCents) refuse('05')
    issue({
      kind: voided ? 'voided' : kind,
      of,
      z: memory.z,
      number: memory.next++,
      lines,
      payments,
      totalCents,
    })
    // Cleared last, once the paper is issued.
    document = null
  }

  // Opens a refund or a void of an earlier sale. It answers 1 when opened, 2 when that sale was
  // voided already and 3 when it isn't found; the lines and payments follow as in a sale.
  function takeBack(fields: Fields) {
    const letter = fields.take(1)
    const [z, number] = [fields.number(4), fields.number(4)]
    const date = fields.take(6)
    const original = memory.papers.find(
      (paper) => paper.z === z && paper.number === number && day(paper.at) === date && paper.kind === 'sale',
    )
    if (!original) return '3'
    // Counts closed voids alone, so an earlier refund doesn't stop another.
    const isVoided = memory.papers.some((paper) => paper.kind === 'void' && isSame(paper.of, { z, number }))
    if (isVoided) return '2'
    begin(letter === 'A' ? 'void' : 'refund', { z, number })
    return '1'
  }

  const commands: Record<string, (fields: Fields) => unknown> = {
    '1003': () => `${'0'.repeat(36)}+${digits(document ? totalOf(document) : 0, 9)}`,
    '1008': () => `00${SERIAL}`,
    '1009': () => `${flag(device.cover)}${flag(device.paperOut)}000`,
    '1011': () => `${flag(document)}${flag(ticket)}`,
    '1013': () => ' K3F stand-in ',
    '1017'() {
      // Reports and tickets have no number and are passed over.
      const last = memory.papers.findLast(isFiscal)
      if (!last) return refuse('99')
      const { at, number = 0, totalCents = 0, kind } = last
      return `${day(at)}${clock(at)}${digits(number, 4)}${digits(totalCents, 9)}0${flag(kind === 'voided')}`
    },
    '1021': () => (document ? '01' : ticket ? '02' : '00'),
    '1213'(fields) {
      fields.take(4)
      // Hundredths of a percent: 22 gives 2200, and an unprogrammed department gives 0000.
      return digits(Math.round((memory.rates[fields.number(2) - 1] ?? 0) * 100), 4)
    },
    '1511': () => ` 99MEY${SERIAL.slice(0, 6)}`.padEnd(23, '0').concat('111', '0'.repeat(10)),
    '2002'() {
      ready()
      if (document) refuse('03')
      // The report carries the old number, and the counter moves on after it is read.
      issue({ kind: 'report', z: memory.z++, lines: [{ text: 'CHIUSURA GIORNALIERA' }] })
      memory.next = 1
    },
    '2003'() {
      ready()
      // Without a Z number, and no counter moves.
      issue({ kind: 'report', lines: [{ text: 'LETTURA GIORNALIERA' }] })
    },
    '3002'(fields) {
      fields.take(1)
      const last = document?.lines.at(-1)
      if (!last) return refuse('03')
      // Extends the text of the last line instead of adding one, so the total stays.
      last.text += ` ${fields.text()}`
    },
    '3003'() {
      if (!document) return refuse('03')
      document.itemsEnded = true
    },
    '3007'(fields) {
      ready()
      if (!document?.itemsEnded) return refuse('03')
      const code = fields.take(2)
      // Read and dropped to bring the reader to the text behind it.
      fields.number(2)
      // The fields are read as the object is built, so text must stand before cents.
      document.payments.push({ code, text: fields.text(), cents: fields.number(9) })
    },
    '3011': close,
    '3013': () => undefined,
    '3019'(fields) {
      const code = fields.text()
      if (!/^[A-Z0-9]{8}$/.test(code)) refuse('03')
      // The code may come before the first item and then opens the sale.
      const open = document ?? begin('sale')
      open.lotteryCode = code
    },
    '3301': itemLine,
    '4001'() {
      ready()
      if (document || ticket) refuse('03')
      ticket = []
    },
    '4003'(fields) {
      fields.take(1)
      ;(ticket ?? refuse('03')!).push({ text: fields.text() })
    },
    '4004'() {
      // Without an open ticket this does nothing and still succeeds.
      if (ticket) issue({ kind: 'ticket', lines: ticket })
      ticket = null
    },
    '7007'(fields) {
      const text = fields.rest()
      // Two rows of 20 characters; an empty text clears the display.
      device.display = text ? [text.slice(0, 20), text.slice(20)] : null
    },
    '7008': () => void device.drawerOpened++,
    '7009'(fields) {
      const department = fields.number(2)
      fields.text()
      fields.take(5)
      // Changes the memory itself, so the new rate holds for the next item line.
      memory.rates[department - 1] = fields.number(2)
    },
    '7012': () =>
      memory.rates
        .slice(0, 5)
        .map((rate) => digits((rate ?? 0) * 100, 4))
        .join(''),
    '7101': takeBack,
  }
  return device
}

const digits = (value: number, length: number) => String(value).padStart(length, '0')
/**
 * Takes any value, so an open document gives 1 and null gives 0.
 */
const flag = (value: unknown) => (value ? '1' : '0')
const two = (value: number) => digits(value, 2)
const isSame = (a: Paper['of'], b: NonNullable<Paper['of']>) => a?.z === b.z && a.number === b.number

function day(at: number) {
  const date = new Date(at)
  // Local time, as in 050331 for 5 March 2031; takeBack compares the date it is given with this
  // form.
  return two(date.getDate()) + two(date.getMonth() + 1) + two(date.getFullYear() % 100)
}

function clock(at: number) {
  const date = new Date(at)
  return two(date.getHours()) + two(date.getMinutes())
}
