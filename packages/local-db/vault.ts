import type { Log } from '@zoltpos/runtime/log'

/** Strings sealed by the operating system, as the shell hands it over. */
export interface SecureStorage {
  isEncryptionAvailable(): boolean
  encryptString(text: string): Buffer
  /** Throws on a wrong key or damaged bytes. */
  decryptString(sealed: Buffer): string
  /** Linux only: the key store behind it. */
  getSelectedStorageBackend?(): string
}

export type Protection = 'strong' | 'weak' | 'none'

export interface StorageStatus {
  level: Protection
  /** Linux only. */
  backend: string | null
}

/**
 * Seals what must not lie on the disk in the clear. Where the system offers no secure storage, values
 * stay readable and a warning is logged once: a till without a key store still has to sell.
 */
export interface Vault {
  /** Personal numbers, kept as "ss:…". */
  sealValue(text: string | null | undefined): string | null
  /** Null when absent or when this machine can't open it; a text that was never sealed comes back as it is. */
  openValue(stored: string | null | undefined): string | null
  /** A copy in which each text named `employeeId`, at any depth, is sealed. */
  sealInszIn<T>(record: T): T
  openInszIn<T>(record: T): T
  /** Settings such as the till's token, kept as "enc:v1:…". */
  encryptSecret(text: string): string
  decryptSecret(stored: string | null): string | null
  status(): StorageStatus
  warnIfUnprotected(): StorageStatus
}

export const noSecureStorage: SecureStorage = {
  isEncryptionAvailable: () => false,
  encryptString: unavailable,
  decryptString: unavailable,
}

function unavailable(): never {
  throw new Error('safeStorage unavailable')
}

export function secureStorageStatus(storage: SecureStorage, platform: NodeJS.Platform): StorageStatus {
  if (!isAvailable(storage)) return { level: 'none', backend: null }
  if (platform !== 'linux' || !storage.getSelectedStorageBackend) return { level: 'strong', backend: null }
  let backend = 'unknown'
  try {
    backend = storage.getSelectedStorageBackend()
  } catch {}
  return { level: backend === 'basic_text' || backend === 'unknown' ? 'weak' : 'strong', backend }
}

export function isAvailable(storage: SecureStorage) {
  try {
    return storage.isEncryptionAvailable()
  } catch {
    return false
  }
}

const PERSONAL = 'ss:'
const SECRET = 'enc:v1:'

export const isSealed = (stored: string | null) => stored?.startsWith(SECRET) ?? false

export function createVault(
  storage: SecureStorage,
  { platform, log }: { platform: NodeJS.Platform; log: Log },
): Vault {
  let warned = false
  const status = () => secureStorageStatus(storage, platform)

  function warnIfUnprotected() {
    const found = status()
    if (!warned && found.level !== 'strong') {
      warned = true
      log.warn(
        found.level === 'weak'
          ? `[secure-storage] chiffrement FAIBLE (Linux, backend ${found.backend}) : installez un trousseau (gnome-keyring / kwallet) pour protéger les secrets locaux.`
          : '[secure-storage] chiffrement INDISPONIBLE : jeton de caisse et données personnelles stockés en clair sur ce poste.',
      )
    }
    return found
  }

  const seal = (prefix: string, text: string) => {
    if (!isAvailable(storage)) return null
    try {
      return prefix + Buffer.from(storage.encryptString(text)).toString('base64')
    } catch {
      return null
    }
  }
  const open = (prefix: string, stored: string | null | undefined) => {
    if (stored == null) return null
    if (!stored.startsWith(prefix)) return stored
    try {
      return storage.decryptString(Buffer.from(stored.slice(prefix.length), 'base64'))
    } catch {
      return null
    }
  }

  function sealValue(text: string | null | undefined) {
    if (text == null) return null
    if (text === '' || text.startsWith(PERSONAL)) return text
    const sealed = seal(PERSONAL, text)
    if (sealed === null) warnIfUnprotected()
    return sealed ?? text
  }
  const openValue = (stored: string | null | undefined) => open(PERSONAL, stored)

  return {
    sealValue,
    openValue,
    sealInszIn: (record) => withEmployeeIds(record, (id) => sealValue(id) ?? id),
    openInszIn: (record) => withEmployeeIds(record, (id) => openValue(id) ?? ''),
    encryptSecret(text) {
      if (text === '') return text
      warnIfUnprotected()
      return seal(SECRET, text) ?? text
    },
    decryptSecret: (stored) => open(SECRET, stored),
    status,
    warnIfUnprotected,
  }
}

/** A national number in the record was sealed on another machine. */
export function unreadableInsz({ openValue }: Pick<Vault, 'openValue'>, record: unknown): boolean {
  let unreadable = false
  withEmployeeIds(record, (id) => {
    unreadable ||= openValue(id) === null
    return id
  })
  return unreadable
}

function withEmployeeIds<T>(value: T, change: (id: string) => string): T {
  if (Array.isArray(value)) return value.map((entry) => withEmployeeIds(entry, change)) as T
  if (value === null || typeof value !== 'object') return value
  return Object.fromEntries(
    Object.entries(value).map(([key, member]) => [
      key,
      key === 'employeeId' && typeof member === 'string' ? change(member) : withEmployeeIds(member, change),
    ]),
  ) as T
}
