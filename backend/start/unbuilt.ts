import type { ChannelName } from '@zoltpos/pos-core/channel-table'
import type { Channels } from '../channels'
import type { Handler } from '../ipc/registry'
import type { Running } from './running'

/**
 * Channels whose owner isn't built. A question that a till without it can answer truthfully gets that answer;
 * whoever asks for the rest is told. The compiler keeps this list complete, and free of what is built.
 */
export function unbuiltChannels({ host }: Running): Record<string, Handler> {
  const later = null

  const channels: Record<Exclude<ChannelName, keyof Channels>, Handler | null> = {
    'designs:get': () => null,
    'rdp:decide': later,
    'rdp:dismiss-notice': later,
    'rdp:end-session': later,
    // Only the tablet's own host reports here, and the till starts none.
    'rdp:native-status': () => ({ ok: true }),
    'rdp:open-permission': () => ({ ok: false }),
    'rdp:revoke-grant': later,
    'rdp:set-enabled': later,
    'rdp:status': () => ({
      enabled: false,
      platform: host.platform,
      hostKind: host.platform === 'android' ? 'android' : 'embedded',
      online: false,
      requests: [],
      session: null,
      grant: { active: false, until: null, granted_by: null },
      host: { status: 'idle', detail: null, input: false },
      permissions: [],
      consentNotice: false,
    }),
    // For the window of a running session, which there is none of.
    'rdphost:init': () => null,
    'rdphost:inject': () => false,
    'rdphost:status': later,
    'receipt:email': later,
  }
  return Object.fromEntries(
    Object.entries(channels).map(([name, closed]) => [
      name,
      closed ??
        (() => {
          throw notBuilt(name)
        }),
    ]),
  )
}

const notBuilt = (name: string) => new Error(`not built: ${name}`)
