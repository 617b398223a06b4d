import {
  createDecipheriv,
  createPrivateKey,
  createPublicKey,
  diffieHellman,
  generateKeyPairSync,
  hkdfSync,
  type KeyObject,
} from 'node:crypto'
import { mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { type TrustedKeys, verifyEd25519 } from '@zoltpos/integrity/trusted-keys'
import type { Vault } from '@zoltpos/local-db/vault'
import { type Design, validateDesign } from '@zoltpos/pos-core/designs/validate-design'
import { type Fields, fieldsOf } from '@zoltpos/pos-core/fields'

// A design comes signed by its publisher and encrypted for one device. It lies on the disk as it came and is checked
// each time it is read.

/** Shared with whoever publishes designs. */
export const DESIGN_LABELS = {
  signed: 'zoltpos design v1\n',
  derived: 'zoltpos design key v2',
  bound: 'zoltdesign:',
}
export const DESIGN_CIPHER = 'x25519-hkdf-sha256-chacha20poly1305'
const TAG_BYTES = 16

export interface DeviceKey {
  privateKey: KeyObject
  /** Its 32 bytes alone. */
  publicKey: Buffer
}

const withPublic = (privateKey: KeyObject): DeviceKey => ({
  privateKey,
  publicKey: createPublicKey(privateKey).export({ format: 'der', type: 'spki' }).subarray(-32),
})

/** The key that designs are encrypted for. One that can't be read any more is replaced; the designs then come again. */
export function loadOrCreateDeviceKey(dir: string, vault: Pick<Vault, 'sealValue' | 'openValue'>): DeviceKey {
  const file = join(dir, 'device.key')
  try {
    const stored = vault.openValue(readFileSync(file, 'utf8').trim())
    const key = Buffer.from(stored ?? '', 'base64')
    return withPublic(createPrivateKey({ key, format: 'der', type: 'pkcs8' }))
  } catch {
    const { privateKey } = generateKeyPairSync('x25519')
    const text = privateKey.export({ format: 'der', type: 'pkcs8' }).toString('base64')
    mkdirSync(dir, { recursive: true })
    writeWhole(file, vault.sealValue(text) ?? text, 0o600)
    return withPublic(privateKey)
  }
}

/** Under its own name a file is always whole. */
export function writeWhole(file: string, text: string, mode?: number) {
  writeFileSync(`${file}.tmp`, text, { mode })
  renameSync(`${file}.tmp`, file)
}

/** The signed envelope inside; null when it isn't for this device or not this design. */
export function decryptDesignFile(text: string, id: string, device: DeviceKey): string | null {
  try {
    const { format, v, enc, epk, nonce, ct } = fieldsOf(JSON.parse(text))
    if (format !== 'zoltdesign' || v !== 2 || enc !== DESIGN_CIPHER) return null
    const [sender, iv, sealed] = [epk, nonce, ct].map((member) => Buffer.from(String(member), 'base64'))
    if (sender?.length !== 32 || iv?.length !== 12 || !sealed || sealed.length <= TAG_BYTES) return null
    const key = designKey(device.privateKey, x25519PublicKey(sender), sender, device.publicKey)
    const decipher = createDecipheriv('chacha20-poly1305', key, iv, { authTagLength: TAG_BYTES })
    decipher.setAAD(Buffer.from(DESIGN_LABELS.bound + id), { plaintextLength: sealed.length - TAG_BYTES })
    decipher.setAuthTag(sealed.subarray(-TAG_BYTES))
    return Buffer.concat([decipher.update(sealed.subarray(0, -TAG_BYTES)), decipher.final()]).toString('utf8')
  } catch {
    return null
  }
}

const X25519_PREFIX = Buffer.from('302a300506032b656e032100', 'hex')

export const x25519PublicKey = (raw: Buffer) =>
  createPublicKey({ key: Buffer.concat([X25519_PREFIX, raw]), format: 'der', type: 'spki' })

/** The same on both sides: `sender` made the pair for this one file. */
export function designKey(privateKey: KeyObject, publicKey: KeyObject, sender: Buffer, device: Buffer) {
  const shared = diffieHellman({ privateKey, publicKey })
  if (shared.every((byte) => byte === 0)) throw new Error('no shared secret')
  const salt = Buffer.concat([sender, device])
  return Buffer.from(hkdfSync('sha256', shared, salt, DESIGN_LABELS.derived, 32))
}

type OpenedDesign = { ok: true; design: Design } | { ok: false; reason: string }

/** The design of a signed envelope, or why it must not be shown. */
export function openDesignFile(text: string, keys: TrustedKeys): OpenedDesign {
  const refused = (reason: string) => ({ ok: false, reason }) as const
  const envelope = parseEnvelope(text)
  if (!envelope) return refused('enveloppe illisible')
  const publicKey = Object.hasOwn(keys, envelope.key_id) ? keys[envelope.key_id] : undefined
  if (!publicKey) return refused(`clé inconnue (${envelope.key_id})`)
  const [key, signature, bytes] = [publicKey, envelope.signature, envelope.design].map(strictBase64)
  if (key?.length !== 32 || signature?.length !== 64 || !bytes) return refused('enveloppe malformée')
  const message = Buffer.concat([Buffer.from(DESIGN_LABELS.signed), bytes])
  if (!verifyEd25519(message, envelope.signature, publicKey)) return refused('signature invalide')
  let value: unknown
  try {
    value = JSON.parse(bytes.toString('utf8'))
  } catch {
    return refused('design illisible')
  }
  const read = validateDesign(value)
  return read.ok ? read : refused(`design refusé : ${read.errors.slice(0, 3).join(' ; ')}`)
}

interface Envelope {
  key_id: string
  design: string
  signature: string
}

function parseEnvelope(text: string): Envelope | null {
  let envelope: Fields
  try {
    envelope = fieldsOf(JSON.parse(text))
  } catch {
    return null
  }
  const { format, v, key_id, design, signature } = envelope
  const isNamed = typeof key_id === 'string' && /^[\da-f]{16}$/.test(key_id)
  if (format !== 'zoltdesign' || v !== 1 || !isNamed) return null
  return typeof design === 'string' && typeof signature === 'string' ? { key_id, design, signature } : null
}

function strictBase64(text: string): Buffer | null {
  const plain = text.replace(/\s/g, '')
  return plain.length % 4 === 0 && /^[A-Za-z\d+/]*={0,2}$/.test(plain) ? Buffer.from(plain, 'base64') : null
}
