import type { Settings } from '@zoltpos/local-db/settings'
import type { CustomerDisplayState } from '@zoltpos/pos-core/customer-display'
import { settingOn } from '@zoltpos/pos-core/setting-switch'
import type { Clock } from '@zoltpos/runtime/clock'
import type { Log } from '@zoltpos/runtime/log'
import type { Events } from '@zoltpos/till/events'
import type { Host, HostWindow } from '../shell/host'
import type { Run } from '../shell/run'
import { countPhysicalMonitors, looksMirrored, pickCustomerDisplay, switchToExtend } from './displays'

export interface CustomerDisplay {
  push(state: Partial<CustomerDisplayState>): void
  status(): Promise<{ attached: boolean; screens: number }>
  /** Opens, moves or closes the window as screens come and go. */
  ensure(): Promise<void>
  /** Windows may mirror the second screen; then it is switched to extended, once per start. */
  ensureExtended(): Promise<void>
  close(): void
}

interface Options {
  host: Host
  events: Events
  settings: Settings
  clock: Clock
  log: Log
  run: Run
  url: string
  allows(url: string): boolean
}

const SWITCH_SETTLES_MS = 2500

export function createCustomerDisplay(options: Options): CustomerDisplay {
  const { host, events, settings, clock, log, run, url, allows } = options
  let window: HostWindow | null = null
  let opening = false
  let triedToExtend = false

  async function ensure() {
    if (opening) return
    const target = pickCustomerDisplay(await host.displays())
    if (!target) {
      const old = window
      window = null
      return void (await old?.close())
    }
    if (window?.isOpen()) return window.moveTo(target.bounds)
    opening = true
    try {
      const opened = await host.openWindow({
        url,
        title: 'ZoltPOS · Client',
        profile: 'customer',
        bounds: target.bounds,
        // Also where the till itself stands in a window: guests see neither frame nor buttons.
        fullScreen: true,
        allows,
      })
      window = opened
      opened.onClosed(() => {
        if (window === opened) window = null
      })
    } finally {
      opening = false
    }
  }

  return {
    // The bridge keeps the merged state and gives it to a display that connects later.
    push(state) {
      if (state && typeof state === 'object') events.emit('customer-display:state', state)
    },
    status: async () => ({ attached: window?.isOpen() ?? false, screens: (await host.displays()).length }),
    ensure,
    async ensureExtended() {
      if (host.platform !== 'win32' || triedToExtend || !settingOn(settings.get('pos.auto_extend_display')))
        return
      const displays = await host.displays()
      // Before the till's window is open nobody knows the screens.
      if (displays.length === 0) return
      const usable = pickCustomerDisplay(displays) ? 2 : 1
      const monitors = await countPhysicalMonitors(run, host.platform)
      if (!looksMirrored(monitors, usable) || triedToExtend) return
      triedToExtend = true
      log.info(
        `[display] recopie détectée (${monitors} moniteurs, ${usable} écran utilisable) — passage en étendu`,
      )
      if (!(await switchToExtend(run, host.platform))) {
        return log.warn(
          '[display] passage en étendu échoué — laisser en recopie (Windows+P pour le faire à la main)',
        )
      }
      clock.after(SWITCH_SETTLES_MS, () => void ensure().catch(() => {}))
    },
    close: () => void window?.close(),
  }
}
