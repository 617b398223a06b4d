/*
 * Maps the names that the interface may call to the remote assistance of this device and to the
 * host that films its screen. The three `rdphost:` entries take the caller from the registry and
 * not from an argument, so that the screen host can tell its own page from another window.
 */
import type { Registry } from '../ipc/registry'
import type { Running } from '../start/running'

type Parts = Pick<Running, 'assistance' | 'screenHost' | 'openPermission'> & {
  registry: Pick<Registry, 'caller'>
}

export const assistanceChannels = ({ assistance, screenHost, openPermission, registry }: Parts) => ({
  'rdp:status': () => assistance.state(),
  'rdp:set-enabled': (on: boolean) => assistance.setEnabled(Boolean(on)),
  'rdp:dismiss-notice': () => assistance.dismissNotice(),
  'rdp:decide': assistance.decide,
  'rdp:end-session': assistance.endSession,
  'rdp:revoke-grant': assistance.revokeGrant,
  'rdp:open-permission': openPermission,
  'rdp:native-status': assistance.nativeStatus,
  // For the page that films the screen, and nobody else.
  'rdphost:init': () => screenHost.init(registry.caller(), assistance.session),
  'rdphost:inject': (event: unknown) => screenHost.inject(registry.caller(), event),
  'rdphost:status': (news: unknown) => screenHost.status(registry.caller(), news),
})
