/*
 * Keeps one row per key in `pin_attempts` and works out from it whether a PIN may be tried now.
 * `pinGate` only reads; `pinFailure` and `pinSuccess` write through the transaction they are
 * given. The gate has to be asked first, because `pinFailure` counts without looking at a wait
 * that is still running.
 */
import type { Db, Tx } from '@zoltpos/local-db/store'
import { msLeft } from '@zoltpos/pos-core/age'

// Wrong PINs are slowed down and then locked, per member of staff or per unknown code. Kept in the database, so a
// restart forgives nothing.

/** Until the next try, after the first to the fourth wrong PIN. */
const WAIT_MS = [0, 1000, 2000, 4000, 8000]
const LOCK_MS = 300_000

interface Attempts {
  failures: number
  next_try_at: number
  locked_until: number
}

type PinGate = { allowed: true } | { allowed: false; locked: boolean; retryAfterMs: number }

const attemptsOf = (db: Db, key: string) =>
  db.prepare<Attempts>('SELECT failures, next_try_at, locked_until FROM pin_attempts WHERE key = ?').get(key)

const lockLeft = ({ locked_until }: Attempts, now: number) => msLeft(locked_until, LOCK_MS, now)

export function pinGate(db: Db, key: string, now: number): PinGate {
  const attempts = attemptsOf(db, key)
  if (!attempts) return { allowed: true }
  const lockedMs = lockLeft(attempts, now)
  if (lockedMs > 0) return { allowed: false, locked: true, retryAfterMs: lockedMs }
  // The 8000 ms given here is the longest wait that `afterFailure` sets, whatever the row's count
  // is.
  const waitMs = msLeft(attempts.next_try_at, WAIT_MS.at(-1)!, now)
  if (waitMs > 0) return { allowed: false, locked: false, retryAfterMs: waitMs }
  return { allowed: true }
}

/**
 * With four failures counted, the next makes 5; `WAIT_MS[5]` is undefined, and that is what turns
 * a wait into a lock until now + 300000. The count restarts at 0 there, so the first wrong PIN
 * after the lock waits 1000 ms again.
 */
function afterFailure(attempts: Attempts | undefined, now: number): Attempts {
  const failures = (attempts && lockLeft(attempts, now) === 0 ? attempts.failures : 0) + 1
  const wait = WAIT_MS[failures]
  if (wait === undefined) return { failures: 0, next_try_at: 0, locked_until: now + LOCK_MS }
  return { failures, next_try_at: now + wait, locked_until: 0 }
}

export function pinFailure(tx: Tx, key: string, now: number) {
  const { failures, next_try_at, locked_until } = afterFailure(attemptsOf(tx, key), now)
  tx.prepare(
    `INSERT INTO pin_attempts (key, failures, next_try_at, locked_until) VALUES (?, ?, ?, ?)
     ON CONFLICT(key) DO UPDATE SET failures = excluded.failures, next_try_at = excluded.next_try_at,
       locked_until = excluded.locked_until`,
  ).run(key, failures, next_try_at, locked_until)
}

export const pinSuccess = (tx: Tx, key: string) =>
  tx.prepare('DELETE FROM pin_attempts WHERE key = ?').run(key)
