/*
 * Answers the app's own channels: version, restart and quitting, legal pages, designs, the device
 * mode and the customer display. The handlers share the one running till passed in. Quitting and
 * legal pages have functions of their own, because they wait for something before they answer.
 */
import { storedDesign } from '@zoltpos/cloud-sync/shop/designs'
import { pushDisplayState } from '@zoltpos/cloud-sync/shop/device-requests'
import { pushPoleDisplay } from '@zoltpos/fiscal-printers/pole-display'
import type { CustomerDisplayState } from '@zoltpos/pos-core/customer-display'
import { isLegalPage, legalPageUrl } from '@zoltpos/pos-core/legal-pages'
import { within } from '@zoltpos/runtime/within'
import { restart } from '../database/channels'
import { designsDir } from '../device/folders'
import { openRestrictedWindow } from '../windows/restricted'
import { primaryBase } from './addresses'
import { parseDeviceMode } from './jobs'
import type { Running } from './running'

const QUIT_WAIT_MS = 4000

export const appChannels = (till: Running) => ({
  'app:version': () => till.host.version,
  'app:relaunch': () => restart(till.host),
  'app:quit': () => quitWhenSent(till),
  'app:open-legal': ({ page, lang }: { page: string; lang?: string }) => openLegal(till, page, lang),
  'designs:get': (slot: string) => storedDesign(till, designsDir(till.host), slot),
  'cloud:primary-base': () => primaryBase(till.env, till.settings),
  'device:mode:get': () => ({ mode: till.mode }),
  'device:mode:set': ({ mode }: { mode: string }) => {
    const wanted = parseDeviceMode(mode)
    till.settings.set('device.mode', wanted)
    // The setting is stored but till.mode isn't touched, so choosing the running mode again before
    // a restart reports restartRequired as false.
    return { ok: true, mode: wanted, restartRequired: wanted !== till.mode } as const
  },
  'customer-display:update': (state: Partial<CustomerDisplayState>) => {
    // The state may be partial; the customer display and the pole display both get it as it came.
    till.customerDisplay.push(state)
    pushPoleDisplay(till, state)
    return { ok: true } as const
  },
  'customer-display:status': () => till.customerDisplay.status(),
  'display:cloud-push': (state: unknown) => pushDisplayState(till, state),
})

/** What was sold should reach the back office before the till goes dark, but nobody waits for long. */
async function quitWhenSent(till: Running) {
  // A failed sending is swallowed: a rejection here would skip the quit below and leave the till
  // running.
  await within(
    till.clock,
    QUIT_WAIT_MS,
    till.sendAll().catch(() => {}),
  )
  // The answer leaves first.
  till.clock.after(50, () => till.host.quit())
  return { ok: true } as const
}

/** In kiosk mode the system's browser would lead out of the till. */
async function openLegal(till: Running, page: string, lang?: string) {
  // An unknown page name ends here, before an address is built from it or a window opened.
  if (!isLegalPage(page)) return { ok: false }
  const url = legalPageUrl(page, lang)
  const ok = await (till.kiosk ? openRestrictedWindow(till, url) : till.host.openExternal(url))
  return { ok, url }
}
