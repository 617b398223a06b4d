import type { Db, Tx } from '@zoltpos/local-db/store'
import type { Slip, Told } from './slips'

// Dishes whose ticket never came out: until it is sent again, no cook has read of them.

export function noteUnprinted(tx: Tx, lineIds: readonly string[]) {
  tx.prepare("DELETE FROM kitchen_unprinted WHERE at < datetime('now', '-7 days')").run()
  const note = tx.prepare('INSERT OR IGNORE INTO kitchen_unprinted (line_id) VALUES (?)')
  for (const id of lineIds) note.run(id)
}

export const notePrinted = (tx: Tx, lineIds: readonly string[]) =>
  tx
    .prepare('DELETE FROM kitchen_unprinted WHERE line_id IN (SELECT value FROM json_each(?))')
    .run(JSON.stringify(lineIds))

/** Who never read of a dish hears nothing of its end, and of its change all that there is to know. */
export function asFarAsRead(db: Db, slips: readonly Slip[]): Slip[] {
  const isUnread = ({ dish, was = dish }: Told) =>
    db.prepare('SELECT 1 FROM kitchen_unprinted WHERE line_id = ?').get(was.line) !== undefined
  return slips.flatMap((slip): Slip[] => {
    const { station, kind, dishes } = slip
    const unread = kind === 'gone' || kind === 'change' ? dishes.filter(isUnread) : []
    if (!unread.length) return [slip]
    const read = dishes.filter((told) => !unread.includes(told))
    return [
      ...(read.length ? [{ station, kind, dishes: read }] : []),
      ...(kind === 'change'
        ? [{ station, kind: 'again', dishes: unread.map(({ dish }) => ({ dish })) } as const]
        : []),
    ]
  })
}
