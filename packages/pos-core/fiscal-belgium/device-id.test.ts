/*
 * Pins which id a device gets from what a screen, a phone or plain text says of it, and which
 * input yields null.
 */
import { expect, test } from 'vitest'
import { fdmDeviceId, originDeviceId, originFromRenderer } from './device-id'

// Five digits are one too many for a kiosk; a platform outside the table gets its upper-cased
// name.
test.each([
  [{ source: 'kiosk', kiosk: 12 }, 'KIOSK-12'],
  [{ source: 'kiosk', kiosk: '12345' }, null],
  [{ source: 'delivery', platform: 'Bikes & Co' }, 'DELIVERY-BIKES & CO'],
  [{ source: 'delivery' }, null],
  [{ source: 'phone', hardwareId: 'phone-1234' }, null],
  ['self', null],
])('a screen that names %j gets %s', (origin, id) => {
  expect(originFromRenderer(origin)).toBe(id)
})

test('a phone is known by its own id, else by its pairing', () => {
  // Trimmed, the first id has eight allowed characters; 'a b' fails on its inner space.
  expect(originDeviceId({ source: 'phone', hardwareId: ' ab:cd.12 ', pairingId: 'p1' })).toBe('ab:cd.12')
  expect(originDeviceId({ source: 'phone', hardwareId: 'a b', pairingId: 'p1' })).toBe('PHONE-p1')
})

test('a device id is short plain text', () => {
  expect(fdmDeviceId(' caf\u00e9 \n bar ')).toBe('caf bar')
  expect(fdmDeviceId('x'.repeat(150))).toHaveLength(100)
  expect(fdmDeviceId('\u00e9')).toBeNull()
})
