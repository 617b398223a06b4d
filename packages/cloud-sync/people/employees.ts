/*
 * Fetches the staff list from the back office and brings the local `staff` table and two settings
 * into line with it. `ensureEmployeesFresh` throttles `syncEmployees` and decides how long a
 * caller waits; `takeEmployees` does all its writing in the one transaction that `writeAnswer`
 * opens.
 */
import { writeSetting } from '@zoltpos/local-db/settings'
import type { Tx } from '@zoltpos/local-db/store'
import { type Fields, fieldsOf, isRecord, itemsOf, textOf } from '@zoltpos/pos-core/fields'
import { within } from '@zoltpos/runtime/within'
import type { Till } from '@zoltpos/till/till'
import { PATIENCE_MS } from '../line/online-flag'
import { asking, writeAnswer } from '../line/question'
import { NO_PIN, writeStaff } from './snapshot-people'

/** Before staff is listed or checked. Where staff is known, a dead line doesn't keep a cashier from signing in. */
export async function ensureEmployeesFresh(till: Till): Promise<boolean> {
  const fresh = till.cloud.throttled('employees', () => syncEmployees(till))
  // With an empty table nobody could sign in, so the caller waits for the sync however long it
  // takes.
  if (!till.db.prepare('SELECT 1 FROM staff LIMIT 1').get()) return fresh
  // Only a wait that ran out falls back to `online()`; a sync that failed in time stays false.
  return (await within(till.clock, PATIENCE_MS, fresh)) ?? till.cloud.online()
}

export const syncEmployees = (till: Till): Promise<boolean> =>
  asking(till, async (question) => {
    const answer = await till.cloud.request({ path: '/api/pos/employees', timeoutMs: 5_000 })
    const { ok, ...sent } = fieldsOf(answer.json)
    const staff = itemsOf(sent.employees)
    if (!answer.ok || ok !== true || !staff) return false
    // `takeEmployees` returns undefined, which counts as written; null means that the answer
    // wasn't taken.
    return writeAnswer(till, question, (tx) => takeEmployees(till, tx, staff, sent)) !== null
  })

function takeEmployees(till: Till, tx: Tx, staff: Fields[], { supervisor_actions, cancellation }: Fields) {
  if (Array.isArray(supervisor_actions)) writeSetting(tx, 'supervisor.actions', supervisor_actions)
  if (isRecord(cancellation)) writeSetting(tx, 'cancellation.config', cancellation)
  for (const item of staff) {
    tx.attempt(() => writeStaff(till, tx, item, { color: item.color, hash: textOf(item.pin_hash) || NO_PIN }))
  }
  // Without this, an empty list would deactivate everybody who came from the back office.
  if (staff.length === 0) return
  // Who was made on the till itself has another kind of hash and stays.
  const listed = new Set(staff.map(({ id }) => textOf(id)))
  // The placeholder is asked for by itself, as it doesn't begin with `$2`.
  const fromCloud = tx
    .prepare<{ id: string }>(
      "SELECT id FROM staff WHERE active = 1 AND (pin_hash LIKE '$2%' OR pin_hash = ?)",
    )
    .all(NO_PIN)
  for (const { id } of fromCloud) {
    if (!listed.has(id)) tx.prepare('UPDATE staff SET active = 0 WHERE id = ?').run(id)
  }
}
