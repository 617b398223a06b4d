/*
 * Picks out of a signing answer the messages marked as mandatory, either as plain texts or as an
 * event for the screen. The event path remembers in one setting which codes were already shown for
 * a booking date, and emits only those that are new.
 */
import { storedRecord } from '@zoltpos/local-db/stored-json'
import type { FiscalMessage } from '@zoltpos/pos-core/events'
import type { MessageItem, SignResult } from '../event'
import type { FdmTill } from '../till'

const SEEN = 'fdm.msg_seen'

const mustBeShown = ({ extensions }: MessageItem) => extensions?.showPos === 'MANDATORY'

/** Texts that the law wants the cashier to see. */
export const mandatoryMessages = ({ warnings, informations }: SignResult): string[] =>
  [...(warnings ?? []), ...(informations ?? [])].filter(mustBeShown).map(({ message }) => message)

/** Shows them, each once a day. */
export function publishMessages(
  { settings, events }: FdmTill,
  { warnings, informations }: SignResult,
  bookingDate: string,
) {
  const noticeOf = (level: FiscalMessage['level']) => (item: MessageItem) => ({
    code: item.extensions?.code ?? 'INFO',
    message: item.message,
    level,
  })
  const notices = [
    ...(warnings ?? []).filter(mustBeShown).map(noticeOf('warning')),
    ...(informations ?? []).filter(mustBeShown).map(noticeOf('information')),
  ]
  if (notices.length === 0) return
  const stored = storedRecord(settings.get(SEEN))
  // A record of another booking date, or one without a list, counts as empty. The list therefore
  // starts afresh with each day instead of growing.
  const codes = stored?.date === bookingDate && Array.isArray(stored.codes) ? stored.codes : []
  // Compared with the stored codes only: two notices in one answer that share a code both pass.
  const fresh = notices.filter(({ code }) => !codes.includes(code))
  if (fresh.length === 0) return
  // With 'W1' stored and 'W1' and 'I2' arriving, only 'I2' is emitted and the record becomes
  // ['W1', 'I2']. It is saved before the event goes out.
  settings.set(SEEN, { date: bookingDate, codes: [...codes, ...fresh.map(({ code }) => code)] })
  events.emit('fdm:messages', fresh)
}
