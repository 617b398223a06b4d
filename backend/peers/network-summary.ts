import type { Lan } from '@zoltpos/lan/lan'
import type { Till } from '@zoltpos/till/till'

/** How this till reaches the back office and the shop's other tills. */
export const networkSummary = ({ settings, cloud, peers }: Till, lan: Lan) => ({
  online: cloud.online(),
  onBackup: cloud.onBackup(),
  cloudBase: cloud.base(),
  lastSync: settings.get('cloud.last_sync_at'),
  companyId: settings.get('cloud.company_id'),
  hasPosToken: cloud.token() !== null,
  serverBaseUrl: lan.baseUrl(),
  bridgeMode: settings.text('bridge.mode') || 'ask',
  relayPeer: lan.relay.peerBase(),
  lanPeers: peers.list(),
  outdatedPeers: [] as unknown[],
})
