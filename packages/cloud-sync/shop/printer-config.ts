import { asText, readSetting, writeSetting } from '@zoltpos/local-db/settings'
import { fieldsOf, isRecord } from '@zoltpos/pos-core/fields'
import type { Till } from '@zoltpos/till/till'
import { asking, writeAnswer } from '../line/question'

const LIMIT_MS = 10_000
const CONFIG = 'printer.config'

/** Takes the till's printer from the back office, when somebody chose another one there and nobody one here since. */
export async function pullPrinterConfig({ db, cloud }: Pick<Till, 'db' | 'cloud'>): Promise<boolean> {
  if (!cloud.token()) return false
  return asking({ db }, async (question) => {
    const answer = await cloud.request({ path: '/api/pos/printer-config', timeoutMs: LIMIT_MS })
    const { config } = fieldsOf(answer.json)
    if (!answer.ok || !isRecord(config) || asText(config) === readSetting(db, CONFIG)) return false
    const written = writeAnswer({ db }, question, (tx) => writeSetting(tx, CONFIG, config), { whole: true })
    return written !== null
  })
}
