import { storedRecord } from '@zoltpos/local-db/stored-json'
import type { Till } from '@zoltpos/till/till'

/** Whether another till of the shop shows the table occupied. A till that doesn't answer counts as not. */
export async function peerHoldsTable(till: Till, tableId: string): Promise<boolean> {
  const asked = await Promise.all(till.peers.list().map(({ url }) => tillHoldsTable(till, url, tableId)))
  return asked.includes(true) || cloudHoldsTable(till, tableId)
}

async function tillHoldsTable({ peers }: Till, url: string, tableId: string): Promise<boolean> {
  const own = peers.scope()
  try {
    const answer = await peers.fetch(`${url}/peer/state?company_id=${encodeURIComponent(own)}`, {
      timeoutMs: 1500,
    })
    if (!answer.ok || !answer.verified) return false
    const state = storedRecord(answer.text)
    if (String(state?.company_id ?? '').trim() !== own) return false
    return entries(state?.tables).some((table) => table?.id === tableId)
  } catch {
    return false
  }
}

async function cloudHoldsTable({ cloud }: Till, tableId: string): Promise<boolean> {
  if (!cloud.token()) return false
  const answer = await cloud.request({ path: '/api/pos/peers', timeoutMs: 3000 })
  const states = answer.ok ? entries((answer.json as { states?: unknown } | null)?.states) : []
  return states.some(
    (state) =>
      state?.entity_type === 'table' && state.entity_id === tableId && state.payload?.occupied === true,
  )
}

interface Entry {
  id?: unknown
  entity_type?: unknown
  entity_id?: unknown
  payload?: { occupied?: unknown } | null
}

const entries = (list: unknown): (Entry | null)[] => (Array.isArray(list) ? list : [])
