import { fieldsOf, isRecord } from '@zoltpos/pos-core/fields'
import type { Till } from '@zoltpos/till/till'

/** What the back office has for this till: its fiscal profile, or several to choose from. */
interface PosProfileAnswer {
  status: string
  profile: Record<string, unknown> | null
  choices: unknown[]
}

/** Null when the back office could not be asked. */
export async function fetchPosProfile({ cloud }: Pick<Till, 'cloud'>): Promise<PosProfileAnswer | null> {
  if (!cloud.token()) return null
  const answer = await cloud.request({ path: '/api/pos/profile', timeoutMs: 10_000 })
  const { ok, status, profile, choices } = fieldsOf(answer.json)
  if (!answer.ok || ok !== true) return null
  return {
    status: String(status ?? ''),
    profile: isRecord(profile) ? profile : null,
    choices: Array.isArray(choices) ? choices : [],
  }
}
