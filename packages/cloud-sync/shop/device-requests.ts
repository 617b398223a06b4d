import { createHash } from 'node:crypto'
import { fieldsOf, itemsOf, textOf } from '@zoltpos/pos-core/fields'
import { perTill } from '@zoltpos/runtime/memory'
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

const PICTURES = ['logo_base64', 'idle_media_base64', 'idle_gallery']

/** Picture → what the back office was sent last, and whether it has it. */
const picturesThere = perTill(() => new Map<string, { digest: string; confirmed: boolean }>())

/**
 * For customer displays that show the till through the back office. It lays each part over what it has, so a picture goes
 * out once: a gallery has megabytes.
 */
export async function pushDisplayState(till: Pick<Till, 'db' | 'cloud'>, state: unknown) {
  const there = picturesThere(till)
  const news = { ...fieldsOf(state) }
  const sent: { confirmed: boolean }[] = []
  for (const name of PICTURES.filter((name) => name in news)) {
    if (!news[name]) {
      there.delete(name)
      continue
    }
    // Another shop's back office has none of them.
    const digest = digestOf([till.cloud.token(), news[name]])
    const last = there.get(name)
    if (last?.confirmed && last.digest === digest) {
      delete news[name]
      continue
    }
    const picture = { digest, confirmed: false }
    there.set(name, picture)
    sent.push(picture)
  }
  const { ok } = await till.cloud.request({
    method: 'POST',
    path: '/api/pos/display/push',
    body: { state: news },
    timeoutMs: LIMIT_MS,
  })
  if (ok) for (const picture of sent) picture.confirmed = true
  return { ok }
}

const digestOf = (value: unknown) => createHash('sha1').update(JSON.stringify(value)).digest('base64')
