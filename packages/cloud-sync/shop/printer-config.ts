import { fieldsOf, isRecord } from '@zoltpos/pos-core/fields'
import type { Till } from '@zoltpos/till/till'

const LIMIT_MS = 10_000

/** Takes the till's printer from the back office, when somebody chose another one there. */
export async function pullPrinterConfig({
  cloud,
  settings,
}: Pick<Till, 'cloud' | 'settings'>): Promise<boolean> {
  if (!cloud.token()) return false
  const answer = await cloud.request({ path: '/api/pos/printer-config', timeoutMs: LIMIT_MS })
  const { config } = fieldsOf(answer.json)
  if (!answer.ok || !isRecord(config)) return false
  const text = JSON.stringify(config)
  if (text === settings.get('printer.config')) return false
  settings.set('printer.config', text)
  return true
}
