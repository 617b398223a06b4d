/*
 * Answers with the device's status, or null when reading it fails, and with performance figures,
 * sampling before the history is read.
 */
import type { PerfProbe } from './perf'
import type { DeviceStatus } from './status'

export const deviceChannels = (status: () => Promise<DeviceStatus>, probe: PerfProbe) => ({
  'device:status': (): Promise<DeviceStatus | null> => status().catch(() => null),
  'perf:metrics': async () => ({ current: await probe.sample(false), samples: probe.samples() }),
})
