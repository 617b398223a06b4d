import type { KdsConfig } from '@zoltpos/pos-services/kds/config'
import type { KdsAnswer, KdsService } from '@zoltpos/pos-services/kds/service'
import type { KdsStatus, KdsTicket } from '@zoltpos/pos-services/kds/ticket'
import type { Till } from '@zoltpos/till/till'

export const kdsChannels = (_till: Till, kds: KdsService) => ({
  'kds:snapshot': () => kds.snapshot(),
  'kds:set-status': (_ticketId: string, _status: KdsStatus): Promise<KdsAnswer> => {
    throw new Error('not built: kds:set-status')
  },
  'kds:history': (hours?: number) => kds.history(Number(hours) || 24),
  'kds:reprint': (ticketId: string) => kds.reprint(String(ticketId ?? '')),
  'kds:config:get': () => kds.config(),
  'kds:config:save': (config: Partial<KdsConfig>) => kds.saveConfig(config),

  'db:kds:list': (): Promise<KdsTicket[]> => {
    throw new Error('not built: db:kds:list')
  },
  'db:kds:status': (_ticketId: string, _status: KdsStatus): { ok: true } => {
    throw new Error('not built: db:kds:status')
  },
})
