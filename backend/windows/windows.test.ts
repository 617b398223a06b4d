/*
 * Checks which screen, address or remote till a window may get, with a fake host that records what
 * it is asked to open. No real window or system command is involved.
 */
import { openTestStore } from '@zoltpos/local-db/testing'
import { memoryLog } from '@zoltpos/runtime/log'
import { testTill } from '@zoltpos/till/testing'
import { expect, test } from 'vitest'
import type { Display, Host, WindowOptions } from '../shell/host'
import { isAllowedPopupUrl, isAppUrl } from './addresses'
import { createCustomerDisplay } from './customer-display'
import { countPhysicalMonitors, pickCustomerDisplay } from './displays'
import { openRemoteCaisse } from './remote-till'

const display = (id: number, x: number, primary = false): Display => ({
  id,
  primary,
  bounds: { x, y: 0, width: 1280, height: 800 },
})

// Each row gives the screens and the id expected. A mirrored screen has the same bounds as the
// till's own, so it does not count as a second one.
test.each([
  ['none without a second screen', [display(1, 0, true)], undefined],
  ['none when the second mirrors the first', [display(1, 0, true), display(2, 0)], undefined],
  [
    'the one on the right before the one on the left',
    [display(2, -1280), display(1, 0, true), display(3, 1280)],
    3,
  ],
  ['the one on the left when there is no other', [display(2, -1280), display(1, 0, true)], 2],
])('the guest sees %s', (_, displays, id) => {
  expect(pickCustomerDisplay(displays)?.id).toBe(id)
})

test.each([
  ['https://www.zoltpos.example/legal/terms', true],
  ['https://help.www.zoltpos.example/', true],
  ['https://user@www.zoltpos.example/', false],
  ['https://www.zoltpos.example.evil.example/', false],
  ['http://10.0.0.5:4455/pdf/abc', true],
  ['http://10.0.0.5:4455/phone', false],
  ['http://10.0.0.6:4455/pdf/abc', false],
  ['https://office.example/r/abc', true],
  ['http://office.example/r/abc', false],
  ['javascript:alert(1)', false],
])('popup %s: %s', (url, allowed) => {
  // The first list holds tills on the network, where plain http passes only below `/pdf/`. The
  // second holds documents, whose whole origin passes: `/r/abc` is allowed because `/r/xyz` is
  // listed, but not over http, which is another origin.
  expect(isAllowedPopupUrl(url, ['http://10.0.0.5:4455'], ['https://office.example/r/xyz'])).toBe(allowed)
})

test('a page of the same folder is not the till', () => {
  // `%2E` decodes to a dot, case is ignored and the fragment is not part of the path, so both name
  // the same file.
  expect(isAppUrl('file:///opt/Till/index%2Ehtml#x', 'file:///opt/till/index.html')).toBe(true)
  expect(isAppUrl('file:///opt/till/other.html', 'file:///opt/till/index.html')).toBe(false)
})

test('monitors are counted from what the system prints, and on Windows only', async () => {
  expect(await countPhysicalMonitors(async () => '2\r\n', 'win32')).toBe(2)
  // Null is what a command without a result gives, and it counts as no monitors.
  expect(await countPhysicalMonitors(async () => null, 'win32')).toBe(0)
  expect(await countPhysicalMonitors(async () => '2', 'linux')).toBe(0)
})

test('a remote till opens only after consent, and stays at its own address', async () => {
  const opened: WindowOptions[] = []
  const host = (choice: number) =>
    ({
      ask: async () => choice,
      openWindow: async (options: WindowOptions) => void opened.push(options),
    }) as unknown as Host
  // Three ways to open nothing: consent refused, no host in the link, and a link of another scheme
  // even though consent would be given.
  await openRemoteCaisse(host(0), memoryLog(), 'zoltpos://open?host=10.0.0.9:4455')
  await openRemoteCaisse(host(1), memoryLog(), 'zoltpos://open?name=Bar')
  await openRemoteCaisse(host(1), memoryLog(), 'https://evil.example/?host=10.0.0.9')
  expect(opened).toEqual([])
  await openRemoteCaisse(host(1), memoryLog(), 'zoltpos://open?host=10.0.0.9:4455&name=Bar')
  expect(opened.map(({ url, title }) => [url, title])).toEqual([['http://10.0.0.9:4455', 'ZoltPOS · Bar']])
  expect([opened[0]!.allows('http://10.0.0.9:4455/x'), opened[0]!.allows('http://10.0.0.9/x')]).toEqual([
    true,
    false,
  ])
})

test('a screen that Windows mirrors is extended once, and gets the customer display', async () => {
  // Starts with one usable screen while the fake PowerShell reports two monitors, which is what
  // mirroring looks like.
  let displays = [display(1, 0, true)]
  const opened: WindowOptions[] = []
  const ran: string[] = []
  const till = testTill(openTestStore())
  const customerDisplay = createCustomerDisplay({
    ...till,
    host: {
      platform: 'win32',
      displays: async () => displays,
      async openWindow(options: WindowOptions) {
        opened.push(options)
        return { isOpen: () => true, onClosed: () => {} }
      },
    } as unknown as Host,
    run: async (program) => {
      ran.push(program.split('\\').at(-1)!)
      if (!program.endsWith('DisplaySwitch.exe')) return '2'
      // Extending makes the second screen appear at the right edge of the first, where the
      // customer display should go.
      displays = [...displays, display(2, 1280)]
      return ''
    },
    url: 'http://till/',
    allows: () => true,
  })
  await customerDisplay.ensureExtended()
  // The window opens only after the screens have had 2500 ms to settle.
  await till.clock.advance(2500)
  expect(opened.map(({ bounds }) => bounds?.x)).toEqual([1280])
  // The screens look mirrored again, but the one attempt is spent, so not even the monitors are
  // counted a second time.
  displays = [display(1, 0, true)]
  await customerDisplay.ensureExtended()
  expect(ran).toEqual(['powershell', 'DisplaySwitch.exe'])
})
