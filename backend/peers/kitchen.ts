import { storedRecord } from '@zoltpos/local-db/stored-json'
import type { Till } from '@zoltpos/till/till'

/** A ticket of another till's kitchen list, with where it came from. */
interface PeerTicket {
  [member: string]: unknown
  source: unknown
  _peerUrl: string
}

const READ_MS = 1500
const BUMP_MS = 3000

/** The kitchen tickets of the tills around, in the order in which they answered. */
export async function peerTickets({ peers }: Pick<Till, 'peers'>): Promise<PeerTicket[]> {
  const scope = peers.scope()
  const found: PeerTicket[] = []
  await Promise.all(
    peers.list().map(async ({ url }) => {
      const path = `/peer/kds?company_id=${encodeURIComponent(scope)}`
      const { ok, verified, text } = await peers.fetch(url + path, { timeoutMs: READ_MS })
      if (!ok || !verified) return
      const { company_id, pos_name, tickets } = storedRecord(text) ?? {}
      if (company_id !== scope || !Array.isArray(tickets)) return
      for (const ticket of tickets)
        found.push({ ...ticket, _peerUrl: url, source: pos_name || ticket.table_name })
    }),
  )
  return found
}

export async function bumpPeerTickets(
  { peers }: Pick<Till, 'peers'>,
  url: string,
  itemIds: string[],
  status: string,
): Promise<{ ok: boolean }> {
  const body = JSON.stringify({ item_ids: itemIds, status, company_id: peers.scope() })
  const { ok, verified } = await peers.fetch(`${url}/peer/kds/bump`, {
    method: 'POST',
    body,
    timeoutMs: BUMP_MS,
  })
  return { ok: ok && verified }
}
