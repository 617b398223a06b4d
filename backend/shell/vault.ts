import { execFileSync } from 'node:child_process'
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { writeFileSafely } from '@zoltpos/local-db/file/files'
import type { SecureStorage } from '@zoltpos/local-db/vault'

/** Runs a program at once and answers its output; throws when it fails. */
export type RunNow = (program: string, args: string[], input?: string) => string

/** Somebody may have to type the vault's password, and a computer that has just started takes its time. */
const PATIENCE_MS = 120_000

const runNow: RunNow = (program, args, input = '') =>
  execFileSync(program, args, {
    input,
    encoding: 'utf8',
    timeout: PATIENCE_MS,
    windowsHide: true,
    stdio: ['pipe', 'pipe', 'ignore'],
  }).trim()

/** Seals texts under one key: a fresh nonce of 12 bytes, the tag of 16, then the text. */
export function sealingStorage(key: Buffer | null, backend?: string): SecureStorage {
  const available = key?.length === 32
  const need = () => {
    if (!available) throw new Error('safeStorage unavailable')
    return key
  }
  return {
    isEncryptionAvailable: () => available,
    encryptString(text) {
      const nonce = randomBytes(12)
      const cipher = createCipheriv('aes-256-gcm', need(), nonce)
      const sealed = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
      return Buffer.concat([nonce, cipher.getAuthTag(), sealed])
    },
    decryptString(sealed) {
      const decipher = createDecipheriv('aes-256-gcm', need(), sealed.subarray(0, 12))
      decipher.setAuthTag(sealed.subarray(12, 28))
      return Buffer.concat([decipher.update(sealed.subarray(28)), decipher.final()]).toString('utf8')
    },
    ...(backend ? { getSelectedStorageBackend: () => backend } : {}),
  }
}

const SERVICE = 'ZoltPOS'

/** The master key lies in the operating system's own vault; without one nothing can be sealed. */
export function systemStorage(
  dataDir: string,
  platform: NodeJS.Platform,
  run: RunNow = runNow,
): SecureStorage {
  const account = `till:${dataDir}`
  const fresh = () => randomBytes(32).toString('base64')
  try {
    if (platform === 'linux')
      return sealingStorage(Buffer.from(linuxKey(account, fresh, run), 'base64'), 'gnome_libsecret')
    if (platform === 'darwin') return sealingStorage(Buffer.from(macKey(account, fresh, run), 'base64'))
    if (platform === 'win32') return sealingStorage(Buffer.from(windowsKey(dataDir, fresh, run), 'base64'))
  } catch {}
  return sealingStorage(null, platform === 'linux' ? 'basic_text' : undefined)
}

function linuxKey(account: string, fresh: () => string, run: RunNow) {
  const where = ['service', SERVICE, 'account', account]
  try {
    const stored = run('secret-tool', ['lookup', ...where])
    if (stored) return stored
  } catch (error) {
    // It fails with code 1 for an absent secret, an absent vault and a locked one.
    if ((error as { status?: number }).status !== 1) throw error
  }
  // Somebody may unlock the vault only when it is asked again: a new key would replace the one that opens the database.
  if (run('secret-tool', ['search', ...where])) throw new Error('the vault is locked')
  run('secret-tool', ['store', '--label', SERVICE, ...where], fresh())
  return run('secret-tool', ['lookup', ...where])
}

function macKey(account: string, fresh: () => string, run: RunNow) {
  const find = () => run('security', ['find-generic-password', '-s', SERVICE, '-a', account, '-w'])
  try {
    return find()
  } catch (error) {
    // 44: no such item. Any other failure (a locked keychain) must not replace the key.
    if ((error as { status?: number }).status !== 44) throw error
  }
  // Over standard input, where the list of processes doesn't show the key.
  run('security', ['-i'], `add-generic-password -s ${SERVICE} -a ${JSON.stringify(account)} -w ${fresh()}\n`)
  return find()
}

const DPAPI =
  'Add-Type -AssemblyName System.Security; $bytes = [Convert]::FromBase64String([Console]::In.ReadToEnd().Trim());'
const USER = "$null, 'CurrentUser'"

function windowsKey(dataDir: string, fresh: () => string, run: RunNow) {
  const file = join(dataDir, 'vault.bin')
  const protect = (operation: 'Protect' | 'Unprotect', text: string) =>
    run(
      'powershell',
      [
        '-NoProfile',
        '-NonInteractive',
        '-Command',
        `${DPAPI} [Convert]::ToBase64String([Security.Cryptography.ProtectedData]::${operation}($bytes, ${USER}))`,
      ],
      text,
    )
  if (existsSync(file)) return protect('Unprotect', readFileSync(file, 'utf8'))
  const key = fresh()
  writeFileSafely(file, protect('Protect', key))
  return key
}
