/*
 * Decides which background jobs a device does from its mode. A till and a kitchen display each
 * have a list of their own, joined with one that both share, and a job outside the joined list is
 * skipped on that device. The mode comes from a setting, and whatever is not clearly a kitchen
 * display is a till.
 */
import type { Settings } from '@zoltpos/local-db/settings'

export type DeviceMode = 'pos' | 'kds'

const BOTH = ['failoverMonitor', 'updater', 'criticalVersion', 'telemetry', 'printerMonitor', 'rdp'] as const
const TILL = [
  'peerKey',
  'localBackup',
  'lanServer',
  'receiptsUpload',
  'cloudSync',
  'fiscalTest',
  'phoneOrders',
  'lanBridge',
  'cancellations',
  'printerScanRelay',
  'activityPush',
  'peerSync',
  'lanPeer',
  'timeclockPush',
  'zoltbookTimeclock',
  'customerDisplay',
  'bootCatalog',
  'remotePrintJobs',
  'zAuto',
  'posSettingsSync',
  'fdmTerminals',
] as const
const KITCHEN_DISPLAY = ['kdsLoop', 'keepAwake'] as const

export type Job = (typeof BOTH)[number] | (typeof TILL)[number] | (typeof KITCHEN_DISPLAY)[number]

const runsIn: Record<DeviceMode, readonly Job[]> = {
  pos: [...BOTH, ...TILL],
  kds: [...BOTH, ...KITCHEN_DISPLAY],
}

/** Which background work a device does: a kitchen display sells nothing and sends nothing. */
export const jobRuns = (job: Job, mode: DeviceMode) => runsIn[mode].includes(job)

export const skippedJobs = (mode: DeviceMode): Job[] =>
  [...BOTH, ...TILL, ...KITCHEN_DISPLAY].filter((job) => !jobRuns(job, mode))

/**
 * Null, a number or a typo gives pos; ' KDS ' is trimmed and lowered, and gives kds.
 */
export const parseDeviceMode = (value: unknown): DeviceMode =>
  String(value ?? '')
    .trim()
    .toLowerCase() === 'kds'
    ? 'kds'
    : 'pos'

/**
 * A read that throws counts as a till too, so the start can go on.
 */
export function readDeviceMode(settings: Settings): DeviceMode {
  try {
    return parseDeviceMode(settings.get('device.mode'))
  } catch {
    return 'pos'
  }
}
