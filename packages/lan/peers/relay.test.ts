/*
 * Gives a relay three network cards and a probe that succeeds from a single address, then checks
 * which local address it holds after a refresh.
 */
import { openTestStore } from '@zoltpos/local-db/testing'
import { noCloud } from '@zoltpos/till/cloud'
import { testTill } from '@zoltpos/till/testing'
import { expect, test } from 'vitest'
import type { Interfaces } from '../web/addresses'
import { createRelay } from './relay'

/**
 * A list, as Node reports the addresses of each interface.
 */
const card = (address: string) => [{ address, family: 'IPv4', internal: false, netmask: '255.255.255.0' }]

test.each([
  ['192.168.1.20', '192.168.1.20'],
  // A phone that lends its line, a virtual card.
  ['192.168.44.2', '192.168.44.2'],
  ['172.20.0.1', '172.20.0.1'],
  ['nowhere', undefined],
])('where only %s leads to the back office, requests leave from there', async (open, found) => {
  // The address that works stands first, second or last here depending on the case, so a fixed
  // pick would fail.
  const interfaces = {
    'Bluetooth Network Connection': card('192.168.44.2'),
    'vEthernet (Default Switch)': card('172.20.0.1'),
    Ethernet: card('192.168.1.20'),
  } as unknown as Interfaces
  const relay = createRelay(testTill(openTestStore(), { cloud: noCloud }), {
    primaryBase: 'https://office.test',
    started: () => {},
    interfaces: () => interfaces,
    peers: () => [],
    ask: async () => null,
    key: { current: () => null },
    // Takes the place of a real connection. 'nowhere' equals no card's address, so each probe
    // fails and the address stays undefined.
    probe: async (_, from) => from === open,
  })
  await relay.refresh()
  expect(relay.localAddress()).toBe(found)
})
