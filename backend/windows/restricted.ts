import type { Till } from '@zoltpos/till/till'
import type { Host } from '../shell/host'
import { isAllowedPopupUrl } from './addresses'

/** Shows an outside page that the till allows; any other address opens nothing. */
export async function openRestrictedWindow(
  { host, log, peers, cloud }: Pick<Till, 'log' | 'peers' | 'cloud'> & { host: Host },
  url: string,
): Promise<boolean> {
  const [lan, backOffice] = [peers.urls(), [cloud.base(), ...cloud.nodes()]]
  const allows = (wanted: string) => isAllowedPopupUrl(wanted, lan, backOffice)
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
