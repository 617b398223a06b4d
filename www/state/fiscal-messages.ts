/*
 * Adds newly arrived fiscal messages to those already known, and turns a message into the text
 * shown for it.
 */
import type { FiscalMessage } from '@zoltpos/pos-core/events'
import { formatUiDate } from '../format/time'
import { isTextKey, type Translate } from '../shell/i18n/translator'

/**
 * Known means that code and text are both equal. Incoming messages are compared with the current
 * ones but not with each other, so twins within one batch both stay.
 */
export const mergeFdmMessages = (current: FiscalMessage[], incoming: FiscalMessage[]) => [
  ...current,
  ...incoming.filter(
    ({ code, message }) => !current.some((known) => known.code === code && known.message === message),
  ),
]

/** The till's own messages are translated; the module's are shown as it sent them. */
export function fiscalMessageText({ code, message, params = {} }: FiscalMessage, t: Translate): string {
  const key = `fdm_messages.${code}`
  if (!code.startsWith('ZOLT_')) return message
  const date = formatUiDate(String(params.date ?? ''))
  const text = isTextKey(key) ? t(key, { ...(params as Record<string, string | number>), date }) : message
  // Undefined means there is no print result to tell; false does add a sentence, that printing
  // failed.
  if (params.printed === undefined) return text
  return `${text} ${t(params.printed ? 'fdm_messages.printed' : 'fdm_messages.print_failed')}`
}
