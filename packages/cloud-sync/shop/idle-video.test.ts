/*
 * Runs the film download against a small local web server, with a temporary folder as the cache.
 * The tests cover the file's name, the limit on silence, a broken transfer, a redirect, the
 * removal of old films and the network address that requests leave from. The till's clock is moved
 * by hand, so two minutes of silence cost no real time, while the bytes really travel and have to
 * be polled for.
 */
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createServer, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { openTestStore } from '@zoltpos/local-db/testing'
import { noCloud } from '@zoltpos/till/cloud'
import { testTill } from '@zoltpos/till/testing'
import { expect, onTestFinished, test } from 'vitest'
import { ensureIdleVideoCached, videoFileName } from './idle-video'

// The type is read from the path alone, so '.mp4' in the query doesn't count and '.WEBM' becomes
// 'webm'. The version loses all but letters and digits: 'v-1.2' gives 'v12'.
test.each([
  ['https://shop.test/a.WEBM?x=.mp4', 'v-1.2', 'v12.webm'],
  ['https://shop.test/film', 'v2', 'v2.mp4'],
  ['https://shop.test/a.mp4', '', '6d9b6d'],
])('the film of %s in version "%s" is kept as %s', (url, version, name) => {
  // Without a version the name comes from the SHA-1 of the address, and only its form is checked:
  // forty hex digits.
  expect(videoFileName(url, version)).toMatch(version ? name : /^[\da-f]{40}\.mp4$/)
})

test('a film may take as long as the line needs, but not be silent', async () => {
  let film: ServerResponse | undefined
  const server = createServer((_, reply) => {
    film = reply
    // The headers go out at once, so the download is waiting for bytes while the test decides when
    // they come.
    reply.writeHead(200, { 'Content-Length': 9 }).flushHeaders()
  })
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done))
  // The inner folder doesn't exist yet; the download has to create it.
  const folder = join(mkdtempSync(join(tmpdir(), 'idle-')), 'idle-cache')
  onTestFinished(() => {
    server.close()
    rmSync(join(folder, '..'), { recursive: true, force: true })
  })
  const till = { ...testTill(openTestStore()), folder }
  till.settings.set('pos.idle_media_type', 'video')
  till.settings.set('pos.idle_video_url', `http://127.0.0.1:${(server.address() as AddressInfo).port}/a`)
  till.settings.set('pos.idle_video_version', 'v1')
  const part = join(folder, 'v1.mp4.part')
  const received = () => expect.poll(() => existsSync(part) && readFileSync(part, 'utf8'))

  const slow = ensureIdleVideoCached(till)
  await expect.poll(() => film).toBeTruthy()
  for (const so of ['who', 'wholef']) {
    // Each entry is all that should have arrived so far, so only its last three letters are new:
    // 'who', then 'lef'.
    film!.write(so.slice(-3))
    await received().toBe(so)
    // Twice 100 seconds is more than the 120 allowed, so this passes only if each piece starts the
    // wait anew. The poll before it makes sure that the piece was heard before time moves on.
    await till.clock.advance(100_000)
  }
  film!.end('ilm')
  await slow
  expect(readFileSync(join(folder, 'v1.mp4'), 'utf8')).toBe('wholefilm')

  till.settings.set('pos.idle_video_version', 'v2')
  // Emptied so that the poll below waits for the second request and doesn't find the first reply.
  film = undefined
  // The expectation is attached before the clock moves, so the rejection is already awaited when
  // it comes.
  const silent = expect(ensureIdleVideoCached(till)).rejects.toThrow()
  await expect.poll(() => film).toBeTruthy()
  await till.clock.advance(120_000)
  await silent
})

test('a film is kept whole, once, and only while it is the one that is wanted', async () => {
  let cut = true
  let asked = 0
  const from = new Set<string | undefined>()
  const server = createServer(({ url, socket }, reply) => {
    from.add(socket.remoteAddress)
    // Only requests for the film itself are counted, not the redirect that leads to them.
    if (url === '/a.mp4') return void reply.writeHead(302, { Location: '/stored' }).end()
    asked++
    reply.writeHead(200, { 'Content-Length': 9 })
    // Four of the nine promised bytes arrive before the line breaks, so the download must fail and
    // leave no address in the settings.
    if (cut) reply.write('half', () => reply.destroy())
    else reply.end('wholefilm')
  })
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done))
  const folder = join(mkdtempSync(join(tmpdir(), 'idle-')), 'idle-cache')
  onTestFinished(() => {
    server.close()
    rmSync(join(folder, '..'), { recursive: true, force: true })
  })
  // The card that leads to the internet isn't the one that the system would take.
  const cloud = { ...noCloud, localAddress: () => '127.0.0.9' }
  const till = { ...testTill(openTestStore(), { cloud }), folder }
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/a.mp4`
  till.settings.set('pos.idle_media_type', 'video')
  till.settings.set('pos.idle_video_url', url)
  till.settings.set('pos.idle_video_version', 'v1')
  await expect(ensureIdleVideoCached(till)).rejects.toThrow()
  expect(till.settings.get('pos.idle_media_base64')).toBeNull()

  cut = false
  mkdirSync(folder, { recursive: true })
  // A film of an earlier version, which has to go once the new one is whole.
  writeFileSync(join(folder, 'v0.mp4'), 'old')
  await ensureIdleVideoCached(till)
  // Finds 'v1.mp4' in place and asks for nothing: the two requests counted are the broken one and
  // the whole one.
  await ensureIdleVideoCached(till)
  const address = till.settings.text('pos.idle_media_base64')
  expect([readdirSync(folder), readFileSync(fileURLToPath(address), 'utf8'), asked]).toEqual([
    ['v1.mp4'],
    'wholefilm',
    2,
  ])
  // The redirected request has to leave from the chosen address too, not just the first.
  expect([...from]).toEqual(['127.0.0.9'])
})
