/*
 * Checks how the vault rates a machine's key store, seals and reopens texts, and brings staff
 * numbers stored in the clear under seal. Storage fixtures with different names play different
 * machines, so a text sealed with one can't be opened with the other. The last test runs the
 * migration on a database in memory, first through a vault that can't seal and then through one
 * that can, and needs that order to show that nothing is lost in between.
 */
import { memoryLog } from '@zoltpos/runtime/log'
import { expect, test } from 'vitest'
import { storageOf } from './file/fixtures'
import { migrateStaffInsz, storageStatus } from './protection'
import { openTestStore } from './testing'
import { createVault, noSecureStorage, type SecureStorage, secureStorageStatus } from './vault'

/**
 * Takes a function rather than a name, so that a case can also make the question itself throw.
 */
const onLinux = (backend: () => string): SecureStorage => ({
  ...storageOf('till 1'),
  getSelectedStorageBackend: backend,
})

// Only Linux is asked for its backend, so the darwin row expects null there. The first row never
// gets that far: without encryption the level is "none" on whatever platform.
test.each([
  [noSecureStorage, 'linux', 'none', null],
  [storageOf('till 1'), 'darwin', 'strong', null],
  [onLinux(() => 'basic_text'), 'linux', 'weak', 'basic_text'],
  [onLinux(() => 'gnome_libsecret'), 'linux', 'strong', 'gnome_libsecret'],
  [
    onLinux(() => {
      // The error is swallowed and the backend keeps its initial "unknown", which counts as weak
      // because nothing shows that a real key store is behind it.
      throw new Error()
    }),
    'linux',
    'weak',
    'unknown',
  ],
] as const)('secure storage %# on %s protects: %s', (storage, platform, level, backend) => {
  expect(secureStorageStatus(storage, platform)).toEqual({ level, backend })
})

/**
 * On win32 the level depends on availability alone, as no backend is asked for. A test that checks
 * the warnings passes its own log; otherwise each vault writes to a new one.
 */
const vaultOf = (storage: SecureStorage, log = memoryLog()) =>
  createVault(storage, { platform: 'win32', log })

test('what one machine sealed reads as nothing on another', () => {
  const [here, there] = [vaultOf(storageOf('1')), vaultOf(storageOf('2'))]
  const token = here.encryptSecret('T')
  // `sealValue` answers null only for an absent text, so the fallback is there for the type.
  const number = here.sealValue('85073003328') ?? ''
  expect([token.slice(0, 7), number.slice(0, 3)]).toEqual(['enc:v1:', 'ss:'])
  // Sealing a sealed number gives it back unchanged, because its prefix is recognised. Without
  // that, a second pass would wrap it twice and one opening would no longer yield the number.
  expect([here.decryptSecret(token), here.openValue(number), here.sealValue(number)]).toEqual([
    'T',
    '85073003328',
    number,
  ])
  // The prefix matches but the storage can't decrypt, and the vault turns that error into null, so
  // callers must be ready for a value that exists and yet can't be read.
  expect([there.decryptSecret(token), there.openValue(number)]).toEqual([null, null])
  // Without the prefix the text is returned before the storage is asked, which keeps values
  // readable that were stored while no sealing was possible.
  expect([there.decryptSecret('never sealed'), there.openValue('never sealed')]).toEqual([
    'never sealed',
    'never sealed',
  ])
})

test('employee numbers in a fiscal record are sealed wherever they stand', () => {
  const vault = vaultOf(storageOf('1'))
  const record = { employeeId: '85', lines: [{ employeeId: '86', qty: 1 }], note: null }
  const sealed = vault.sealInszIn(record)
  // Looks for both numbers in the whole text, so the one nested in the list is covered too.
  expect(JSON.stringify(sealed)).not.toMatch(/"8[56]"/)
  // Quantities and nulls pass through untouched, so sealing and opening gives an equal record.
  expect(vault.openInszIn(sealed)).toEqual(record)
  // In a record, an unreadable number becomes an empty text and not null, so the field stays a
  // string.
  expect(vaultOf(storageOf('2')).openInszIn(sealed)).toMatchObject({ employeeId: '' })
})

test('numbers that an old release left in the clear are sealed as soon as the system can', () => {
  const db = openTestStore()
  const log = memoryLog()
  // The two vaults stand for the same till before and after its key store works. Only the first
  // one's log is kept, to count its warnings.
  const [closed, open] = [vaultOf(noSecureStorage, log), vaultOf(storageOf('1'))]
  const insert = "INSERT INTO staff (id, name, pin_hash, role, insz) VALUES (?, '', '', 'waiter', ?)"
  db.write((tx) => {
    // Two numbers in the clear, one already sealed by the vault that later opens it, one empty and
    // one absent: only the first two are work for the migration.
    for (const [id, insz] of [
      ['a', '11'],
      ['b', '22'],
      ['c', open.sealValue('33')],
      ['d', ''],
      ['e', null],
    ])
      tx.prepare(insert).run(id, insz)
  })
  // Zero both times: a value that can't be sealed is not counted as migrated, and the rows stay
  // open to a later run.
  expect([migrateStaffInsz({ db, vault: closed }), migrateStaffInsz({ db, vault: closed })]).toEqual([0, 0])
  // One line after two runs, since a vault remembers that it has warned.
  expect(log.lines).toEqual([
    '[secure-storage] chiffrement INDISPONIBLE : jeton de caisse et données personnelles stockés en clair sur ce poste.',
  ])
  // The first run seals "a" and "b". The second finds nothing left to do, so the migration can be
  // repeated without harm.
  expect([migrateStaffInsz({ db, vault: open }), migrateStaffInsz({ db, vault: open })]).toEqual([2, 0])
  const stored = db.prepare<{ insz: string | null }>('SELECT insz FROM staff ORDER BY id').all()
  // Ordered by id to line up with the inserted rows. The empty text and the null come back as they
  // were, and "33" opens after a single unsealing, so it was not sealed twice.
  expect(stored.map(({ insz }) => open.openValue(insz))).toEqual(['11', '22', '33', '', null])
  expect(storageStatus({ db, vault: open }, null)).toEqual({
    level: 'strong',
    backend: null,
    database: { encrypted: false, protection: null, escrowed: false, connected: false },
  })
})
