/*
 * Tests the HTTP bridge between the page and the handlers of the till, with a real server on the
 * local machine. Each test gets a new registry and server; calls go through the page's own client,
 * through plain fetch or, for requests that fetch would not send, through a raw socket. The client
 * gets a replaced fetch where an answer has to be measured, lost or refused.
 */
import { connect } from 'node:net'
import { memoryLog } from '@zoltpos/runtime/log'
import { LongList } from '@zoltpos/runtime/long-list'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createBridge } from '../../www/shell/bridge'
import { type BridgeServer, startBridge } from './bridge'
import { createRegistry, type Registry } from './registry'

const context = { sender: { id: 1 }, senderFrame: { url: 'http://till/' } }
let server: BridgeServer
let registry: Registry
let base: string

// Port 0 lets the system choose a free one, so the address can be put together only after the
// server has started.
beforeEach(async () => {
  const log = memoryLog()
  registry = createRegistry(log)
  server = await startBridge({ registry, log, port: 0, token: 'right', origin: 'http://till', context })
  base = `http://127.0.0.1:${server.port()}`
})
afterEach(() => server.close())

/**
 * Goes past the page's client, so that a test can send a wrong token or a broken body and see the
 * bare status.
 */
const post = async (body: string) => {
  const answer = await fetch(`${base}/invoke`, { method: 'POST', body })
  return [answer.status, await answer.json()]
}

test('a call reaches its handler with absent arguments in their place', async () => {
  // JSON turns undefined in a list into null. The handler reports which arguments arrive as
  // undefined, so a null in the second place would fail.
  registry.handle('db:orders:list', (...args) => args.map((arg) => arg === undefined))
  const page = createBridge({ base, token: 'right' })
  expect(await page.invoke('db:orders:list', ['a', undefined, 3])).toEqual([false, true, false])
})

test('a call that comes before its handler is held until it is there', async () => {
  const answer = createBridge({ base, token: 'right' }).invoke('app:version', [])
  // The handler is registered 120 ms after the call, which must wait that long instead of failing
  // as unknown.
  setTimeout(() => registry.handle('app:version', () => '1.2'), 120)
  expect(await answer).toBe('1.2')
})

test('strangers, broken bodies and failing handlers each get their own answer', async () => {
  registry.handle('db:x', () => {
    // A thrown string has no message property, yet its text must reach the caller.
    throw 'plain text'
  })
  expect(await post('{"token":"wrong","channel":"db:x"}')).toEqual([403, { ok: false, error: 'forbidden' }])
  expect(await post('{"token":"right"}')).toEqual([403, { ok: false, error: 'forbidden' }])
  expect(await post('not json')).toEqual([400, { ok: false, error: 'bad_request' }])
  // The request itself was in order, so the status is 200 and the failure stands in the body.
  expect(await post('{"token":"right","channel":"db:x"}')).toEqual([200, { ok: false, error: 'plain text' }])
  expect((await fetch(`${base}/events?token=wrong`)).status).toBe(403)
  expect((await fetch(`${base}/elsewhere`)).status).toBe(404)
})

test('of what a page from elsewhere posts, or anybody without the key, next to nothing is read', async () => {
  registry.handle('db:x', (text) => String(text).length)
  // Answers the status and whether less than half of the body was asked for. The body is one valid
  // call whose argument grows by 64 KiB a pull up to 16 MiB.
  const sent = async (headers: Record<string, string>, token: string) => {
    let bytes = 0
    const body = new ReadableStream({
      start: (call) => call.enqueue(Buffer.from(`{"token":"${token}","channel":"db:x","args":["`)),
      pull(call) {
        bytes += 65_536
        call.enqueue(Buffer.alloc(65_536, 'a'))
        // Until then the JSON stays open; the closing part goes out with the last block.
        if (bytes < 16 * 1024 * 1024) return
        call.enqueue(Buffer.from('"]}'))
        call.close()
      },
    })
    // Node's fetch takes a stream as body only with duplex set to half.
    const options = { method: 'POST', headers, body, duplex: 'half' } as RequestInit
    // The server may cut the connection while the body is still being sent, and fetch then
    // rejects. That counts as an answer here.
    const answer = await fetch(`${base}/invoke`, options).then(
      ({ status }) => status,
      () => 'cut off',
    )
    // The count includes what buffers on the way have swallowed, so the limit is 8 MiB and not
    // zero.
    return [answer, bytes < 8 * 1024 * 1024]
  }
  // Shows that the measure works: with the right token the whole body is taken and the handler
  // answers.
  expect(await sent({}, 'right')).toEqual([200, false])
  expect(await sent({ origin: 'http://till' }, 'right')).toEqual([200, false])
  expect((await sent({}, 'wrong'))[1]).toBe(true)
  expect((await sent({ origin: 'https://elsewhere.example' }, 'right'))[1]).toBe(true)
  // Browsers send the word null as origin for pages without one of their own, such as sandboxed
  // frames. It must not pass for a missing header.
  expect(await (await fetch(`${base}/invoke`, { method: 'POST', headers: { origin: 'null' } })).status).toBe(
    403,
  )
})

test('a guest reaches its own channels until it leaves, is told from the interface, and hears nothing', async () => {
  const callers: (number | undefined)[] = []
  // Both channels note their caller, so a refused call that got through to its handler would show
  // up in the list.
  for (const channel of ['rdphost:init', 'db:settings:get'])
    registry.handle(channel, () => void callers.push(registry.caller()?.sender.id))
  const { token, context: guest, leave } = server.admit(['rdphost:init'])
  const call = async (channel: string) => (await post(JSON.stringify({ token, channel })))[0]
  expect([await call('rdphost:init'), await call('db:settings:get')]).toEqual([200, 403])
  expect((await fetch(`${base}/events?token=${token}`)).status).toBe(403)
  leave()
  expect(await call('rdphost:init')).toBe(403)
  // One entry for three calls: the other channel and the call after leaving were stopped before
  // any handler.
  expect(callers).toEqual([guest.sender.id])
  expect(guest.sender.id).not.toBe(context.sender.id)
})

test('a customer display that connects late gets the merged state first', async () => {
  server.broadcast('customer-display:state', [{ mode: 'cart', total: 5 }])
  // Changes only the total. The mode of the first message must survive, since nobody was listening
  // to either.
  server.broadcast('customer-display:state', [{ total: 7 }])
  const stream = await fetch(`${base}/events?token=right`)
  const reader = stream.body!.getReader()
  let text = ''
  // The greeting and the state may arrive in separate chunks, so it reads on until the state has
  // come.
  while (!text.includes('total')) text += new TextDecoder().decode((await reader.read()).value)
  await reader.cancel()
  expect(text).toBe(
    ': ok\n\ndata: {"channel":"customer-display:state","args":[{"mode":"cart","total":7}]}\n\n',
  )
})

test('a long list travels once, until it is another one', async () => {
  // Each word is one chunk of the list's text. The first list is cut before a comma, so chunks
  // need not end where a number does.
  const rows = (text: string) => new LongList<number>(text.split(' ').map((part) => Buffer.from(part)))
  const lists = [rows('1,2 ,3'), rows('4')]
  const sizes: number[] = []
  const counted: typeof fetch = async (url, init) => {
    const answer = await fetch(url, init)
    // Reads a clone, because a body can be read once and the client still needs the original.
    sizes.push((await answer.clone().text()).length)
    return answer
  }
  registry.handle('db:products:list', () => lists[0])
  const page = createBridge({ base, token: 'right', fetch: counted })
  const first = await page.invoke('db:products:list', [])
  expect(first).toEqual([1, 2, 3])
  // toBe asks for the very same array, so the client has kept its list. The second answer is under
  // 30 characters long.
  expect(await page.invoke('db:products:list', [])).toBe(first)
  expect(sizes.at(-1)).toBeLessThan(30)
  // The handler reads the first place at each call, so from here on it answers the other list.
  lists.shift()
  expect(await page.invoke('db:products:list', [])).toEqual([4])
})

test('a sale whose answer was lost is not sent again', async () => {
  let calls = 0
  const lossy: typeof fetch = async (url, init) => {
    const answer = await fetch(url, init)
    // The request has reached the server by now and only its answer is thrown away. Bodies that
    // contain "send" pass untouched and are not counted.
    if (!String(init?.body).includes('"send"')) {
      calls++
      throw new TypeError('connection reset')
    }
    return answer
  }
  registry.handle('db:receipts:create', () => ({ id: 'r1' }))
  // The pause returns at once, so a client that did try again would do so without delay and be
  // counted.
  const page = createBridge({ base, token: 'right', fetch: lossy, pause: async () => {} })
  await expect(page.invoke('db:receipts:create', [])).rejects.toThrow('connection reset')
  expect(calls).toBe(1)
})

test('a page waits for a main process that is still starting', async () => {
  let refusals = 3
  const late: typeof fetch = async (url, init) => {
    // The first three tries fail before anything reaches the server, so unlike a lost answer they
    // may be repeated.
    if (refusals-- > 0) throw new TypeError('refused')
    return fetch(url, init)
  }
  registry.handle('app:version', () => '1.2')
  const page = createBridge({ base, token: 'right', fetch: late, pause: async () => {} })
  expect(await page.invoke('app:version', [])).toBe('1.2')
})

test('no request ends the till or fills its memory', async () => {
  const port = server.port()
  // Answers the status line, or an empty text when the connection closes without a reply.
  const raw = (text: string) =>
    new Promise<string>((done) => {
      let heard = ''
      const socket = connect(port, '127.0.0.1', () => socket.write(text))
      socket.on('data', (chunk) => {
        heard += chunk
      })
      // A socket error without a listener would be thrown and end the test run. The close event
      // follows and settles the promise.
      socket.on('error', () => {})
      socket.on('close', () => done(heard.split('\r\n')[0]!))
    })
  // The server is asked to close after its answer, as the promise waits for the end of the
  // connection.
  const head = 'Host: till\r\nConnection: close\r\n'
  expect(await raw(`GET // HTTP/1.1\r\n${head}\r\n`)).toBe('HTTP/1.1 404 Not Found')
  expect(await raw(`GET http://:x/ HTTP/1.1\r\n${head}\r\n`)).toBe('HTTP/1.1 400 Bad Request')
  // Announces 1.5 GB and sends one byte. The connection must end without an answer instead of
  // waiting for the rest.
  expect(await raw(`POST /invoke HTTP/1.1\r\n${head}Content-Length: 1500000000\r\n\r\n{`)).toBe('')
  // The server still answers an ordinary request after the odd ones.
  expect((await fetch(`${base}/elsewhere`)).status).toBe(404)
})
