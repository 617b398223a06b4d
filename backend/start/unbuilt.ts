import type { ChannelName } from '@zoltpos/pos-core/channel-table'
import type { Channels } from '../channels'
import type { Handler } from '../ipc/registry'

const later = null

/**
 * Channels whose owner isn't built. A question that a till without it can answer truthfully gets that answer;
 * whoever asks for the rest is told. The compiler keeps this list complete, and free of what is built.
 */
const unbuilt: Record<Exclude<ChannelName, keyof Channels>, Handler | null> = {
  'bridge:get-mode': () => 'ask',
  'bridge:push': later,
  'bridge:set-mode': later,
  'designs:get': () => null,
  'display:cloud-push': later,
  'fdm:certs:import': later,
  'fdm:config:get': () => null,
  'fdm:config:set': later,
  'fdm:establishment-report': later,
  'fdm:export': later,
  'fdm:journal': later,
  'fdm:profile:claim': later,
  'fdm:reports': later,
  'fdm:test': later,
  'opos:detect': later,
  'opos:exec': later,
  'payterm:pay': later,
  'peer:kds': () => [],
  'peer:kds-bump': later,
  'phone:lan-candidates': () => ({ candidates: [], current: null }),
  'phone:list-devices': later,
  'phone:resolve-device': later,
  'phone:start-pairing': later,
  'phone:stop-pairing': later,
  'rdp:decide': later,
  'rdp:dismiss-notice': later,
  'rdp:end-session': later,
  'rdp:native-status': later,
  'rdp:open-permission': later,
  'rdp:revoke-grant': later,
  'rdp:set-enabled': later,
  'rdp:status': () => null,
  'rdphost:init': later,
  'rdphost:inject': later,
  'rdphost:status': later,
  'receipt:email': later,
  'rt:test': later,
  'update:check': later,
  'update:config:get': later,
  'update:config:set': later,
  'update:get-version': later,
  'update:install-now': later,
  'update:progress': () => ({ phase: 'idle' }),
  'update:splash-labels': () => ({ ok: false }),
  'viva:abort': later,
  'viva:config:get': later,
  'viva:config:set': later,
  'viva:pay': later,
}

export const unbuiltChannels = (): Record<string, Handler> =>
  Object.fromEntries(
    Object.entries(unbuilt).map(([name, closed]) => [
      name,
      closed ??
        (() => {
          throw new Error(`not built: ${name}`)
        }),
    ]),
  )
