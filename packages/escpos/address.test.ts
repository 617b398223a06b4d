/*
 * Pins down how typed printer addresses are read, when two of them name the same printer, and in
 * which order the till's own addresses are tried.
 */
import { expect, test } from 'vitest'
import { parseTcpTarget, printerKey, sourceCandidates } from './address'

test.each([
  [' TCP://10.0.0.5:9101 ', { host: '10.0.0.5', port: 9101 }],
  ['printer.local', { host: 'printer.local', port: 9100 }],
  ['10.0.0.5:0', { host: '10.0.0.5', port: 9100 }],
  ['10.0.0.5:70000', { host: '10.0.0.5', port: 9100 }],
  ['10.0.0.5:x', { host: '10.0.0.5', port: 9100 }],
  ['tcp://', null],
  [':9100', null],
  [undefined, null],
])('the address %j', (address, target) => {
  expect(parseTcpTarget(address)).toEqual(target)
})

test('one printer has one name, however it is written', () => {
  expect(printerKey('tcp://Kitchen:9100')).toBe(printerKey('kitchen'))
})

test('a printer is called from its own subnet first, then as the system likes', () => {
  const own = [
    { address: '192.168.1.10', prefix: 24 },
    { address: '10.1.0.2', prefix: 16 },
  ]
  expect(sourceCandidates('10.1.200.5', own)).toEqual(['10.1.0.2', undefined, '192.168.1.10'])
})
