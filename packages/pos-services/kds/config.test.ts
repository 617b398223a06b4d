/*
 * Checks how the kitchen display's settings are read from loose input, and how its printer is
 * translated to and from the device's printer configuration.
 */
import { expect, test } from 'vitest'
import { kdsPrinterFromConfig, normalizeKdsConfig, normalizeTcpAddress, printerConfigFromKds } from './config'

// A port that is no number or above 65535 gives way to 9100, while the host is kept.
test.each([
  ['10.0.0.5', 'tcp://10.0.0.5:9100'],
  ['TCP://10.0.0.5:9200', 'tcp://10.0.0.5:9200'],
  ['10.0.0.5:70000', 'tcp://10.0.0.5:9100'],
  ['kitchen:x', 'tcp://kitchen:9100'],
  ['', ''],
])('the printer at "%s" is reached at "%s"', (address, reached) => {
  expect(normalizeTcpAddress(address)).toBe(reached)
})

/**
 * What an empty configuration gives. The cases below name only what differs, and `sound` has to be
 * given whole because the spread replaces it.
 */
const standard = {
  stations: ['kitchen'],
  auto_print: true,
  printer: null,
  sound: { enabled: true, volume: 80 },
}
/**
 * The width of 58 is expected back as 32.
 */
const epson = { interface: 'tcp', address: '10.0.0.5', width: 58 }

test.each<[unknown, object]>([
  [null, {}],
  [{ stations: ['bar', 'roof', 'kitchen'] }, { stations: ['kitchen', 'bar'] }],
  [{ stations: [] }, {}],
  [
    { auto_print: 0, sound: '0', volume: 140 },
    { auto_print: false, sound: { enabled: false, volume: 100 } },
  ],
  [{ sound: { enabled: 1, volume: 'loud' } }, {}],
  [{ printer: { interface: 'bluetooth', address: 'x' }, stations: ['bar'] }, { stations: ['bar'] }],
  [
    { printer: epson },
    { printer: { interface: 'tcp', address: 'tcp://10.0.0.5:9100', width: 32, dedicated: false } },
  ],
])('the configuration %j is read', (value, differs) => {
  // Volume 140 is cut to 100, while 'loud' falls back to 80.
  expect(normalizeKdsConfig(value)).toEqual({ ...standard, ...differs })
})

test("the kitchen's printer is the device's printer, and keeps what the kitchen doesn't know of it", () => {
  const device = {
    type: 'escpos',
    escpos: { interface: 'usb', address: '/dev/lp0', model: 'STAR', drawerPin: 5 },
  } as const
  const kitchen = kdsPrinterFromConfig(device)
  // The device names no width, so 42 is filled in.
  expect(kitchen).toEqual({ interface: 'usb', address: '/dev/lp0', width: 42, dedicated: false })
  expect(printerConfigFromKds(kitchen, device)).toMatchObject({
    type: 'escpos',
    escpos: { model: 'STAR', drawerPin: 5, width: 42 },
  })
  // Without a kitchen printer, nothing of the device's is kept.
  expect(printerConfigFromKds(null, device)).toEqual({ type: 'none' })
})
