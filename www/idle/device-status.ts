/*
 * Turns unchecked reports about the device into a DeviceStatus and derives bars, battery level,
 * label keys and the need for attention from it. parseDeviceStatus gives either null or a status
 * with every field filled, so the functions at the end rely on the types and check nothing again.
 * On a desktop, desktopDeviceStatus then puts in the battery from a second source.
 */
import { type Fields, isRecord } from '@zoltpos/pos-core/fields'
import type { TextKey } from '../shell/i18n/keys'

/**
 * Both lists give the types below and are what the parser looks values up in, so a new entry
 * counts in both places.
 */
const NETWORKS = ['wifi', 'ethernet', 'cellular', 'other', 'none'] as const
const PLUGS = ['ac', 'usb', 'wireless', 'dock'] as const

export interface Network {
  /**
   * Also none when a report names a type that NETWORKS doesn't have.
   */
  type: (typeof NETWORKS)[number]
  /** Strength of the Wi-Fi signal in dBm. */
  rssi: number | null
  internet: boolean
}

export interface Battery {
  percent: number
  charging: boolean
  full: boolean
  plugged: (typeof PLUGS)[number] | null
}

export interface DeviceStatus {
  network: Network
  battery: Battery | null
}

/**
 * Number.isFinite converts nothing, so a number written as text fails just as NaN does.
 */
const isNumber = (value: unknown): value is number => Number.isFinite(value)
/**
 * Callers check with isNumber first, since NaN would slip through the clamp.
 */
const asPercent = (value: number) => Math.min(100, Math.max(0, Math.round(value)))

/** What the tablet's shell or the main process says about the device; null when it makes no sense. */
export function parseDeviceStatus(raw: unknown): DeviceStatus | null {
  let status = raw
  if (typeof raw === 'string') {
    try {
      status = JSON.parse(raw)
    } catch {
      return null
    }
  }
  // A network is required, a battery isn't: without a readable one the status stands with null.
  if (!isRecord(status) || !isRecord(status.network)) return null
  return { network: parseNetwork(status.network), battery: parseBattery(status.battery) }
}

/**
 * A strength is kept only for Wi-Fi and only below zero; otherwise it is null, which wifiBars
 * takes for 3 bars.
 */
function parseNetwork({ type, rssi, internet }: Fields): Network {
  const known = NETWORKS.find((network) => network === type) ?? 'none'
  return {
    type: known,
    rssi: known === 'wifi' && isNumber(rssi) && rssi < 0 ? Math.round(rssi) : null,
    internet: internet === true,
  }
}

function parseBattery(battery: unknown): Battery | null {
  if (!isRecord(battery) || !isNumber(battery.percent)) return null
  return {
    percent: asPercent(battery.percent),
    charging: battery.charging === true,
    full: battery.full === true,
    plugged: PLUGS.find((plug) => plug === battery.plugged) ?? null,
  }
}

/** On a desktop the main process knows the network, and the browser how full the battery is. */
export function desktopDeviceStatus(
  answer: unknown,
  battery: { level: number; charging: boolean } | null,
): DeviceStatus | null {
  const status = parseDeviceStatus(answer)
  // hasBattery is read from the answer itself, so JSON text gives null here even when it parses
  // well.
  if (!status || !isRecord(answer)) return null
  if (answer.hasBattery !== true || !isNumber(battery?.level)) return { ...status, battery: null }
  // Rounded before it is compared: 0.996 on the charger becomes 100 and counts as full.
  const percent = asPercent(battery.level * 100)
  const { charging } = battery
  return {
    ...status,
    battery: {
      percent,
      charging: charging && percent < 100,
      full: charging && percent === 100,
      plugged: charging ? 'ac' : null,
    },
  }
}

/**
 * Each step that is reached adds a bar: -70 reaches -88 and -77, which makes 2.
 */
const WIFI_STEPS = [-88, -77, -66, -55]

/** From 0 to 4; a signal that nobody measured is taken for a good one. */
export const wifiBars = (rssi: number | null) =>
  rssi === null ? 3 : WIFI_STEPS.filter((step) => rssi >= step).length

/**
 * The order decides: charging first, then a plug or a full battery, which outweigh a low
 * percentage. Otherwise 31 and more is ok, 16 to 30 low, and 15 or less critical.
 */
export function batteryLevel({ percent, charging, full, plugged }: Battery) {
  if (charging) return 'charging'
  if (plugged || full || percent > 30) return 'ok'
  return percent > 15 ? 'low' : 'critical'
}

export const batteryLabelKey = ({ charging, full, plugged }: Battery): TextKey =>
  charging ? 'device.battery_charging' : plugged || full ? 'device.battery_plugged' : 'device.battery'

export function networkLabelKey({ type, internet }: Network): TextKey {
  if (type === 'none') return 'device.offline'
  return type === 'other' || internet ? `device.${type}` : `device.${type}_no_internet`
}

/**
 * True in just the cases where networkLabelKey names a missing connection, so that colour and
 * label agree.
 */
export const networkNeedsAttention = ({ type, internet }: Network) =>
  type === 'none' || (type !== 'other' && !internet)
