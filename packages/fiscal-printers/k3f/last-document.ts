/*
 * Reads the printer's last document; a failed command and an unreadable reply both give null, so
 * null never proves that nothing was issued.
 */
import type { Exec } from '@zoltpos/escpos/k3f/link'

/** The document that the printer issued or cancelled last. */
export interface LastDocument {
  number: number
  /** "2027-01-04", by the printer's clock. */
  date: string
  /** "10:05". */
  time: string
  totalCents: number
  isCancelled: boolean
}

/**
 * "1017" followed by 040127, 1005, 0012 and 000001250 gives 2027-01-04, 10:05, number 12 and 1250
 * cents. Without the trailing digits the document counts as not cancelled.
 */
const LAYOUT = /^101[78](\d\d)(\d\d)(\d\d)(\d\d)(\d\d)(\d{4})(\d{9})(?:\d(\d)?)?/

function parseLastDoc(reply: string): LastDocument | null {
  const [, day, month, year, hour, minute, number, total, status] = LAYOUT.exec(reply) ?? []
  if (!day) return null
  return {
    number: Number(number),
    date: `20${year}-${month}-${day}`,
    time: `${hour}:${minute}`,
    totalCents: Number(total),
    isCancelled: status === '1',
  }
}

export const readLastDoc = (exec: Exec): Promise<LastDocument | null> =>
  exec('1017').then(parseLastDoc, () => null)
