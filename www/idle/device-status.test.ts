/*
 * Checks the functions of device-status with plain values: thresholds, labels, the reading of raw
 * reports and the joining of two sources on a desktop.
 */
import { expect, test } from 'vitest'
import {
  type Battery,
  batteryLabelKey,
  batteryLevel,
  desktopDeviceStatus,
  networkLabelKey,
  networkNeedsAttention,
  parseDeviceStatus,
  wifiBars,
} from './device-status'

// The pairs stand on either side of a step: a signal equal to the step still earns its bar.
test.each([
  [-55, 4],
  [-56, 3],
  [-88, 1],
  [-89, 0],
  [null, 3],
])('a signal of %s dBm has %i bars', (rssi, bars) => expect(wifiBars(rssi)).toBe(bars))

/**
 * A battery in use, neither plugged nor charging, so that each row below names only what it
 * changes.
 */
const idle: Battery = { percent: 50, charging: false, full: false, plugged: null }

// 10 percent alone would be critical; a plug makes it ok, and charging goes before both.
test.each([
  [{ percent: 15 }, 'critical', 'device.battery'],
  [{ percent: 16 }, 'low', 'device.battery'],
  [{ percent: 31 }, 'ok', 'device.battery'],
  [{ percent: 10, plugged: 'ac' as const }, 'ok', 'device.battery_plugged'],
  [{ percent: 10, charging: true }, 'charging', 'device.battery_charging'],
])('a battery with %o is %s', (change, level, label) => {
  const battery = { ...idle, ...change }
  expect([batteryLevel(battery), batteryLabelKey(battery)]).toEqual([level, label])
})

// An unknown type is read as none and is offline whatever internet says. Only a real true counts
// as internet, so 1 doesn't. The type other needs no attention even without it.
test.each([
  ['{"network":{"type":"bluetooth","internet":true}}', 'device.offline', true],
  [{ network: { type: 'wifi', internet: 1 } }, 'device.wifi_no_internet', true],
  [{ network: { type: 'ethernet', internet: true } }, 'device.ethernet', false],
  [{ network: { type: 'other' } }, 'device.other', false],
])('%o is %s', (raw, label, attention) => {
  const { network } = parseDeviceStatus(raw)!
  expect([networkLabelKey(network), networkNeedsAttention(network)]).toEqual([label, attention])
})

test('what makes no sense is no status', () =>
  expect(['{', null, {}, { network: 'wifi' }].map(parseDeviceStatus)).toEqual([null, null, null, null]))

test('the desktop joins the network of the main process with the battery of the browser', () => {
  const answer = { hasBattery: true, network: { type: 'wifi', rssi: -60.4, internet: true } }
  // -60.4 is rounded to -60, and level 1 on the charger is 100 percent, which counts as full and
  // no longer as charging.
  expect(desktopDeviceStatus(answer, { level: 1, charging: true })).toEqual({
    network: { type: 'wifi', rssi: -60, internet: true },
    battery: { percent: 100, charging: false, full: true, plugged: 'ac' },
  })
  // A browser names a battery also where there is none.
  expect(
    desktopDeviceStatus({ ...answer, hasBattery: false }, { level: 1, charging: true })?.battery,
  ).toBeNull()
})
