import { createAssistance, nativeHost } from '@zoltpos/remote-assistance/assistance'
import { migrateRdpConsent } from '@zoltpos/remote-assistance/consent'
import { clearRdpPosToken, killServer, retireLegacyRdpServer } from '@zoltpos/remote-assistance/legacy-server'
import { systemSettingsUrl } from '@zoltpos/remote-assistance/permissions'
import type { Till } from '@zoltpos/till/till'
import type { Boot, Running } from '../start/running'
import { desktopScreenHost } from './screen-host'

type Parts = Pick<Till, 'settings' | 'cloud' | 'clock' | 'events' | 'log'>

/** Remote assistance of this device, not started yet. */
export function buildAssistance(parts: Parts, { host, run, guestPage }: Boot) {
  const { platform } = host
  const screenHost = desktopScreenHost({
    host,
    guestPage,
    beforeHost: () => retireLegacyRdpServer(run, platform),
  })
  return {
    screenHost,
    assistance: createAssistance(parts, {
      platform,
      host: platform === 'android' ? nativeHost(parts) : screenHost,
    }),
    /** Only macOS has such pages; on others there is nothing to allow. */
    async openPermission(kind: string) {
      if (platform !== 'darwin' || (kind !== 'screen' && kind !== 'accessibility')) return { ok: false }
      if ((await run('open', [systemSettingsUrl(kind)])) === null) throw new Error('settings_not_opened')
      return { ok: true }
    },
  }
}

/** Nobody waits for the old server to be gone; the answer itself is there when this returns. */
export function bringConsentOver(till: Running) {
  const { refused } = migrateRdpConsent(till)
  if (refused && till.host.platform === 'win32')
    void killServer(till.run).then(() => clearRdpPosToken(till.run))
}

export function startAssistance({ assistance, host, run }: Running) {
  void retireLegacyRdpServer(run, host.platform)
  host.beforeQuit(assistance.stop)
  assistance.start()
}
