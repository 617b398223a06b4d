/*
 * Gives the main till a copy of the events that other tills of its POS id signed, and tells which
 * of those tills can't be reached. A collection goes source by source and page by page, and writes
 * each page together with its cursor, so that one that stops halfway resumes after the last stored
 * page. Stored events wait with an empty reported_report_no until a report takes them, unless the
 * baseline marks their day as done. Cursors, contacts, expected tills and the baseline live in the
 * settings and outlast a restart.
 */
import { insertRow } from '@zoltpos/local-db/insert'
import { writeSetting } from '@zoltpos/local-db/settings'
import type { Db, Tx } from '@zoltpos/local-db/store'
import { storedList, storedRecord } from '@zoltpos/local-db/stored-json'
import { isRecord, textOf } from '@zoltpos/pos-core/fields'
import { isoStamp } from '@zoltpos/pos-core/time'
import { isAnyUuid, isDate } from '../periods'
import type { TerminalStatus } from '../report-notes'
import { isMainPos, posIdOf } from '../role'
import type { FdmTill } from '../till'
import { type EntryRow, entryOf } from './report-entries'
import { turnoverOf, usersOf } from './report-totals'
import { fetchMainLastZ, type TerminalPage, type TerminalSource, terminalSources } from './terminal-sources'

/**
 * Bounds one collection per source. What is left comes with the next one, from the stored cursor.
 */
const MOST_PAGES = 40
const CONTACTS = 'fdm.terminal_contacts'
const EXPECTED = 'fdm.expected_terminals'
/**
 * Holds 'pending' while a new main till waits for the cloud, then the last day known to be closed,
 * or 'none'. Terminal days aren't reported while it is 'pending'.
 */
const BASELINE = 'fdm.terminal_baseline'

/**
 * One object goes through all sources and is filled on the way, so alive holds the terminals that
 * at least one source heard from.
 */
interface Collected {
  added: number
  reached: TerminalSource['name'][]
  alive: Set<string>
}

/**
 * A new object each time, because collecting changes it; a shared one would carry terminals over
 * as alive.
 */
const nothing = (): Collected => ({ added: 0, reached: [], alive: new Set() })

/** The main till's own copy of what its terminals signed. */
export async function collectForMain(till: FdmTill): Promise<Collected> {
  const { db, settings } = till
  const posId = posIdOf(db)
  if (!isMainPos(db) || !posId) return nothing()
  // Decided once, and before the first page is stored: afterwards the collected events would make
  // a new till look like one with a past.
  if (!settings.text(BASELINE)) {
    const isNew = !settings.get('fdm.last_z_booking_date') && !hasTerminalEvents(db)
    settings.set(BASELINE, isNew ? 'pending' : 'none')
  }
  const collected = nothing()
  // One source after the other, so that an event already stored from the first is recognised by
  // its id when the second brings it too.
  for (const source of terminalSources(till)) await collectFrom(till, source, posId, collected)

  // Only a page from the cloud ends the wait; an answer from the local network is not enough.
  // Without a known closure the value becomes 'none' and no day is marked.
  if (settings.get(BASELINE) === 'pending' && collected.reached.includes('cloud')) {
    settings.set(BASELINE, (await fetchMainLastZ(till, posId)) ?? 'none')
  }
  const baseline = settings.get(BASELINE)
  // Repeated at each collection, as events of old days may still come in. Report number 0 takes
  // them off the waiting list: an event dated on the baseline gets 0, one dated the day after
  // keeps NULL.
  if (isDate(baseline)) {
    // An earlier main till has reported these days.
    db.write((tx) =>
      tx
        .prepare(
          'UPDATE fdm_terminal_events SET reported_report_no = 0 WHERE reported_report_no IS NULL AND booking_date <= ?',
        )
        .run(baseline),
    )
  }
  return collected
}

const hasTerminalEvents = (db: Db) =>
  db.prepare('SELECT 1 FROM fdm_terminal_events LIMIT 1').get() !== undefined

async function collectFrom(till: FdmTill, source: TerminalSource, posId: string, collected: Collected) {
  const { db, settings } = till
  // Each source has a cursor of its own, since their forms differ.
  const key = `fdm.terminal_cursor.${source.name}`
  let cursor = settings.text(key)
  for (let count = 0; count < MOST_PAGES; count++) {
    // An error counts as no answer. Pages stored before it stay stored.
    const page = await source.fetchPage(posId, cursor).catch(() => null)
    if (!page) return
    if (count === 0) collected.reached.push(source.name)
    // Events and cursor go into one transaction. A cursor saved without its events would skip them
    // for good.
    db.write((tx) => {
      collected.added += storeTerminalEvents(tx, till, posId, page.events, source.name)
      writeSetting(tx, key, page.cursor)
      noteContacts(tx, till, posId, page, collected.alive)
    })
    // An unchanged cursor would fetch the same page again, so it ends the loop even when the
    // source says there is more.
    if (!page.more || page.cursor === cursor) return
    cursor = page.cursor
  }
}

const ownTerminalId = ({ settings }: Pick<FdmTill, 'settings'>) =>
  settings.text('fdm.terminalId').trim() || 'POS-1'

/** Keeps what another till of this POS id signed, once; answers how many were new. */
function storeTerminalEvents(
  tx: Tx,
  till: Pick<FdmTill, 'vault' | 'settings' | 'log'>,
  posId: string,
  events: readonly unknown[],
  source: TerminalSource['name'],
): number {
  const { vault } = till
  const isOwn = tx.prepare('SELECT 1 FROM fdm_events WHERE id = ?')
  const isKnown = tx.prepare('SELECT 1 FROM fdm_terminal_events WHERE id = ?')
  const own = ownTerminalId(till)
  let added = 0
  for (const event of events) {
    if (!isRecord(event)) continue
    const { id, input, result, booking_date } = event
    const terminal_id = textOf(event.terminal_id).trim()
    if (!isAnyUuid(id) || !isDate(booking_date) || !isRecord(input) || !isRecord(result)) continue
    // Only the event's POS id is put in capitals, so posId has to be in capitals already.
    if (textOf(event.pos_id).trim().toUpperCase() !== posId || terminal_id === own) continue
    // Looked up inside the transaction, so an event that occurs twice in one page is also stored
    // once.
    if (isOwn.get(id) || isKnown.get(id)) continue
    // The employee and the input are sealed before they reach the table. Counters and amounts that
    // aren't numbers become 0.
    const row: EntryRow = {
      operation: textOf(event.operation),
      event_label: textOf(event.event_label),
      pos_id: posId,
      terminal_id,
      pos_date_time: textOf(event.pos_date_time),
      employee_id: vault.sealValue(textOf(input.employeeId)) ?? '',
      fdm_id: textOf(event.fdm_id),
      fdm_date_time: textOf(event.fdm_date_time),
      total_counter: Number(event.total_counter) || 0,
      amount: Number(event.amount) || 0,
      training: event.training ? 1 : 0,
      input: JSON.stringify(vault.sealInszIn(input)),
      result: JSON.stringify(result),
    }
    // The cursor is written all the same, so one unreadable event doesn't hold up those after it.
    if (!isCountable(row, vault)) {
      till.log.warn('[fdm] terminaux : event illisible', id)
      continue
    }
    insertRow(tx, 'fdm_terminal_events', {
      ...row,
      id,
      booking_date,
      booking_period_id: textOf(event.booking_period_id),
      source,
    })
    added++
  }
  return added
}

/** One event that reports can't add up would keep every later day from being closed. */
function isCountable(row: EntryRow, vault: FdmTill['vault']): boolean {
  // Runs the real totals on this one event and looks only at whether they throw. A sale outside
  // practice with a line that has no mainProduct, for example, fails on reading its quantity and
  // is refused.
  try {
    const entry = entryOf(row, vault)
    JSON.stringify([turnoverOf([entry]), usersOf([entry])])
    return true
  } catch {
    return false
  }
}

/** Times of two modules may be written in different zones, so they are compared as times. */
const later = (a: string | null | undefined, b: string | null | undefined): string | null => {
  const [first, second] = [Date.parse(a ?? ''), Date.parse(b ?? '')]
  // An unreadable time loses to a readable one, and two unreadable ones give null. Otherwise the
  // winner's own text is returned: of 10:00+02:00 and 09:00Z on one day the second is later,
  // though it sorts first as text.
  if (Number.isNaN(first)) return Number.isNaN(second) ? null : (b ?? null)
  return second > first ? (b ?? null) : (a ?? null)
}

function noteContacts(
  tx: Tx,
  till: Pick<FdmTill, 'settings' | 'clock'>,
  posId: string,
  { events, alive, expected }: TerminalPage,
  seen: Set<string>,
) {
  const own = ownTerminalId(till)
  const contacts = contactsOf(till)
  // A terminal that answers counts as heard from now, even if it has no new events.
  for (const id of alive) {
    if (!id || id === own) continue
    contacts[id] = isoStamp(till.clock.now())
    seen.add(id)
  }
  // Events that were already stored count here too, but they can only move a contact forward.
  for (const event of events) {
    if (!isRecord(event) || textOf(event.pos_id).trim().toUpperCase() !== posId) continue
    const id = textOf(event.terminal_id).trim()
    const latest = later(contacts[id], textOf(event.fdm_date_time))
    if (id && id !== own && latest) contacts[id] = latest
  }
  writeSetting(tx, CONTACTS, contacts)
  // A page without a list leaves the stored one as it is. An empty list is stored, and means that
  // no terminal is expected.
  const others = expected?.filter(({ terminalId }) => terminalId && terminalId !== own)
  if (others) writeSetting(tx, EXPECTED, others)
}

const contactsOf = ({ settings }: Pick<FdmTill, 'settings'>) =>
  (storedRecord(settings.get(CONTACTS)) ?? {}) as Record<string, string>

/**
 * SQL text that goes into the query as it stands; bound as a parameter it would be compared as a
 * plain string.
 */
const THIRTY_DAYS = "datetime('now', '-30 days')"

/** Which terminals should send data, and whether they can be reached now. */
function terminalsStatus(till: FdmTill, alive: ReadonlySet<string>): TerminalStatus[] {
  const { db, settings } = till
  // Once a list of expected terminals is stored it decides, even when empty. Until then, those
  // that sent something in the last thirty days are expected.
  const known = Array.isArray(settings.json(EXPECTED))
    ? storedList<{ terminalId: string; label?: string }>(settings.get(EXPECTED))
    : db
        .prepare<{ terminalId: string; label?: string }>(
          `SELECT DISTINCT terminal_id AS terminalId FROM fdm_terminal_events
           WHERE received_at >= ${THIRTY_DAYS} ORDER BY terminal_id`,
        )
        .all()
  const contacts = contactsOf(till)
  const own = ownTerminalId(till)
  // 'missing' means not reached in this collection; lastDataAt can still be recent.
  return known
    .filter(({ terminalId }) => terminalId !== own)
    .map(({ terminalId, label }) => ({
      terminalId,
      label: label || terminalId,
      status: alive.has(terminalId) ? 'ok' : 'missing',
      lastDataAt: later(lastEventOf(db, terminalId), contacts[terminalId]),
    }))
}

const lastEventOf = (db: Db, terminalId: string) =>
  db
    .prepare<{ at: string }>(
      // One module writes its times in one form.
      'SELECT fdm_date_time AS at FROM fdm_terminal_events WHERE terminal_id = ? ORDER BY fdm_date_time DESC LIMIT 1',
    )
    .get(terminalId)?.at

/** Looks for the terminals' latest data; a look that fails has reached nobody. */
export async function lookForTerminals(till: FdmTill): Promise<TerminalStatus[]> {
  if (!isMainPos(till.db) || !posIdOf(till.db)) return []
  // After a failure every expected terminal is therefore 'missing', and a report asked for by a
  // person then needs allowMissingTerminals.
  const { alive } = await collectForMain(till).catch(nothing)
  return terminalsStatus(till, alive)
}
