/*
 * Puts the till's web server under load through raw sockets that break off, crowd in or don't
 * wait, and checks the address and body helpers as plain functions. Each server test opens its own
 * till and has its server stopped even when an expectation fails. An ordinary `fetch` among the
 * misbehaving sockets shows that others are still served. The socket counts hang on the limits of
 * the server: 40 connections from one address, 500 in all, 4 unanswered requests on one.
 */
import { once } from 'node:events'
import { connect } from 'node:net'
import { expect, onTestFinished, test } from 'vitest'
import { shopTill } from '../testing'
import { directedBroadcast, isSelfHost, listLanCandidates } from './addresses'
import { parseJsonSafe } from './body'

// An empty JSON body is read as one without members, so the route itself refuses it with 401. The
// last body has 20,011 bytes, which the default limit of 256 KiB would let through: the route has
// to set a lower one.
test.each([
  ['half a record', 'application/json', '{', 400],
  ['a form', 'application/x-www-form-urlencoded', 'code=1', 415],
  ['nothing', 'application/json', '', 401],
  ['more than a phone has to say', 'application/json', JSON.stringify({ code: 'x'.repeat(20_000) }), 413],
])('a stranger who sends %s is refused', async (_, type, body, status) => {
  const { url, lan } = await shopTill()
  onTestFinished(() => lan.stopServer())
  const answer = await fetch(`${url}/phone/pair`, { method: 'POST', headers: { 'Content-Type': type }, body })
  expect([answer.status, (await answer.json()).ok]).toEqual([status, false])
  expect((await fetch(`${url}/api/services`)).status).toBe(200)
})

test('one phone with half-open connections keeps nobody out, and nobody sends what he may not', async () => {
  // `shopTill` spreads its options last, so an explicit undefined lifts the restriction to the
  // loopback address.
  const { url, lan } = await shopTill({ only: undefined })
  onTestFinished(() => lan.stopServer())
  const port = Number(new URL(url).port)
  const sockets = Array.from({ length: 60 }, () =>
    connect({ port, host: '127.0.0.1', localAddress: '127.0.0.9' }),
  )
  // Without the blank line that ends the headers no request ever begins. 40 of these connections
  // are held open and 20 wait, all counted under an address other than that of `fetch`.
  for (const socket of sockets) socket.on('error', () => {}).write('GET /book HTTP/1.1\r\n')
  await Promise.all(sockets.map((socket) => once(socket, 'connect')))
  expect((await fetch(`${url}/api/services`)).status).toBe(200)
  for (const socket of sockets) socket.destroy()

  // Refused before a word of the order is sent.
  const stranger = connect({ port, host: '127.0.0.1' })
  // Announces 900,000 bytes and sends none. An answer can come only because the route's `admits`
  // is asked before the body is read.
  stranger.write(
    'POST /phone/orders HTTP/1.1\r\nHost: till\r\nContent-Type: application/json\r\nContent-Length: 900000\r\n\r\n',
  )
  const [answer] = await once(stranger, 'data')
  expect(String(answer)).toContain('401 Unauthorized')
  stranger.destroy()
})

test('whoever asks on without waiting for answers gets none', async () => {
  const { url, lan } = await shopTill()
  onTestFinished(() => lan.stopServer())
  const phone = connect({ port: Number(new URL(url).port), host: '127.0.0.1' })
  let heard = ''
  phone
    .on('error', () => {})
    .on('data', (bytes) => {
      heard += bytes
    })
  // The fifth request is counted before the first is answered, and the server destroys the socket.
  // The answers to the earlier ones are then dropped.
  phone.write('GET /api/services HTTP/1.1\r\nHost: till\r\n\r\n'.repeat(200))
  await new Promise<void>((done) => phone.once('close', () => done()))
  expect(heard).toBe('')
  expect((await fetch(`${url}/api/services`)).status).toBe(200)
})

test('one device with many addresses shuts nobody out', async () => {
  const { url, lan } = await shopTill()
  onTestFinished(() => lan.stopServer())
  const port = Number(new URL(url).port)
  const endless =
    'POST /api/book HTTP/1.1\r\nHost: till\r\nContent-Type: application/json\r\nContent-Length: 99\r\n\r\n'
  // 520 over 13 addresses makes exactly 40 each, so no single address exceeds its share and only
  // the limit for all of them can help.
  const sockets = Array.from({ length: 520 }, (_, at) =>
    connect({ port, host: '127.0.0.1', localAddress: `127.0.1.${1 + (at % 13)}` }),
  )
  onTestFinished(() => {
    for (const socket of sockets) socket.destroy()
  })
  await Promise.all(
    sockets.map((socket) =>
      once(
        socket.on('error', () => {}),
        'connect',
      ),
    ),
  )
  for (const socket of sockets) socket.write(endless)
  expect((await fetch(`${url}/api/services`)).status).toBe(200)
  // From the 501st on, each newcomer costs one older connection: 20 for these sockets and one for
  // the `fetch`. It is polled because a client hears of the closing a little later.
  await expect.poll(() => sockets.filter(({ closed }) => closed).length).toBe(21)
})

test('forty phones behind one router that have ordered keep the next waiter waiting for nothing', async () => {
  const { url, lan } = await shopTill()
  onTestFinished(() => lan.stopServer())
  const phones = Array.from({ length: 40 }, () =>
    connect({ port: Number(new URL(url).port), host: '127.0.0.1' }),
  )
  await Promise.all(
    phones.map((phone) => {
      phone.on('error', () => {}).write('GET /api/services HTTP/1.1\r\nHost: till\r\n\r\n')
      return once(phone, 'data')
    }),
  )
  expect((await fetch(`${url}/api/services`)).status).toBe(200)
  // The `fetch` is the 41st connection from this address. It waits until the oldest idle one is
  // ended, and just that one.
  expect(phones.filter(({ closed }) => closed)).toHaveLength(1)
  for (const phone of phones) phone.destroy()
})

test('ten phones behind one router that open the menu at the same moment are all answered', async () => {
  const { url, lan } = await shopTill()
  onTestFinished(() => lan.stopServer())
  const port = Number(new URL(url).port)
  // A browser takes six connections.
  const sockets = Array.from({ length: 60 }, () =>
    connect({ port, host: '127.0.0.1', localAddress: '127.0.0.9' }),
  )
  for (const socket of sockets) socket.on('error', () => {}).write('GET /api/services HTTP/1.1\r\n')
  await Promise.all(sockets.map((socket) => once(socket, 'connect')))
  // Answered after all of them have come in.
  expect((await fetch(`${url}/api/services`)).status).toBe(200)
  const answers = sockets.map(async (socket) => {
    // 40 requests can be completed at once, while 20 connections wait unread. As long as any wait,
    // answers close their connection, and each place that comes free lets in the next.
    socket.write('Host: till\r\n\r\n')
    // The status stands after the nine characters of "HTTP/1.1 ". The time limit turns a
    // connection that is never let in into a failure.
    return String((await once(socket, 'data', { signal: AbortSignal.timeout(5000) }))[0]).slice(9, 12)
  })
  expect(new Set(await Promise.all(answers))).toEqual(new Set(['200']))
  for (const socket of sockets) socket.destroy()
})

test('a receipt can be fetched for an hour', async () => {
  const { lan, till } = await shopTill()
  onTestFinished(() => lan.stopServer())
  const { url } = lan.door.publishPdf(Buffer.from('%PDF'), 'scontrino-7.pdf')!
  // 59 minutes are within the hour; the two more below make 61.
  await till.clock.advance(59 * 60_000)
  const answer = await fetch(url)
  expect([await answer.text(), answer.headers.get('content-disposition')]).toEqual([
    '%PDF',
    'inline; filename="scontrino-7.pdf"',
  ])
  await till.clock.advance(2 * 60_000)
  expect((await fetch(url)).status).toBe(404)
})

test('no member of a body changes what a record is, however it is written', () => {
  // The third name is `__proto__` with its first underscore as an escape, which a search for the
  // plain name would miss.
  const text = '{"a":{"__proto__":{"x":1},"constructor":1,"\\u005f_proto__":2,"b":3}}'
  expect(JSON.stringify(parseJsonSafe(text))).toBe('{"a":{"b":3}}')
})

const address = (ip: string, internal = false) => [
  { address: ip, family: 'IPv4', internal, netmask: '255.255.255.0' },
]
/**
 * One card for each reason to be left out: internal, virtual by its name, and link-local. The two
 * that remain are sorted by score, 3 for 192.168 and 1 for 10.
 */
const interfaces = {
  lo: address('127.0.0.1', true),
  eth0: address('10.0.0.5'),
  wlan0: address('192.168.1.7'),
  'vEthernet (WSL)': address('192.168.80.1'),
  eth1: address('169.254.3.3'),
} as unknown as Parameters<typeof listLanCandidates>[0]

test('phones are shown the address that the shop is most likely to use', () => {
  expect(listLanCandidates(interfaces).map(({ ip }) => ip)).toEqual(['192.168.1.7', '10.0.0.5'])
  // The mask 240 leaves 15 for hosts, so 5 becomes 5 | 15 = 15, and the last octet becomes 255.
  expect(directedBroadcast('172.16.5.9', '255.255.240.0')).toBe('172.16.15.255')
})

// The port must be given and match. Of names only localhost counts, in any case; everything else
// has to be an address of this machine.
test.each([
  ['192.168.1.7:4000', true],
  ['LOCALHOST:4000', true],
  ['192.168.1.7:4001', false],
  ['192.168.1.7', false],
  ['192.168.1.8:4000', false],
  ['till.local:4000', false],
])('a request to %s is for this till: %s', (host, expected) => {
  expect(isSelfHost(host, 4000, interfaces)).toBe(expected)
})
