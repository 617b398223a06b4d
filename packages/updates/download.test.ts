/*
 * Runs the downloader against a small update server that can be told to misbehave. Each test gets
 * a server and an empty folder from `offered`, sets a fault and then looks at both the error and
 * the folder. A fault lasts over several requests until the next call of `fault` replaces or
 * clears it.
 */
import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { downloadVerified, getJson } from './download'
import { newFolder, newUpdateServer } from './testing'

/**
 * Without a `localAddress` a request is tried only once, so each fault is met by a single
 * download.
 */
const line = { userAgent: 'ZoltPos/1.0.0 (linux; x86_64)' }
const file = Buffer.from('a release that is a little longer than a word')
/**
 * Well-formed with its 64 digits, but not the hash of `file`.
 */
const sha256 = '9b'.padEnd(64, '0')

async function offered() {
  const server = await newUpdateServer()
  server.publish({ version: '2.1.0', file, filename: 'till.bin' })
  const folder = newFolder()
  const url = `${new URL(server.api).origin}/files/zoltpos/till.bin`
  const fetch = (expected = {}, from = url) => downloadVerified(from, join(folder, 'new.bin'), expected, line)
  return { server, folder, url, fetch }
}

test('a download that is cut off, changed or refused leaves nothing behind; the next one is whole', async () => {
  const { server, folder, url, fetch } = await offered()
  const failures = []
  // The last fault redirects to its own address: the first request and five redirects all get it,
  // and the sixth answer ends in 'too_many_redirects'.
  for (const fault of [
    { line: 'cut' },
    { status: 404 },
    { status: 304 },
    { status: 302, location: 'http://127.0.0.1/till.bin' },
    { status: 302, location: url },
  ] as const) {
    server.fault(fault)
    // A download that succeeded by mistake would put its result into the list, and the comparison
    // below would show it.
    failures.push(await fetch().catch((error) => error.message))
  }
  server.fault()
  failures.push(await fetch({ sha256 }).catch((error) => error.message))
  // The message names the bytes counted so far, so the text expected below relies on all 45 bytes
  // coming in one chunk.
  failures.push(await fetch({ size: 3 }).catch((error) => error.message))
  failures.push(await fetch({}, 'http://127.0.0.1/till.bin').catch((error) => error.message))
  expect(failures).toEqual([
    'response_aborted',
    'http_404',
    'http_304',
    'insecure_url',
    'too_many_redirects',
    'sha256_mismatch',
    `size_mismatch (${file.length} ≠ 3)`,
    'insecure_url',
  ])
  expect(readdirSync(folder)).toEqual([])

  const got = await fetch({ size: file.length })
  expect(got.size).toBe(file.length)
  expect(readFileSync(join(folder, 'new.bin'))).toEqual(file)
})

test('a download may be slow, but not silent', async () => {
  const { server, folder, url } = await offered()
  const patience = { ...line, silenceMs: 300 }
  server.fault({ line: 'silent' })
  await expect(downloadVerified(url, join(folder, 'new.bin'), {}, patience)).rejects.toThrow('timeout')
  expect(readdirSync(folder)).toEqual([])
  server.fault({ speed: 80 })
  await downloadVerified(url, join(folder, 'new.bin'), { size: file.length }, patience)
})

test('a till whose chosen network is gone downloads over any other', async () => {
  const { folder, url } = await offered()
  // An address from a range reserved for documentation: the request can't leave from it, and the
  // second try goes without it.
  const dead = { ...line, localAddress: '203.0.113.7' }
  await downloadVerified(url, join(folder, 'new.bin'), {}, dead)
  expect(existsSync(join(folder, 'new.bin'))).toBe(true)
})

test('an answer without an end fills neither the memory nor the disk', async () => {
  const { server, folder, fetch } = await offered()
  server.fault({ line: 'endless' })
  // Two different limits are met here: `getJson` stops at the longest answer it will hold in
  // memory, the download at the size it was told to expect.
  await expect(getJson(`${server.api}/projects/zoltpos/check`, line)).rejects.toThrow('too long')
  await expect(fetch({ size: 1_000_000 })).rejects.toThrow('size_mismatch')
  expect(readdirSync(folder)).toEqual([])
})
