/*
 * Runs the device readers against recorded command output and a clock moved by hand, so no test
 * depends on the machine it runs on. Network, battery and printer answers are compared with fixed
 * texts as the systems print them, some of them in French. The status test counts how often
 * commands run, and the probe test feeds in its own process metrics. The last test changes a
 * private runtime object, which keeps the global decoder as it was.
 */
import { handClock } from '@zoltpos/runtime/clock'
import { expect, test } from 'vitest'
import type { Run } from '../shell/run'
import { detectBattery, hasActiveInterface, readNetwork, signalPercentToRssi } from './network'
import { createPerfProbe } from './perf'
import { parseLpstat, parseWindowsPrinters } from './printers'
import { createDeviceStatus } from './status'
import { allowEveryEncoding } from './text-decoding'

/**
 * Looks an answer up by the program and its arguments, joined with spaces. A command that isn't
 * recorded gives null, which the readers treat as empty output, so a test lists just the commands
 * that matter to it.
 */
const recorded =
  (outputs: Record<string, string>): Run =>
  async (program, args) =>
    outputs[[program, ...args].join(' ')] ?? null

/**
 * French output, because the labels follow the system's language. 70 % becomes 70 / 2 - 100 = -65
 * dBm.
 */
const NETSH = `
    Name                   : Wi-Fi
    État                   : connecté
    Signal                 : 70%
`
const PORTS = `
Hardware Port: Ethernet
Device: en1

Hardware Port: Wi-Fi
Device: en0
`
// In the first Linux case the cable wins although Wi-Fi is up too, and no signal is asked for. In
// the second, "no:90" belongs to a network not in use, so 40 % counts: 40 / 2 - 100 = -80. On
// macOS without a default route the answer is "none", whatever interfaces the test machine has.
test.each([
  ['win32', { 'netsh wlan show interfaces': NETSH }, { type: 'wifi', rssi: -65 }],
  [
    'linux',
    { 'nmcli -t -f TYPE,STATE device': 'wifi:connected\nethernet:connected\n' },
    { type: 'ethernet', rssi: null },
  ],
  [
    'linux',
    {
      'nmcli -t -f TYPE,STATE device': 'wifi:connected\nethernet:unavailable\n',
      'nmcli -t -f ACTIVE,SIGNAL dev wifi': 'no:90\nyes:40\n',
    },
    { type: 'wifi', rssi: -80 },
  ],
  [
    'darwin',
    { 'route -n get default': '  interface: en0\n', 'networksetup -listallhardwareports': PORTS },
    { type: 'wifi', rssi: null },
  ],
  ['darwin', {}, { type: 'none', rssi: null }],
] as const)('on %s the network is read from what the system prints', async (platform, outputs, network) => {
  expect(await readNetwork(recorded(outputs), platform)).toEqual(network)
})

const LPSTAT = `printer Bar is idle.  enabled since Mon Jan  4 09:00:00 2027
\tDescription: Bar counter
\tLocation:
printer Kitchen disabled since Mon Jan  4 09:00:00 2027 -
\treason unknown
\tDescription:
`
test('the printers of the system, by its own lists', () => {
  // Kitchen has an empty description, so its name is shown instead. "disabled" stands third among
  // the known states, which gives 3 + 2 = 5.
  expect(parseLpstat(LPSTAT, 'system default destination: Bar')).toEqual([
    { name: 'Bar', displayName: 'Bar counter', description: 'Bar counter', status: 3, isDefault: true },
    { name: 'Kitchen', displayName: 'Kitchen', description: '', status: 5, isDefault: false },
  ])
  const windows = '[{"Name":"Bar","Comment":null,"PrinterStatus":3,"Default":true}]'
  expect(parseWindowsPrinters(windows)).toEqual([
    { name: 'Bar', displayName: 'Bar', description: '', status: 3, isDefault: true },
  ])
})

test('signal strength runs from -100 to -50 dBm', () => {
  // 140 % is cut to 100 % first, so the result never goes above -50.
  expect([0, 70, 100, 140].map(signalPercentToRssi)).toEqual([-100, -65, -50, -50])
})

test.each([
  ['Local Area Connection', true],
  ['eth0', true],
  ['lo', false],
  ['Loopback Pseudo-Interface 1', false],
  ['docker0', false],
])('interface "%s" counts as a network: %s', (name, active) => {
  // Only the three fields that the check reads are filled in; the cast spares the rest.
  const address = { internal: false, family: 'IPv4', address: '10.0.0.2' } as never
  expect(hasActiveInterface({ [name]: [address] })).toBe(active)
})

test('a battery on Windows and macOS', async () => {
  const powershell: Run = async () => '1\r\n'
  expect(await detectBattery(powershell, 'win32')).toBe(true)
  expect(await detectBattery(recorded({ 'pmset -g batt': '-InternalBattery-0' }), 'darwin')).toBe(true)
  // A command that gives nothing counts as zero batteries, not as an error.
  expect(await detectBattery(async () => null, 'win32')).toBe(false)
})

test('two questions within 15 s run the commands once, and know whether the back office answers now', async () => {
  let runs = 0
  let online = true
  const clock = handClock()
  const run: Run = async () => {
    runs++
    return ''
  }
  const status = createDeviceStatus({ run, platform: 'darwin', clock, online: () => online })
  // Both calls come before the first reading has ended, so they must share it.
  await Promise.all([status(), status()])
  const first = runs
  online = false
  await clock.advance(5000)
  // After 5 s the commands are not run again, yet the lost connection shows at once.
  expect([(await status()).network.internet, runs]).toEqual([false, first])
  // 5 s and 11 s make 16 s, just past the 15 s for which a reading is kept.
  await clock.advance(11_000)
  await status()
  expect(runs).toBeGreaterThan(first)
})

test('the probe keeps the last 24 samples and adds processes up by type', async () => {
  const metrics = [
    { type: 'renderer', memoryKb: 100, cpuPercent: 1.04 },
    { type: 'renderer', memoryKb: 50, cpuPercent: 2 },
  ]
  const probe = createPerfProbe(handClock(), async () => metrics)
  // Two more than the probe keeps, so the two oldest must have dropped out.
  for (let i = 0; i < 26; i++) await probe.sample()
  const now = await probe.sample(false)
  // The sample taken with false is returned but not kept. Its processor use is 1.04 + 2 = 3.04,
  // rounded to one decimal: 3.
  expect([probe.samples().length, now.byType, now.cpuPercent]).toEqual([24, { renderer: 150 }, 3])
})

test('an encoding that the runtime refuses is read byte for byte', () => {
  const runtime = { TextDecoder }
  allowEveryEncoding(runtime)
  const bytes = new Uint8Array([0x43, 0x61, 0x66, 0xe9])
  expect(new runtime.TextDecoder('cp850').decode(bytes)).toBe('Café')
  // Without a label the runtime's own UTF-8 decoder must still do the work. Read byte for byte,
  // the two bytes of "é" would come out as two characters.
  expect(new runtime.TextDecoder().decode(new TextEncoder().encode('Café'))).toBe('Café')
})
