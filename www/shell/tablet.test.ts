import { expect, test, vi } from 'vitest'
import type { Bridge } from './bridge'
import { isCustomerDisplay } from './customer-display-window'
import { takeKey } from './page-key'
import { startTablet, type TabletShell } from './tablet'

function setUp({ hash = '', answers = {} as Record<string, unknown> } = {}) {
  const native = {
    port: 1,
    token: 't',
    timeZone: 'Europe/Brussels',
    openUrl: vi.fn(),
    installApk: vi.fn(),
    openDateSettings: vi.fn(),
    askBluetooth: vi.fn(),
  } satisfies TabletShell
  const asked: unknown[][] = []
  // An answer that is an Error is thrown, so a test can let one channel fail; a channel without an
  // answer gives null, which the clock check reads as no problem.
  const bridge = {
    async invoke(channel: string, args: unknown[]) {
      asked.push([channel, ...args])
      const answer = answers[channel]
      if (answer instanceof Error) throw answer
      return answer ?? null
    },
    receive: vi.fn(),
  } as unknown as Bridge
  const page = {
    location: { href: 'https://app.local/', pathname: '/', search: '', hash },
    document: { getElementById: () => null },
    fetch: vi.fn(async () => new Response('own')),
    setInterval: vi.fn(),
    addEventListener: vi.fn(),
  }
  // Starting replaces `page.fetch` and, outside the customer's window, asks for the clock status
  // at once, so `asked` already holds one entry before a test does anything.
  const tablet = startTablet(native, bridge, page as unknown as Window & typeof globalThis)
  return { native, asked, bridge, page, tablet }
}

test('a sale that the clock forbids says so in the language of the till, and the clock is looked at again', async () => {
  const { tablet, asked } = setUp({
    answers: {
      'db:receipts:create': { ok: false, message: 'clock_timezone' },
      'db:settings:get': 'nl-BE',
    },
  })
  const answer = await tablet.invoke('db:receipts:create', [])
  expect(answer).toEqual({ ok: false, message: 'Verkoop geblokkeerd: verkeerde tijd' })
  // One check comes from the start of the tablet and one from the refused sale. The second isn't
  // awaited by `invoke`, but its question is recorded before the answer comes back.
  expect(asked.filter(([channel]) => channel === 'zuvo:clock-status')).toHaveLength(2)
})

test("the tablet opens pages and installs packages, but not from the customer's window", () => {
  const till = setUp()
  till.tablet.receive('zuvo:open-url', ['https://zoltpos.example'])
  expect(till.native.openUrl).toHaveBeenCalledWith('https://zoltpos.example')
  till.tablet.receive('flags:changed', [])
  expect(till.bridge.receive).toHaveBeenCalledWith('flags:changed', [])

  const display = setUp({ hash: '#/customer-display' })
  display.tablet.receive('zuvo:install-apk', ['/data/a.apk'])
  // The install request is dropped: it reaches neither the native shell nor the bridge. The empty
  // `asked` also shows that this window never looks at the clock.
  expect(display.native.installApk).not.toHaveBeenCalled()
  expect(display.bridge.receive).not.toHaveBeenCalled()
  expect(display.asked).toEqual([])
})

test('only what goes to the cloud goes through the main process', async () => {
  const answers: Record<string, unknown> = {
    'cloud:primary-base': 'https://cloud.example',
    'zuvo:api-fetch': { status: 201, contentType: 'application/json', body: '{"a":1}' },
  }
  const { page, asked } = setUp({ answers })
  // Read after `setUp`, because the start has put its own function in place of the mock.
  const fetch = page.fetch as unknown as typeof globalThis.fetch
  const reply = await fetch('https://cloud.example/x', { method: 'POST', headers: { A: 'b' }, body: 'text' })
  expect([reply.status, await reply.json()]).toEqual([201, { a: 1 }])
  // The header went in as "A" and comes out as "a": `Headers` lowers the names before they are
  // copied into the request.
  expect(asked.at(-1)).toEqual([
    'zuvo:api-fetch',
    { url: 'https://cloud.example/x', method: 'POST', headers: { a: 'b' }, body: 'text' },
  ])
  expect(await (await fetch('https://other.example')).text()).toBe('own')
  expect(await (await fetch('assets/fr.json')).text()).toBe('own')
  // The bridge looks into this same object at each call, so the change takes effect without a new
  // `setUp`. The caller sees the error of an ordinary failed fetch, not "host_not_allowed".
  answers['zuvo:api-fetch'] = new Error('host_not_allowed')
  await expect(fetch('https://cloud.example/x')).rejects.toThrow('Failed to fetch')
})

test('the key of the desktop leaves the address at once and outlives a reload', () => {
  const kept = new Map<string, string>()
  // `set` needs its Map as `this`, hence the bind; `getItem` turns undefined into null as real
  // storage does.
  const storage = { getItem: (key: string) => kept.get(key) ?? null, setItem: kept.set.bind(kept) }
  const history = { replaceState: vi.fn() }
  const take = (hash: string) =>
    takeKey(
      { pathname: '/', search: '', hash } as Location,
      history as unknown as History,
      storage as unknown as Storage,
    )
  // The order of the calls counts. With empty storage there is no key; the second call stores one;
  // the third stands for the reload, with a route but no key in the address, and gets the stored
  // one.
  expect(take('')).toBeNull()
  expect(take('#key=s3cret&route=/customer-display')).toBe('s3cret')
  expect(history.replaceState).toHaveBeenCalledWith(null, '', '/#/customer-display')
  expect(take('#/tables')).toBe('s3cret')
})

// Each row changes part of an otherwise plain address. The last shows that the `customer`
// parameter must have the right value: its presence alone doesn't make a customer's window.
test.each([
  [{ pathname: '/customer-display' }, true],
  [{ hash: '#customer-display' }, true],
  [{ hash: '#/customer-display' }, true],
  [{ search: '?customer=1' }, true],
  [{ hash: '#/login', search: '?customer=0' }, false],
])("the customer's window at %o: %s", (address, customer) =>
  expect(isCustomerDisplay({ pathname: '/', hash: '', search: '', ...address })).toBe(customer),
)
