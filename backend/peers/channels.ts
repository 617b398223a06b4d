import type { Lan } from '@zoltpos/lan/lan'
import type { Till } from '@zoltpos/till/till'
import { bumpPeerTickets, peerTickets } from './kitchen'
import { networkSummary } from './network-summary'

const BRIDGE_MODES = ['ask', 'always', 'never']

export const peerChannels = (till: Till, lan: Lan) => ({
  'net:info': () => networkSummary(till, lan),
  'peer:kds': () => peerTickets(till),
  'peer:kds-bump': (url: string, itemIds: string[], status: string) =>
    bumpPeerTickets(till, url, itemIds, status),
  'bridge:get-mode': () => till.settings.text('bridge.mode') || 'ask',
  'bridge:set-mode': (mode: string) => {
    if (BRIDGE_MODES.includes(mode)) till.settings.set('bridge.mode', mode)
    return { ok: true } as const
  },
})
