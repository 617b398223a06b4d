import { randomUUID } from 'node:crypto'
import type { Fields } from '@zoltpos/pos-core/fields'
import { isAnyUuid, isDate } from '../periods'
import { isMainPos, posIdOf } from '../role'
import type { FdmTill } from '../till'

// What a terminal gives the main till of its POS id, so that its sales get into the reports.

const MOST = 500
const UID = 'fdm.journal_uid'

/** Tells this till's journal from that of a till which had its place before. */
function journalUid({ settings }: Pick<FdmTill, 'settings'>): string {
  const stored = settings.get(UID)
  if (isAnyUuid(stored)) return stored
  const uid = randomUUID()
  settings.set(UID, uid)
  return uid
}

interface PeerPage {
  journal_uid: string
  terminal_id: string
  events: Fields[]
  /** The journal's row up to which the asking till has read now. */
  next: number
  more: boolean
}

const SENT = `id, operation, event_label, pos_id, terminal_id, pos_date_time, booking_date, booking_period_id, fdm_id,
  fdm_date_time, total_counter, amount, training`

const MOST_JOURNALS = 64

/** "uid.17,uid.4": how far the asking till has read each journal. */
export const readCursors = (text: string | null): Record<string, number> =>
  Object.fromEntries(
    (text ?? '')
      .split(',')
      .slice(0, MOST_JOURNALS)
      .flatMap((entry) => {
        const [, uid, row] = /^\s*([^.\s]+)\.(\d+)\s*$/.exec(entry) ?? []
        return uid ? [[uid, Number(row)]] : []
      }),
  )

export function ownEventsForPeer(
  till: Pick<FdmTill, 'db' | 'settings' | 'vault'>,
  posId: string,
  cursors: Readonly<Record<string, number>>,
): PeerPage {
  const { db, vault, settings } = till
  const journal_uid = journalUid(till)
  const after = Math.max(0, Math.floor(Number(cursors[journal_uid]) || 0))
  const wanted = posId.trim().toUpperCase()
  if (!wanted || posIdOf(db) !== wanted) {
    return { journal_uid, terminal_id: '', events: [], next: after, more: false }
  }
  const rows = db
    .prepare<Fields & { row: number; input: string; result: string }>(
      `SELECT rowid AS row, ${SENT}, input, result FROM fdm_events
       WHERE rowid > ? AND simulated = 0 AND upper(pos_id) = ? ORDER BY rowid LIMIT ?`,
    )
    .all(after, wanted, MOST + 1)
  const page = rows.slice(0, MOST)
  return {
    journal_uid,
    terminal_id: settings.text('fdm.terminalId').trim(),
    events: page.map(({ row: _, input, result, ...event }) => ({
      ...event,
      input: vault.openInszIn(JSON.parse(input)),
      result: JSON.parse(result),
    })),
    next: page.at(-1)?.row ?? after,
    more: rows.length > MOST,
  }
}

/** The last day that this till closed, for a terminal that follows it. */
export function mainLastZForPeer(
  { db, settings }: Pick<FdmTill, 'db' | 'settings'>,
  posId: string,
): string | null {
  const lastZ = settings.get('fdm.last_z_booking_date')
  return isMainPos(db) && posIdOf(db) === posId.trim().toUpperCase() && isDate(lastZ) ? lastZ : null
}
