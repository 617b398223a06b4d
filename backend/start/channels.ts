import { isLegalPage, legalUrl } from '../windows/addresses'
import { openRestrictedWindow } from '../windows/restricted'
import { primaryBase } from './addresses'
import { parseDeviceMode } from './jobs'
import type { Running } from './running'

const QUIT_WAIT_MS = 4000

export const appChannels = (till: Running) => ({
  'app:version': () => till.host.version,
  'app:relaunch': () => {
    till.host.relaunch()
    till.host.exit(0)
  },
  'app:quit': () => quitWhenSent(till),
  'app:open-legal': ({ page, lang }: { page: string; lang?: string }) => openLegal(till, page, lang),
  'cloud:primary-base': () => primaryBase(till.env, till.settings),
  'device:mode:get': () => ({ mode: till.mode }),
  'device:mode:set': ({ mode }: { mode: string }) => {
    const wanted = parseDeviceMode(mode)
    till.settings.set('device.mode', wanted)
    return { ok: true, mode: wanted, restartRequired: wanted !== till.mode } as const
  },
  'customer-display:update': (state: unknown) => {
    till.customerDisplay.push(state)
    return { ok: true } as const
  },
  'customer-display:status': () => till.customerDisplay.status(),
})

/** What was sold should reach the back office before the till goes dark, but nobody waits for long. */
async function quitWhenSent(till: Running) {
  await Promise.race([
    till.sendAll().catch(() => {}),
    new Promise<void>((done) => void till.clock.after(QUIT_WAIT_MS, done)),
  ])
  // The answer leaves first.
  setTimeout(() => till.host.quit(), 50)
  return { ok: true } as const
}

async function openLegal(till: Running, page: string, lang?: string) {
  if (!isLegalPage(page)) return { ok: false } as const
  const url = legalUrl(page, lang)
  if (till.kiosk) await openRestrictedWindow(till.host, till.log, till.peers.urls(), url)
  else till.host.openExternal(url)
  return { ok: true } as const
}
