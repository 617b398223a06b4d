/*
 * Opens a page outside the till in a window of its own, with one rule for the first address and
 * for those the page asks for later.
 */
import { wasHandedOut } from '@zoltpos/receipt/handed-out'
import type { Till } from '@zoltpos/till/till'
import type { Host } from '../shell/host'
import { isAllowedPopupUrl } from './addresses'

/** Shows an outside page that the till allows; any other address opens nothing. */
export async function openRestrictedWindow(
  till: Pick<Till, 'db' | 'log' | 'peers'> & { host: Host },
  url: string,
): Promise<boolean> {
  const { host, log, peers } = till
  // The address counts as a document only when this till handed it out; its whole origin is then
  // allowed.
  const [lan, documents] = [peers.urls(), wasHandedOut(till, url) ? [url] : []]
  const allows = (wanted: string) => isAllowedPopupUrl(wanted, lan, documents)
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
