import { WAITING_KINDS, type WaitingKind } from '@zoltpos/pos-core/waiting-kinds'

// What is unfinished is nothing that "Send now" could send: it needs a name, so that somebody looks for it.
const NAMED = [...WAITING_KINDS, 'unfinished'] as const

interface PendingKind {
  kind: WaitingKind | 'unfinished' | 'other'
  count: number
}

/** One line for each kind that still waits; what has no name of its own is added up in the last. */
export function pendingKinds(record: Record<string, unknown> | null | undefined): PendingKind[] {
  const lines: PendingKind[] = []
  let other = 0
  for (const [name, value] of Object.entries(record ?? {})) {
    const count = Number(value)
    if (name === 'total' || !(count > 0)) continue
    const kind = NAMED.find((known) => known === name)
    if (kind) lines.push({ kind, count })
    else other += count
  }
  return other > 0 ? [...lines, { kind: 'other', count: other }] : lines
}
