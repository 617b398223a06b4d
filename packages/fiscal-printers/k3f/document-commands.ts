import { k3fAmount, k3fSanitize, lun } from '@zoltpos/escpos/k3f/frames'
import { RtError } from '@zoltpos/pos-core/fiscal-italy/rt-error'
import { numberOf } from '@zoltpos/pos-core/money'
import { normalizeMedia, PAYMENT_MEDIA, rt3007Code } from '@zoltpos/pos-core/payments'
import { pad2 } from '@zoltpos/pos-core/time'
import type { RtPayment, RtRefundRef } from '../client'

export function payment3007({ type, amount, description, qty }: RtPayment): string {
  const media = normalizeMedia(type)
  const vouchers = PAYMENT_MEDIA[media].needsQty
    ? Math.min(99, Math.max(1, Math.round(numberOf(qty ?? 1))))
    : 0
  const text = k3fSanitize(description || type, 22)
  return `3007${rt3007Code(media)}${pad2(vouchers)}${lun(text)}${k3fAmount(amount)}`
}

export type TakesBack = 'refund' | 'void'

/** Opens the document that takes an earlier one back. */
export function open7101(type: TakesBack, { zNumber, docNumber, date, serial }: RtRefundRef): string {
  const numbers = fourDigits(zNumber) + fourDigits(docNumber)
  const printer = serial ? lun(k3fSanitize(serial, 11)) : ''
  return `7101${type === 'void' ? 'A' : 'R'}${numbers}${refundDateGGMMAA(date)}8${printer}`
}

const badReference = (message: string) => new RtError(message, { code: 'BAD_REFUND_REF', kind: 'fiscal' })

/** People type these off the paper; a longer one would move every field behind it. */
function fourDigits(typed: number | string): string {
  const number = Number(typed)
  if (Number.isInteger(number) && number >= 1 && number <= 9999) return String(number).padStart(4, '0')
  throw badReference(`K3F: numero di chiusura o di documento non valido: ${typed}`)
}

function refundDateGGMMAA(date: string): string {
  const [, year, month, day] = /^\d\d(\d\d)-(\d\d)-(\d\d)/.exec(date) ?? []
  if (year) return `${day}${month}${year}`
  if (/^\d{6}$/.test(date)) return date
  throw badReference(`invalid refund reference date: ${date}`)
}

/** Enough of a customer's code to find it in the log, not enough to use it. */
export const maskLotteryCode = (code: string): string =>
  code.length <= 2 ? '*'.repeat(code.length) : code.slice(0, 2).padEnd(code.length, '*')
