/*
 * Gathers a snapshot of the till's connections from its settings, cloud, peers and LAN. The scan
 * for outdated peers is the one part waited for; if it fails, its list is empty and the rest still
 * arrives.
 */
import type { BridgeTill } from '@zoltpos/lan/bridge/memory'
import { scanOutdatedPeers } from '@zoltpos/lan/bridge/push'

/** How this till reaches the back office and the shop's other tills. */
export async function networkSummary(till: BridgeTill) {
  const { settings, cloud, peers, lan } = till
  return {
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
    outdatedPeers: await scanOutdatedPeers(till).catch(() => []),
  }
}
