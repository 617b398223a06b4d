/*
 * Converts a small plain database and checks the result from several sides. One test decrypts the
 * first page by hand, others rebuild the folder as a power cut would leave it and let
 * `resumeEncryption` sort it out, and the rest offer wrong keys or unacceptable copies. Most start
 * from `converted`, which leaves the plain original beside the encrypted file.
 */
import crypto from 'node:crypto'
import fs from 'node:fs'
import { expect, test } from 'vitest'
import { openEncrypted } from './connection'
import { encryptPlainDatabase, resumeEncryption, verifyEncryptedCopy } from './encrypt'
import { fileKind } from './files'
import { emptyFolder, writePlainDatabase } from './fixtures'

const key = crypto.createHash('sha256').update('a key').digest()

function converted() {
  const place = emptyFolder()
  writePlainDatabase(place, 'plain.db')
  fs.copyFileSync(place.file('plain.db'), place.file('db'))
  encryptPlainDatabase(place.open, place.file('db'), key, place.log)
  return place
}

/** Page encryption told from its published description, without the library that wrote the file. */
function firstPage(file: string) {
  const page = fs.readFileSync(file).subarray(0, 4096)
  // The salt takes the place of the first 16 bytes and is not encrypted. The page ends with 80
  // reserved bytes: 16 for the initialization vector, then 64 for the MAC.
  const salt = page.subarray(0, 16)
  const macKey = crypto.pbkdf2Sync(
    key,
    salt.map((byte) => byte ^ 0x3a),
    2,
    32,
    'sha512',
  )
  const mac = crypto
    .createHmac('sha512', macKey)
    .update(page.subarray(16, -64))
    .update(Buffer.from([1, 0, 0, 0]))
  expect(mac.digest().equals(page.subarray(-64))).toBe(true)
  // Bytes 16 to 4016 are 4000, a whole number of 16-byte blocks, so there is no padding to remove.
  const cipher = crypto.createDecipheriv('aes-256-cbc', key, page.subarray(-80, -64)).setAutoPadding(false)
  return Buffer.concat([cipher.update(page.subarray(16, -80)), cipher.final()])
}

test('the file has the pages of SQLCipher 4 under the raw key', () => {
  // Decryption starts after the salt, so index 0 here is byte 16 of the database header and index
  // 4 is byte 20.
  const plain = firstPage(converted().file('db'))
  // Page size 4096 and 80 reserved bytes, as the header of a database tells them.
  expect([plain.readUInt16BE(0), plain[4]]).toEqual([4096, 80])
  expect(plain.toString('latin1')).toContain('CREATE TABLE sold')
})

/** What lies in the folder when the power fails at each point of a conversion. */
test.each([
  ['while the copy is written', { db: 'plain', 'db.encrypting': 'half' }, 'plain'],
  [
    'before the copy takes its place',
    { 'db.plain-safety': 'plain', 'db.encrypting': 'encrypted' },
    'encrypted',
  ],
  ['with a damaged copy', { 'db.plain-safety': 'plain', 'db.encrypting': 'half' }, 'plain'],
  ['with no copy left', { 'db.plain-safety': 'plain' }, 'plain'],
  ['with an empty file in its place', { db: 'nothing', 'db.plain-safety': 'plain' }, 'plain'],
  ['before the plain file is shredded', { db: 'encrypted', 'db.plain-safety': 'plain' }, 'encrypted'],
] as const)('power lost %s', (_, files, kind) => {
  const place = converted()
  // Read into memory before the files are removed. The half copy ends at byte 5000, inside its
  // second page of 4096.
  const content = {
    plain: fs.readFileSync(place.file('plain.db')),
    encrypted: fs.readFileSync(place.file('db')),
    half: fs.readFileSync(place.file('db')).subarray(0, 5000),
    nothing: '',
  }
  for (const name of ['db', 'plain.db']) fs.rmSync(place.file(name))
  for (const [name, what] of Object.entries(files)) fs.writeFileSync(place.file(name), content[what])

  resumeEncryption(place.open, place.file('db'), key, place.log)
  expect(fileKind(place.file('db'))).toBe(kind)
  // Neither the copy nor the plain safety file may be left over, whichever way the conversion
  // ended.
  expect(fs.readdirSync(place.dir).sort()).toEqual(['backups', 'db'])
  const db =
    kind === 'plain' ? place.open(place.file('db')) : openEncrypted(place.open, place.file('db'), key)
  expect(db.prepare('SELECT sum(total) FROM sold').pluck().get()).toBe(3)
  db.close()
})

test('without its key an encrypted file keeps the plain one beside it', () => {
  const place = converted()
  fs.renameSync(place.file('plain.db'), place.file('db.plain-safety'))
  // With no key, or with one that doesn't open the file, nothing proves that the encrypted file
  // can be read, so the plain one must survive.
  resumeEncryption(place.open, place.file('db'), null, place.log)
  resumeEncryption(place.open, place.file('db'), Buffer.alloc(32), place.log)
  expect(fileKind(place.file('db.plain-safety'))).toBe('plain')
})

// Each row fails at another check: a file that is still plain, a key that doesn't fit, and a count
// of 4 where the table has 3 rows. Null skips the comparison of counts.
test.each([
  ['plain.db', key, null, 'copy_not_encrypted'],
  ['db', Buffer.alloc(32), null, 'file is not a database'],
  ['db', key, { sold: 4 }, 'row_counts_differ'],
])('the copy %s is not accepted', (name, key, counts, error) => {
  const place = converted()
  expect(() => verifyEncryptedCopy(place.open, place.file(name), key, counts)).toThrow(error)
})

test('a wrong key leaves the log of the last sales alone', () => {
  const place = converted()
  const till = openEncrypted(place.open, place.file('db'), key)
  till.pragma('journal_mode = WAL')
  till.exec('INSERT INTO sold (total) VALUES (9)')
  // Copied while the till is open, because closing the last connection would move the log into the
  // file and delete it.
  for (const suffix of ['', '-wal']) fs.copyFileSync(place.file(`db${suffix}`), place.file(`left${suffix}`))
  till.close()
  expect(() => openEncrypted(place.open, place.file('left'), Buffer.alloc(32))).toThrow()
  const again = openEncrypted(place.open, place.file('left'), key)
  // Three rows from the fixture and the one inserted above, which must have outlived the failed
  // opening.
  expect(again.prepare('SELECT count(*) FROM sold').pluck().get()).toBe(4)
  again.close()
})
