import { pad2 } from '@zoltpos/pos-core/time'
import type { TextLine } from '@zoltpos/till/ticket-line'

/** "12,50": with a comma; what is no number counts as 0. */
export function decimals(amount: unknown, digits = 2): string {
  const value = Number(amount)
  return (Number.isFinite(value) ? value : 0).toFixed(digits).replace('.', ',')
}

export const fmtMoney = (amount: unknown): string => `${decimals(amount)} EUR`

/** Paper always writes dates one way, whatever the system's language. */
export function formatTimestamp(at: Date): { date: string; time: string } {
  const day = `${pad2(at.getDate())}/${pad2(at.getMonth() + 1)}/${at.getFullYear()}`
  return { date: day, time: `${pad2(at.getHours())}:${pad2(at.getMinutes())}` }
}

export function dateAndTime(at: Date): string {
  const { date, time } = formatTimestamp(at)
  return `${date} ${time}`
}

export const centred = (text: string, style: Omit<TextLine, 'kind' | 'text' | 'align'> = {}): TextLine => ({
  kind: 'text',
  text,
  align: 'C',
  ...style,
})
