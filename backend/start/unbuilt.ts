import type { ChannelName } from '@zoltpos/pos-core/channel-table'
import type { Channels } from '../channels'
import type { Handler } from '../ipc/registry'
import type { Running } from './running'

/**
 * Channels whose owner isn't built. A question that a till without it can answer truthfully gets that answer;
 * whoever asks for the rest is told. The compiler keeps this list complete, and free of what is built.
 */
export function unbuiltChannels({ settings, host }: Running): Record<string, Handler> {
  const later = null
  const setting = (key: string) => settings.text(key)
  const isWindows = host.platform === 'win32'

  const channels: Record<Exclude<ChannelName, keyof Channels>, Handler | null> = {
    // No other till is known before the local network's service is there.
    'bridge:push': () => ({ data: 0, app: 0, total: 0 }),
    'designs:get': () => null,
    'fdm:certs:import': later,
    'fdm:export': later,
    'fdm:journal': later,
    'fdm:profile:claim': later,
    'fdm:reports': later,
    'fdm:test': later,
    'opos:detect': isWindows ? later : () => ({}),
    'opos:exec': isWindows
      ? later
      : () => ({ ok: false, message: 'OPOS disponible uniquement sous Windows' }),
    'payterm:pay': () => {
      if (settings.flag('payterm.enabled')) throw notBuilt('payterm:pay')
      return { ok: false, message: 'Module terminal de paiement désactivé' }
    },
    'phone:lan-candidates': () => ({ candidates: [], current: settings.get('server.lan_ip') }),
    'phone:list-devices': later,
    'phone:resolve-device': later,
    'phone:start-pairing': later,
    'phone:stop-pairing': () => undefined,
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
    'viva:abort': () => false,
    'viva:config:get': () => ({
      host: setting('viva.host'),
      port: setting('viva.port'),
      localHost: setting('viva.local_host'),
      localPort: setting('viva.local_port'),
    }),
    'viva:config:set': later,
    'viva:pay': () => {
      if (settings.flag('viva.enabled')) throw notBuilt('viva:pay')
      return { ok: false, code: 'NOT_CONFIGURED' }
    },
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
