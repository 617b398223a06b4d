import { fieldsOf } from '@zoltpos/pos-core/fields'
import type { Till } from '@zoltpos/till/till'

// A member of staff finds their language and look on every till.

/** Nobody waits for it, and a lost one is sent again with the next change. */
export function pushEmployeePrefs(
  { cloud, log }: Pick<Till, 'cloud' | 'log'>,
  employeeId: string,
  prefs: unknown,
) {
  if (!cloud.token() || !employeeId) return
  cloud
    .request({
      method: 'POST',
      path: '/api/pos/employee-prefs',
      body: { employee_id: employeeId, prefs },
      background: true,
    })
    .catch((error) => log.warn('[cloud] employee prefs:', error))
}

export async function pullEmployeePrefs(
  { cloud }: Pick<Till, 'cloud'>,
  employeeId: string,
): Promise<unknown> {
  if (!cloud.token() || !employeeId) return null
  const query = new URLSearchParams({ employee_id: employeeId })
  const answer = await cloud.request({ path: `/api/pos/employee-prefs?${query}` })
  return answer.ok ? (fieldsOf(answer.json).prefs ?? null) : null
}
