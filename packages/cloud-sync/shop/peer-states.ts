import { type Fields, fieldsOf, recordsOf } from '@zoltpos/pos-core/fields'
import type { Till } from '@zoltpos/till/till'

/** What the shop's tills last told the back office of tables and held tickets; null when it can't be asked. */
export async function peerStates(
  { cloud }: Pick<Till, 'cloud'>,
  timeoutMs: number,
): Promise<Fields[] | null> {
  const answer = await cloud.request({ path: '/api/pos/peers', timeoutMs })
  return answer.ok && answer.json ? (recordsOf(fieldsOf(answer.json).states) ?? []) : null
}
