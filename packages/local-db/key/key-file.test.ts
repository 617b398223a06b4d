/*
 * Checks how the stored key file reads back and when writing one is refused. The table builds
 * files by hand to pin which content leads to which result of `readKey`, while the last two tests
 * go through `writeKeyFile` with a storage that is absent or broken.
 */
import fs from 'node:fs'
import { expect, test } from 'vitest'
import { emptyFolder } from '../file/fixtures'
import { noSecureStorage } from '../vault'
import { keyIdOf, readKey, writeKeyFile } from './key-file'

const key = Buffer.alloc(32, 0xab)
const keyId = keyIdOf(key)

// Each row is spread over a valid `v` and `key_id`, so it names only what differs. The row with
// `v: 2` replaces the version, and then not even the id is believed.
test.each([
  [{ plain: key.toString('hex').toUpperCase() }, { status: 'ok', keyId, protection: 'strong' }],
  [{ plain: 'ab' }, { status: 'unreadable', reason: 'corrupt', keyId }],
  [{ plain: '00'.repeat(32) }, { status: 'unreadable', reason: 'corrupt', keyId }],
  [{}, { status: 'unreadable', reason: 'corrupt', keyId }],
  [
    { v: 2, plain: key.toString('hex') },
    { status: 'unreadable', reason: 'corrupt', keyId: null },
  ],
  [{ sealed: 'AAAA' }, { status: 'unreadable', reason: 'storage_unavailable', keyId }],
])('a key file with %o reads as %o', (members, read) => {
  const { dir, file } = emptyFolder()
  fs.writeFileSync(file('zoltpos-data.key'), JSON.stringify({ v: 1, key_id: keyId, ...members }))
  expect(readKey(dir, noSecureStorage)).toMatchObject(read)
})

test('without secure storage the key is kept in the clear and says so', () => {
  const place = emptyFolder({ storage: noSecureStorage })
  writeKeyFile(place.dir, key, place)
  expect(readKey(place.dir, noSecureStorage)).toEqual({ status: 'ok', key, keyId, protection: 'none' })
})

test('a key that the system seals but can not open again is never used', () => {
  // 'x' comes back instead of 64 hex digits, so the reading that follows the write answers
  // 'corrupt' and the write throws.
  const broken = {
    isEncryptionAvailable: () => true,
    encryptString: () => Buffer.from('x'),
    decryptString: () => 'x',
  }
  const place = emptyFolder({ storage: broken })
  expect(() => writeKeyFile(place.dir, key, place)).toThrow('key_file_unreadable_after_write')
})
