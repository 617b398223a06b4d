/*
 * Takes a snapshot of the till's cloud, settings and peers as one plain object, telling whether a
 * token exists without handing out the token itself.
 */
import type { Till } from '@zoltpos/till/till'

export const networkSummary = ({ settings, cloud, peers }: Till) => ({
  online: cloud.online(),
  onBackup: cloud.onBackup(),
  cloudBase: cloud.base(),
  lastSync: settings.get('cloud.last_sync_at'),
  companyId: settings.get('cloud.company_id'),
  hasPosToken: cloud.token() !== null,
  serverBaseUrl: peers.urls()[0] ?? '',
  bridgeMode: settings.text('bridge.mode', 'ask'),
  relayPeer: null as string | null,
  lanPeers: peers.list(),
  outdatedPeers: [] as unknown[],
})
