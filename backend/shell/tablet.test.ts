/*
 * Exercises the tablet's host without a tablet: what it would tell the native shell lands in
 * `sent` as a channel followed by its arguments, and the tests compare that list, returned values
 * or files. A new host, data folder and empty list before each test keep them independent. The
 * printer scan and the page's channels are tested as wrappers around that folder and host.
 */
import { existsSync, mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { memoryLog } from '@zoltpos/runtime/log'
import { beforeEach, expect, test } from 'vitest'
import { createClockGuard } from '../device/clock-guard'
import { type TabletHost, tabletChannels, tabletHost, withNativePrinters } from './tablet'

let host: TabletHost
let sent: unknown[][]
let dataDir: string

beforeEach(() => {
  sent = []
  dataDir = mkdtempSync(join(tmpdir(), 'till-'))
  const env = { ZOLT_DATA_DIR: dataDir, ZOLT_SECRET_KEY: Buffer.alloc(32, 7).toString('base64') }
  host = tabletHost({ env, log: memoryLog(), broadcast: (channel, args) => sent.push([channel, ...args]) })
  // tabletHost deletes the key from the very object it was handed, so whatever reads `env` later
  // no longer finds it.
  expect(env).not.toHaveProperty('ZOLT_SECRET_KEY')
})

test('a second screen is told once when it comes and once when it goes', async () => {
  let changes = 0
  host.onDisplaysChanged(() => changes++)
  const seen = []
  // The host only minds whether there is more than one screen: 2 brings the second, 3 changes
  // nothing and 1 takes it away, so the listener runs twice.
  for (const count of [2, 3, 1]) {
    host.setDisplays(count)
    seen.push([(await host.displays()).length, changes])
  }
  expect(seen).toEqual([
    [2, 1],
    [2, 1],
    [1, 2],
  ])
})

test('only https links leave the till', () => {
  // Not awaited: openExternal has no await of its own, so its broadcast has already happened when
  // the call returns.
  for (const url of ['http://a.b', 'mailto:a@b.c', 'file:///etc/passwd', 'https://a.b/c'])
    host.openExternal(url)
  expect(sent).toEqual([['zuvo:open-url', 'https://a.b/c']])
})

test('a legal page opens in the browser of the tablet, which has no window for it', async () => {
  const open = (url: string, profile?: 'main') =>
    host.openWindow({ url, profile, title: '', allows: () => true })
  // With a profile the window counts as the till's own and nothing is sent. Without one the
  // address goes to openExternal, and its refusal of plain http makes openWindow reject.
  await open('https://till/', 'main')
  await open('https://a.b/privacy')
  await expect(open('http://10.0.0.9/pdf/1')).rejects.toThrow()
  expect(sent).toEqual([['zuvo:open-url', 'https://a.b/privacy']])
})

test('a package from elsewhere is installed from a copy in the data folder, the older ones go', () => {
  const outside = join(mkdtempSync(join(tmpdir(), 'apk-')), 'two.apk')
  writeFileSync(outside, 'two')
  host.openPath(outside)
  const first = join(dataDir, 'updates', 'two.apk')
  writeFileSync(join(dataDir, 'one.apk'), 'one')
  // Already inside the data folder, so it is handed over where it lies. No copy is made and
  // `updates` isn't swept, which is why the first copy still exists at the end.
  host.openPath(join(dataDir, 'one.apk'))
  host.openPath('/tmp/readme.txt')
  expect(sent).toEqual([
    ['zuvo:install-apk', first],
    ['zuvo:install-apk', join(dataDir, 'one.apk')],
  ])
  expect(existsSync(first)).toBe(true)
})

test('sealing gives another text each time and refuses a damaged one', () => {
  const storage = host.secureStorage
  const [a, b] = [storage.encryptString('1234'), storage.encryptString('1234')]
  expect([a.equals(b), storage.decryptString(a), storage.decryptString(b)]).toEqual([false, '1234', '1234'])
  // One flipped bit has to be enough for decryption to throw instead of returning altered text.
  a[30] = a[30]! ^ 1
  expect(() => storage.decryptString(a)).toThrow()
})

test("the tablet's own printers stand before those of the network", async () => {
  writeFileSync(join(dataDir, 'native-printers.json'), '[{"port":9101,"name":"Built in"}]')
  // The network scan reports a failure here, yet the result says `ok: true`, since the wrapper
  // sets that whatever the scan returned.
  const scan = withNativePrinters(dataDir, () => ({ ok: false, printers: [{ ip: '10.0.0.9' }] }))
  expect(await scan()).toEqual({
    ok: true,
    printers: [{ ip: '127.0.0.1', port: 9101, name: 'Built in' }, { ip: '10.0.0.9' }],
  })
})

test('the page reaches the back office through the till, and nobody else', async () => {
  const channels = tabletChannels({
    host,
    clock: createClockGuard({ env: { TZ: 'Europe/Paris' }, serverDate: async () => null }),
    apiHost: async () => 'api.zoltpos.example',
    belgianModuleOn: async () => false,
  })
  // The first has the right host but not https. In the last, the part before `@` is only a user
  // name, so the host is `evil.example`. All are refused before any request is made.
  for (const url of [
    'http://api.zoltpos.example/x',
    'https://evil.example/x',
    'https://api.zoltpos.example@evil.example/',
  ])
    await expect(channels['zuvo:api-fetch']({ url })).rejects.toThrow('host_not_allowed')
  // Only the Belgian module minds the time zone.
  expect(await channels['zuvo:clock-status']()).toEqual({ fdmOn: false, problem: null })
})
