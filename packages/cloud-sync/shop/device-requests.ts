import { fieldsOf, itemsOf, textOf } from '@zoltpos/pos-core/fields'
import type { Till } from '@zoltpos/till/till'
import { changesBegin, changesGate, changesInvalidate } from '../line/changes'

// What the back office asks of a till's devices. It never calls the till: the till asks whether there is something.

const LIMIT_MS = 8_000

export interface SystemPrinter {
  name: string
  displayName: string
  description: string
  status: number
  isDefault: boolean
}

/** Somebody in the back office waits for the list of this machine's printers. */
export async function fetchPrinterScans(till: Pick<Till, 'db' | 'clock' | 'cloud'>): Promise<string[]> {
  if (!till.cloud.token() || !changesGate(till, 'printer_scans')) return []
  const fetched = changesBegin(till, 'printer_scans')
  const answer = await till.cloud.request({ path: '/api/pos/printer/scans/pending', timeoutMs: LIMIT_MS })
  const { ok, scans } = fieldsOf(answer.json)
  if (!answer.ok) return []
  if (ok !== false) fetched()
  const asked = itemsOf(scans) ?? []
  if (asked.length > 0) changesInvalidate(till, 'printer_scans')
  return asked.map(({ id }) => textOf(id))
}

export async function resolvePrinterScan(
  { cloud }: Pick<Till, 'cloud'>,
  id: string,
  printers: SystemPrinter[],
) {
  await cloud.request({
    method: 'POST',
    path: `/api/pos/printer/scans/${encodeURIComponent(id)}/resolve`,
    body: { printers },
    timeoutMs: LIMIT_MS,
  })
}

/** For customer displays that show the till through the back office. */
export async function pushDisplayState({ cloud }: Pick<Till, 'cloud'>, state: unknown) {
  const { ok } = await cloud.request({
    method: 'POST',
    path: '/api/pos/display/push',
    body: { state },
    timeoutMs: LIMIT_MS,
  })
  return { ok }
}
