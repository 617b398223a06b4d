import { textOf } from '@zoltpos/pos-core/fields'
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
  const found: PeerTicket[] = []
  await Promise.all(
    peers.list().map(async ({ url }) => {
      const { pos_name, tickets } = (await peers.ask(`${url}/peer/kds`, { timeoutMs: READ_MS })) ?? {}
      if (!Array.isArray(tickets)) return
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
  items?: unknown[],
): Promise<{ ok: boolean; reason?: string }> {
  const body = { item_ids: itemIds, status, items }
  const answer = await peers.ask(`${url}/peer/kds/bump`, { body, timeoutMs: BUMP_MS })
  return answer?.ok === false ? { ok: false, reason: textOf(answer.reason) } : { ok: answer !== null }
}
