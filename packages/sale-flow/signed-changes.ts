import { salesAreSigned } from '@zoltpos/fiscal-engine/devices'
import { type Activity, logActivity } from '@zoltpos/local-db/activity'
import type { Db, Tx } from '@zoltpos/local-db/store'
import { storedJson } from '@zoltpos/local-db/stored-json'
import { messageOf } from '@zoltpos/pos-core/message-of'
import type { Till } from '@zoltpos/till/till'

/**
 * What a fiscal device signs besides sales. It signs before the record is written: a till that dies in between finds
 * here what it was doing, as it does for a sale.
 */
export interface SignedChange<Asked = unknown, Signed = unknown, Written = unknown> {
  kind: 'refund' | 'payment correction' | 'cash movement'
  /** Everything that it leaves behind, as a part of one transaction. */
  write(till: Till, tx: Tx, asked: Asked, signed: Signed): Written
  /** What the activity log keeps when the record could not be written; `signed` is missing when nobody knows. */
  trace(asked: Asked, signed?: Signed): Trace
}

type Trace = Activity & { details: object }

/** `id` names what is changed: of one thing, one change is under way at a time. */
export async function signThenWrite<Asked, Signed, Written, Refusal extends { ok: false }>(
  till: Till,
  change: SignedChange<Asked, Signed, Written>,
  { id, asked }: { id: string; asked: Asked },
  sign: () => Promise<{ ok: true; signed: Signed } | Refusal>,
): Promise<{ ok: true; signed: Signed; written: Written } | Refusal> {
  const { db, clock } = till
  const isKept = salesAreSigned(db)
  const kept = { kind: change.kind, id, asked: JSON.stringify(asked), written: null, at: clock.now() }
  if (isKept) db.write((tx) => keep(tx, { ...kept, signed: null }))
  const answer = await sign()
  if (!answer.ok) {
    db.write((tx) => forget(tx, kept))
    return answer
  }
  const { signed } = answer
  if (isKept) db.write((tx) => keep(tx, { ...kept, signed: JSON.stringify(signed) }))
  return { ok: true, signed, written: write(till, change, { asked, signed }, (tx) => forget(tx, kept)) }
}

/** Writes what was signed, and in the same transaction what is to remain of it here. */
function write<Asked, Signed, Written>(
  till: Till,
  change: SignedChange<Asked, Signed, Written>,
  { asked, signed }: { asked: Asked; signed: Signed },
  settle: (tx: Tx, written: Written) => void,
): Written {
  try {
    return till.db.write((tx) => {
      const written = change.write(till, tx, asked, signed)
      settle(tx, written)
      return written
    })
  } catch (error) {
    report(till, change.trace(asked, signed), messageOf(error))
    throw error
  }
}

const report = (till: Till, trace: Trace, error: string) =>
  logActivity(till, { ...trace, details: { ...trace.details, error } })

/** How long somebody whose till died may still ask again for what it finished at its next start. */
const ASKED_AGAIN_MS = 10 * 60_000

/**
 * What a device had signed for this id when something went wrong; written now, if it wasn't yet. Whoever asks for the
 * same again gets it as the answer, and the device isn't asked a second time.
 */
export function lateChange<Asked, Signed, Written>(
  till: Till,
  change: SignedChange<Asked, Signed, Written>,
  id: string,
): { asked: Asked; signed: Signed; written: Written } | null {
  const kept = keptChanges(till.db).find((each) => each.kind === change.kind && each.id === id && each.signed)
  if (!kept) return null
  const asked = storedJson(kept.asked) as Asked
  const signed = storedJson(kept.signed) as Signed
  if (kept.written === null) {
    return { asked, signed, written: write(till, change, { asked, signed }, (tx) => forget(tx, kept)) }
  }
  till.db.write((tx) => forget(tx, kept))
  const isRecent = till.clock.now() - kept.at < ASKED_AGAIN_MS
  return isRecent ? { asked, signed, written: storedJson(kept.written) as Written } : null
}

/** For the start of the till. Where nobody knows whether the device signed, the activity log says so. */
export function finishChanges(till: Till, changes: Record<SignedChange['kind'], SignedChange>) {
  const at = till.clock.now()
  for (const kept of keptChanges(till.db)) {
    if (kept.written !== null) continue
    const change = changes[kept.kind]
    const asked = storedJson(kept.asked)
    if (kept.signed === null) {
      report(till, change.trace(asked), 'interrupted while signing')
      till.db.write((tx) => forget(tx, kept))
      continue
    }
    try {
      write(till, change, { asked, signed: storedJson(kept.signed) }, (tx, written) =>
        keep(tx, { ...kept, written: JSON.stringify(written ?? null), at }),
      )
    } catch (error) {
      // Kept for the next start.
      till.log.error(`[fiscal] signed ${kept.kind} without record:`, error)
    }
  }
}

interface KeptRow {
  kind: SignedChange['kind']
  id: string
  asked: string
  /** Null while nobody knows whether the device signed. */
  signed: string | null
  /** What came of it, when the next start wrote it. */
  written: string | null
  /** Milliseconds since the epoch. */
  at: number
}

const keep = (tx: Tx, { kind, id, asked, signed, written, at }: KeptRow) =>
  tx
    .prepare(
      'INSERT OR REPLACE INTO signed_changes (kind, id, asked, signed, written, at) VALUES (?, ?, ?, ?, ?, ?)',
    )
    .run(kind, id, asked, signed, written, at)

const keptChanges = (db: Db): KeptRow[] =>
  db.prepare<KeptRow>('SELECT * FROM signed_changes ORDER BY at, rowid').all()

/** The record of a signed refund could not be written yet; the next start tries again. */
export const refundWaits = (db: Db, eventId: string): boolean =>
  keptChanges(db).some(({ kind, signed }) => kind === 'refund' && signed?.includes(eventId))

const forget = (tx: Tx, { kind, id }: Pick<KeptRow, 'kind' | 'id'>) =>
  tx.prepare('DELETE FROM signed_changes WHERE kind = ? AND id = ?').run(kind, id)
