import { randomBytes } from 'node:crypto'
import type { Settings } from '@zoltpos/local-db/settings'
import type { PeersDoor } from '@zoltpos/till/peers'
import type { PeerKey } from './key'
import { markOf, safeEqualHex } from './signing'

const OWN_KEY = 'peer.own_secret'

/** Without the shop's key a till marks with one of its own. That counts also after it has got the other. */
export function createMarks(
  settings: Pick<Settings, 'secret' | 'setSecret'>,
  shop: Pick<PeerKey, 'current'>,
): Pick<PeersDoor, 'mark' | 'isMark'> {
  const ownKey = () => {
    const hex = settings.secret(OWN_KEY)
    return hex ? Buffer.from(hex, 'hex') : null
  }
  const newKey = () => {
    const key = randomBytes(32)
    settings.setSecret(OWN_KEY, key.toString('hex'))
    return key
  }
  return {
    mark: (text) => markOf(shop.current() ?? ownKey() ?? newKey(), text),
    isMark: (mark, text) =>
      [shop.current(), ownKey()].some((key) => key && safeEqualHex(markOf(key, text), mark)),
  }
}
