import type { Lan } from '@zoltpos/lan/lan'
import {
  phoneCloudDevices,
  phoneCloudResolve,
  phoneCloudStartPairing,
} from '@zoltpos/lan/phones/cloud-pairing'
import { isLocalPhone, listPhoneDevices, resolvePhoneDevice } from '@zoltpos/lan/phones/devices'
import type { Till } from '@zoltpos/till/till'

/** Waiters' phones pair with the back office while it answers, else with this till. */
export const phoneChannels = (till: Till, { pairing, candidates, urlOf }: Lan) => ({
  'phone:start-pairing': async (ip?: string | null) =>
    (!ip && till.cloud.online() && (await phoneCloudStartPairing(till))) || pairing.start(ip, urlOf),
  'phone:stop-pairing': () => pairing.stop(),
  'phone:lan-candidates': () => ({
    candidates: candidates(),
    current: till.settings.get('server.lan_ip'),
  }),
  'phone:list-devices': async () => [
    ...(till.cloud.online() ? await phoneCloudDevices(till) : []),
    ...listPhoneDevices(till.db),
  ],
  'phone:resolve-device': async (id: string, action: string) => {
    // The back office knows nothing of phones that paired here.
    if (till.cloud.online() && !isLocalPhone(till.db, id)) return phoneCloudResolve(till, id, action)
    return resolvePhoneDevice(till.db, id, action)
  },
})
