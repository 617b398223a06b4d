import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { serveFilm } from './films'

test('a player gets the part of a film that it asks for, and nothing else of the machine', async () => {
  const folder = join(mkdtempSync(join(tmpdir(), 'films-')), 'idle-cache')
  mkdirSync(folder)
  writeFileSync(join(folder, 'v1.mp4'), '0123456789')
  writeFileSync(join(folder, '..', 'secret.mp4'), 'secret')
  const server = createServer((request, reply) => void serveFilm(folder, request, reply))
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done))
  onTestFinished(() => void server.close())
  const ask = async (path: string, range?: string) => {
    const { port } = server.address() as AddressInfo
    const answer = await fetch(`http://127.0.0.1:${port}${path}`, { headers: range ? { Range: range } : {} })
    return [answer.status, await answer.text()]
  }
  expect(await ask('/idle-cache/v1.mp4')).toEqual([200, '0123456789'])
  expect(await ask('/idle-cache/v1.mp4', 'bytes=2-5')).toEqual([206, '2345'])
  expect(await ask('/idle-cache/v1.mp4', 'bytes=8-')).toEqual([206, '89'])
  expect(await ask('/idle-cache/v1.mp4', 'bytes=10-')).toEqual([416, ''])
  for (const path of ['/idle-cache/..%2Fsecret.mp4', '/idle-cache/v2.mp4', '/secret.mp4']) {
    expect(await ask(path)).toEqual([404, ''])
  }
})
