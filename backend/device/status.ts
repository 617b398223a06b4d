/*
 * Combines battery, network and connection to the back office into one status, and shares a
 * reading of the system among callers. The returned function starts a reading when there is none
 * or the last is too old; callers who come meanwhile wait for the same promise.
 */
import { ageMs } from '@zoltpos/pos-core/age'
import type { Clock } from '@zoltpos/runtime/clock'
import type { Run } from '../shell/run'
import { detectBattery, type Network, readNetwork } from './network'

const KEEP_MS = 15_000

export interface DeviceStatus {
  hasBattery: boolean
  network: Network & { internet: boolean }
}

interface Options {
  run: Run
  platform: NodeJS.Platform
  clock: Clock
  online: () => boolean
}

/** Commands of the system run at most every 15 s; whether the back office answers is always current. */
export function createDeviceStatus({ run, platform, clock, online }: Options): () => Promise<DeviceStatus> {
  // Kept for as long as this status function lives: whether there is a battery is asked once, not
  // with every reading.
  let battery: Promise<boolean> | null = null
  let reading: Promise<{ hasBattery: boolean; network: Network }> | null = null
  let readAt = Number.NEGATIVE_INFINITY

  const read = async () => {
    battery ??= detectBattery(run, platform)
    const [hasBattery, network] = await Promise.all([battery, readNetwork(run, platform)])
    readAt = clock.now()
    return { hasBattery, network }
  }
  // While a reading runs, readAt still holds the old time, so without this flag each caller would
  // start another.
  let pending = false
  return async () => {
    if (!reading || (!pending && ageMs(readAt, clock.now()) >= KEEP_MS)) {
      pending = true
      reading = read().finally(() => {
        pending = false
      })
    }
    const { hasBattery, network } = await reading
    return { hasBattery, network: { ...network, internet: online() } }
  }
}
