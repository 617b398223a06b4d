/*
 * Answers the kitchen display's calls in two groups. The `kds:` calls go to the one service that
 * the till has, while the `db:kds:` pair reads and writes the kitchen list through the cloud
 * functions. Both ways of changing a status take an optional `seen`; on the `db:kds:` way it is
 * compared here, before the write.
 */
import { kdsList, kdsSetStatus } from '@zoltpos/cloud-sync/orders/kitchen-list'
import { logActivity } from '@zoltpos/local-db/activity'
import type { KdsConfig, TicketStatus } from '@zoltpos/pos-core/kitchen-display'
import { isAsSeen, type Seen } from '@zoltpos/pos-services/kds/seen'
import type { KdsAnswer } from '@zoltpos/pos-services/kds/service'
import { type CloudTicket, isTicketStatus } from '@zoltpos/pos-services/kds/ticket'
import type { Till } from '@zoltpos/till/till'
import { kdsService } from './service'

export const kdsChannels = (till: Till) => ({
  'kds:snapshot': () => kdsService(till).snapshot(),
  /** `seen`: what the cook had before him. */
  'kds:set-status': (ticketId: string, status: TicketStatus, seen?: Seen) =>
    setStatus(till, ticketId, status, seen),
  'kds:history': (hours?: number) => kdsService(till).history(Number(hours) || 24),
  'kds:reprint': (ticketId: string) => kdsService(till).reprint(String(ticketId ?? '')),
  'kds:config:get': () => kdsService(till).config(),
  'kds:config:save': (config: Partial<KdsConfig>) => kdsService(till).saveConfig(config),

  'db:kds:list': () => kdsList(till) as Promise<CloudTicket[]>,
  'db:kds:status': (ticketId: string, status: TicketStatus, seen?: Seen) =>
    bump(till, ticketId, status, seen),
})

/**
 * The arguments are `unknown` because the types of a channel bind nobody at run time. An empty id
 * or an unlisted status ends here as `bad_request`, before the service is asked.
 */
async function setStatus(till: Till, ticketId: unknown, status: unknown, seen?: Seen): Promise<KdsAnswer> {
  if (typeof ticketId !== 'string' || !ticketId || !isTicketStatus(status)) {
    return { ok: false, reason: 'bad_request' }
  }
  return kdsService(till).setStatus(ticketId, status, seen)
}

/** From the kitchen page of a till, which shows the other tills' tickets too. */
async function bump(till: Till, ticketId: string, status: TicketStatus, seen?: Seen): Promise<KdsAnswer> {
  // Only a strict `false` refuses the change; without `seen` nothing is compared.
  if (seen && (await isAsSeen(till, ticketId, seen)) === false) return { ok: false, reason: 'changed' }
  await kdsSetStatus(till, ticketId, status).catch(() => null)
  logActivity(till, {
    action: 'kds.status',
    entity: 'kds_ticket',
    entity_id: ticketId,
    details: { status },
  })
  return { ok: true }
}
