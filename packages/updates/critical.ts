import { fieldsOf, textOf } from '@zoltpos/pos-core/fields'
import type { Till } from '@zoltpos/till/till'

/** Asks the back office for the lowest version that it still accepts. */
export async function pollCriticalVersion({ cloud, settings }: Pick<Till, 'cloud' | 'settings'>) {
  const answer = await cloud.request({ path: '/api/pos/update/critical', background: true })
  const { ok, critical_version } = fieldsOf(answer.json)
  if (answer.ok && ok === true) settings.set('update.critical_version', textOf(critical_version))
}
