/*
 * Checks, against a keyring played in memory, that the sealing key outlives a locked vault. Each
 * call of storage() reads the vault anew, as a restart would, while the vault object carries the
 * key and the lock between calls.
 */
import { expect, test } from 'vitest'
import { type RunNow, systemStorage } from './vault'

/** The desktop's own vault, as its command answers. */
function keyring({ locked = false, key = '' }) {
  const fails = () => Object.assign(new Error('failed'), { status: 1 })
  const vault = { locked, key }
  const run: RunNow = (_, [command], input = '') => {
    // Search answers even while locked, which tells a locked key from an absent one.
    if (command === 'search') return vault.key && '[/1]\nlabel = ZoltPOS'
    if (command === 'store') vault.key = input
    else if (vault.locked || !vault.key) throw fails()
    return command === 'lookup' ? vault.key : ''
  }
  return { vault, storage: () => systemStorage('/data', 'linux', run) }
}

test('a vault gets its key once, and keeps it while nobody has unlocked it', () => {
  const { vault, storage } = keyring({})
  const sealed = storage().encryptString('1234')
  vault.locked = true
  expect(storage().isEncryptionAvailable()).toBe(false)
  vault.locked = false
  expect(storage().decryptString(sealed)).toBe('1234')
})
