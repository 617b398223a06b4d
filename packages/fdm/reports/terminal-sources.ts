/*
 * Asks the other tills on the local network and the cloud for signed events, and brings both kinds
 * of answer into one page shape. The caller passes in a cursor and keeps the one that comes back;
 * nothing is remembered here between calls, and only the source that made a cursor can read it.
 * Null stands for no usable answer, while a request that throws is left to the caller to catch.
 * Both sources can also tell which day the main till closed last.
 */
import { type Fields, isRecord, recordsOf, textOf } from '@zoltpos/pos-core/fields'
import { isAnyUuid, isDate } from '../periods'
import type { FdmTill } from '../till'

/** What one place could tell of the events of other tills with the same POS id. */
export interface TerminalPage {
  /**
   * Contents are unchecked here; storeTerminalEvents decides what is fit to keep.
   */
  events: unknown[]
  /** Where the next page begins. */
  cursor: string
  more: boolean
  /** Terminals that answer, or that the back office hears from. */
  alive: string[]
  /**
   * Only the cloud gives this. Leaving it out and giving an empty list mean different things to
   * noteContacts.
   */
  expected?: { terminalId: string; label: string }[]
}

export interface TerminalSource {
  /**
   * Also part of the setting that holds the cursor, so under another name reading would start from
   * the beginning.
   */
  name: 'lan' | 'cloud'
  /** Null when there is no usable answer. */
  fetchPage(posId: string, cursor: string): Promise<TerminalPage | null>
  fetchMainLastZ(posId: string): Promise<string | null>
}

/**
 * The order counts: an event that both can give is stored from the first, 'lan'.
 */
export const terminalSources = (till: FdmTill): TerminalSource[] => [lanSource(till), cloudSource(till)]

/**
 * Sorts as text, which is right only for dates written year first.
 */
const latestOf = (dates: readonly (string | null)[]): string | null =>
  dates.filter(isDate).sort().at(-1) ?? null

/** The latest day that the main till closed, as far as anybody knows. */
export async function fetchMainLastZ(till: FdmTill, posId: string): Promise<string | null> {
  // Both are asked at once, and a failure becomes null, so the other's answer still counts.
  const asked = terminalSources(till).map((source) => source.fetchMainLastZ(posId).catch(() => null))
  return latestOf(await Promise.all(asked))
}

/** The journals of the other tills, each with the row up to which it was read. */
function parseLanCursor(text: string): Record<string, number> {
  // Text that can't be parsed, as on the first run, gives no positions, and the journals are then
  // read from their start.
  let stored: unknown
  try {
    stored = JSON.parse(text)
  } catch {
    return {}
  }
  if (!isRecord(stored)) return {}
  // A bad pair is dropped without losing the others: 12.7 becomes 12, -1 is left out. Events read
  // again are recognised by their id.
  return Object.fromEntries(
    Object.entries(stored).flatMap(([uid, row]) =>
      isAnyUuid(uid) && typeof row === 'number' && row >= 0 && Number.isFinite(row)
        ? [[uid, Math.floor(row)]]
        : [],
    ),
  )
}

function lanSource({ settings, peers }: FdmTill): TerminalSource {
  // A function, so that each request sees the current setting.
  const company = () => settings.text('cloud.company_id').trim()

  /** Asks every till at once; one that hangs only costs its own time. */
  async function askAll(path: string, query: Record<string, string>, timeoutMs: number): Promise<Fields[]> {
    const asked = peers.list().map(({ url }) => peers.ask(url + path, { query, timeoutMs }))
    return (await Promise.all(asked)).filter((answer) => answer !== null)
  }

  return {
    name: 'lan',
    async fetchPage(posId, cursor) {
      if (!company() || peers.list().length === 0) return null
      // Tills that don't answer keep their position, because only the answers below change it.
      const read = parseLanCursor(cursor)
      // Positions 5 and 9 of journals a and b are sent as 'a.5,b.9'.
      const cursors = Object.entries(read)
        .map((entry) => entry.join('.'))
        .join(',')
      const answers = await askAll('/peer/fdm-events', { pos_id: posId, cursors }, 5000)
      // An answer that doesn't open into a record counts as none.
      const pages = answers.map(({ enc }) => peers.open(textOf(enc))).filter(isRecord)
      if (pages.length === 0) return null
      for (const { journal_uid: uid, next } of pages) {
        // A position doesn't go back: with 40 stored, an answer of 35 leaves 40 and one of 52
        // gives 52.
        if (isAnyUuid(uid) && typeof next === 'number') read[uid] = Math.max(read[uid] ?? 0, Math.floor(next))
      }
      // One till with more is enough for another round, in which all are asked again from their
      // own positions.
      return {
        events: pages.flatMap(({ events }) => recordsOf(events) ?? []),
        cursor: JSON.stringify(read),
        more: pages.some(({ more }) => more === true),
        alive: pages.flatMap(({ terminal_id }) => textOf(terminal_id) || []),
      }
    },
    async fetchMainLastZ(posId) {
      if (!company()) return null
      const answers = await askAll('/peer/fdm-status', { pos_id: posId }, 4000)
      return latestOf(answers.map(({ last_z_booking_date }) => textOf(last_z_booking_date)))
    },
  }
}

function cloudSource({ cloud }: FdmTill): TerminalSource {
  async function ask(query: Record<string, string>) {
    if (!cloud.token()) return null
    const answer = await cloud.request({
      path: `/api/pos/fdm-journal/terminal-events?${new URLSearchParams(query)}`,
      timeoutMs: 15_000,
    })
    // Both the request and the body have to say ok.
    return answer.ok && isRecord(answer.json) && answer.json.ok === true ? answer.json : null
  }
  return {
    name: 'cloud',
    async fetchPage(posId, cursor) {
      const answer = await ask({ pos_id: posId, after: cursor })
      if (!answer) return null
      const terminals = (recordsOf(answer.terminals) ?? []).flatMap(({ terminal_id, label, alive }) => {
        const terminalId = textOf(terminal_id)
        return terminalId ? [{ terminalId, label: textOf(label) || terminalId, alive: Boolean(alive) }] : []
      })
      // Without a next position the old cursor is returned, on which collectFrom stops.
      return {
        events: recordsOf(answer.events) ?? [],
        cursor: textOf(answer.next) || cursor,
        more: answer.more === true,
        alive: terminals.flatMap(({ terminalId, alive }) => (alive ? terminalId : [])),
        expected: terminals.map(({ terminalId, label }) => ({ terminalId, label })),
      }
    },
    async fetchMainLastZ(posId) {
      // The same address as for events, but without a position; only the closing day is read from
      // the answer.
      return latestOf([textOf((await ask({ pos_id: posId }))?.main_last_z_booking_date)])
    },
  }
}
