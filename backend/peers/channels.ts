/*
 * Maps channel names to what this till does with the tills around it: the state of the network,
 * their tables and kitchen tickets, and the bridge. Nothing is kept here; the bridge mode lives in
 * the settings.
 */
import type { BridgeTill } from '@zoltpos/lan/bridge/memory'
import { pushToPeers } from '@zoltpos/lan/bridge/push'
import { tablesForPage } from '@zoltpos/lan/peers/office-tables'
import { jobRuns, readDeviceMode } from '../start/jobs'
import { bumpPeerTickets, peerTickets } from './kitchen'
import { networkSummary } from './network-summary'

const BRIDGE_MODES = ['ask', 'always', 'never']

export const peerChannels = (till: BridgeTill) => ({
  'net:info': () => networkSummary(till),
  // A kitchen display serves no tables.
  'peer:tables': () => (jobRuns('peerSync', readDeviceMode(till.settings)) ? tablesForPage(till) : []),
  'peer:kds': () => peerTickets(till),
  /** `items`: what the cook read of them. */
  'peer:kds-bump': (url: string, itemIds: string[], status: string, items?: unknown[]) =>
    bumpPeerTickets(till, url, itemIds, status, items),
  'bridge:push': (peers?: { url: string }[] | null) => pushToPeers(till, peers),
  'bridge:get-mode': () => till.settings.text('bridge.mode') || 'ask',
  'bridge:set-mode': (mode: string) => {
    // A mode that isn't in the list leaves the stored one as it is, with the same answer.
    if (BRIDGE_MODES.includes(mode)) till.settings.set('bridge.mode', mode)
    return { ok: true } as const
  },
})
