import type { Log } from '@zoltpos/runtime/log'
import type { Host } from '../shell/host'
import { isAllowedPopupUrl } from './addresses'

/** Shows an outside page that the till allows; any other address opens nothing. */
export async function openRestrictedWindow(
  host: Host,
  log: Log,
  lanUrls: string[],
  url: string,
): Promise<boolean> {
  const origins = lanUrls.filter((lan) => URL.canParse(lan)).map((lan) => new URL(lan).origin)
  const allows = (wanted: string) => isAllowedPopupUrl(wanted, origins)
  if (!allows(url)) return false
  return host
    .openWindow({
      url,
      title: 'ZoltPos',
      bounds: { x: 0, y: 0, width: 1024, height: 768 },
      allows,
    })
    .then(
      () => true,
      (error) => {
        log.warn('[window] page externe non chargée :', error)
        return false
      },
    )
}
