/*
 * Tests how the printer configuration is loaded, how the printer service behaves when that
 * configuration or the stations change, and how the network scan picks and probes addresses. The
 * service is the real one; where something has to answer, a simulated printer or a plain TCP
 * server listens locally. Settings are written directly or through the channels.
 */
import { createServer } from 'node:net'
import { scanCandidates, scanNetworkPrinters } from '@zoltpos/escpos/lan-scan'
import { openTestStore } from '@zoltpos/local-db/testing'
import type { PrinterStation } from '@zoltpos/till/printer'
import { testTill } from '@zoltpos/till/testing'
import { expect, onTestFinished, test, vi } from 'vitest'
import { startPrinter } from '../../tools/devices/printer'
import { printingChannels } from './channels'
import { loadPrinterConfig } from './config'
import { createPrinterService } from './service'

/**
 * The host is given as a full URL here; loading must split it into a bare host and port 9100.
 */
const k3f = { 'rt.enabled': '1', 'rt.protocol': 'custom_k3f', 'rt.host': 'http://10.0.0.5:9100/' }
const escpos = { type: 'escpos', escpos: { interface: 'tcp', address: '10.0.0.9' } } as const

// Unreadable settings give no printer. A complete stored configuration wins over the k3f settings,
// even one of an unknown type, while one that lacks its own section gives way to them. Port '0'
// and pitch '7' are dropped, but pitch '3' is added to a stored k3f printer.
test.each([
  [{}, { type: 'none' }],
  [{ 'printer.config': '7' }, { type: 'none' }],
  [{ 'printer.config': '{' }, { type: 'none' }],
  [{ 'printer.config': JSON.stringify(escpos), ...k3f }, escpos],
  [
    { 'printer.config': '{"type":"newer","newer":{}}', ...k3f },
    { type: 'newer', newer: {} },
  ],
  [
    { 'printer.config': '{"type":"escpos"}', ...k3f },
    { type: 'k3f', k3f: { host: '10.0.0.5', port: 9100 } },
  ],
  [k3f, { type: 'k3f', k3f: { host: '10.0.0.5', port: 9100 } }],
  [
    { ...k3f, 'rt.host': '10.0.0.5', 'rt.port': '0', 'printer.k3f.pitch': '7' },
    { type: 'k3f', k3f: { host: '10.0.0.5' } },
  ],
  [
    { 'printer.config': '{"type":"k3f","k3f":{"host":"a"}}', 'printer.k3f.pitch': '3' },
    { type: 'k3f', k3f: { host: 'a', pitch: '3' } },
  ],
])('the printer of the settings %j', (stored, config) => {
  const { settings } = testTill(openTestStore())
  for (const [key, value] of Object.entries(stored)) settings.set(key, value)
  expect(loadPrinterConfig(settings)).toEqual(config)
})

test('a till without a printer says so, and prints on the one that it is given', async () => {
  const till = testTill(openTestStore())
  // Replaces the test till's printer with the real service before the channels are used.
  till.printer = createPrinterService(till)
  const channels = printingChannels(till)
  const none = { ok: false, reason: 'no_printer_configured' }
  expect(await channels['printer:test']()).toEqual(none)
  expect(await channels['printer:reset']()).toEqual(none)
  expect(channels['printer:health:get']()).toEqual([])

  const device = await startPrinter()
  onTestFinished(() => device.close())
  const config = { type: 'escpos', escpos: { interface: 'tcp', address: device.address } } as const
  // Saving must take effect at once: the same service, created without a printer, has to reach
  // this device in the next calls.
  channels['printer:save-config'](config)
  expect(channels['printer:get-config']()).toEqual(config)
  expect(await channels['printer:open-drawer']({ context: 'sale' })).toEqual({ ok: true })
  // The drawer command travels over a socket, so the device may register it slightly after the
  // answer.
  await vi.waitFor(() => expect(device.drawer).toBe(1))
})

test('the first station with a printer serves its target; damaged ones are left out', () => {
  const till = testTill(openTestStore())
  till.printer = createPrinterService(till)
  const channels = printingChannels(till)
  const station = { id: '1', name: 'Bar', target: 'bar', config: { type: 'none' } } as const
  // The cast gets a target past the compiler that is not among the known ones. Saving it alongside
  // a good station must not cost the good one.
  const damaged = { ...station, target: 'cellar' } as unknown as PrinterStation
  channels['printer:stations:save']([station, damaged])
  expect(channels['printer:stations:get']()).toEqual([station])
  expect(till.printer.serves('bar')).toBe(false)
  // The first station for the bar has no printer, so the second one has to serve it. No station is
  // stored for the kitchen.
  channels['printer:stations:save']([station, { ...station, id: '2', config: escpos }])
  expect([till.printer.serves('bar'), till.printer.serves('kitchen')]).toEqual([true, false])
})

test('the scan asks every other address of a small network once, and none of a large one', () => {
  const candidates = scanCandidates([
    { address: '192.168.1.10', prefix: 24 },
    { address: '192.168.1.11', prefix: 24 },
    { address: '10.1.2.3', prefix: 16 },
  ])
  // A /24 network has 254 host addresses. From .10 the other 253 are asked, and .10 itself is
  // added from .11; duplicates are dropped, and the /16 network contributes nothing.
  expect(candidates).toHaveLength(254)
  expect(candidates[0]).toEqual({ ip: '192.168.1.1', from: '192.168.1.10' })
})

test('the scan finds what listens on the port', async () => {
  const device = createServer().listen(0, '127.0.0.2')
  await new Promise((listening) => device.once('listening', listening))
  const { port } = device.address() as { port: number }
  const found = await scanNetworkPrinters(port, [{ address: '127.0.0.1', prefix: 30 }])
  device.close()
  expect(found).toEqual([{ ip: '127.0.0.2', port }])
})
