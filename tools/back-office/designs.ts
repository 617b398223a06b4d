/*
 * Makes design files in two layers. A publisher signs a design into a version 1 envelope, and
 * `sealDesign` encrypts that whole text for one device as version 2, so the signature travels
 * inside. Labels, cipher name and key derivation are imported from the cloud-sync module.
 */
import {
  createCipheriv,
  createHash,
  generateKeyPairSync,
  type KeyObject,
  randomBytes,
  sign,
} from 'node:crypto'
import {
  DESIGN_CIPHER,
  DESIGN_LABELS,
  designKey,
  x25519PublicKey,
} from '@zoltpos/cloud-sync/shop/design-file'

export const sha256 = (data: string | Buffer) => createHash('sha256').update(data).digest('hex')

/** A publisher of designs: its key signs them, and tills trust it by its id. */
export function designPublisher() {
  const { publicKey, privateKey } = generateKeyPairSync('ed25519')
  // The DER form of an Ed25519 public key ends with the 32 raw bytes of the key.
  const raw = publicKey.export({ format: 'der', type: 'spki' }).subarray(-32)
  const key_id = sha256(raw).slice(0, 16)
  return {
    trusted: { key_id, public_key: raw.toString('base64') },
    /** The signed envelope. */
    sign(design: object): string {
      // The bytes that are signed are also the ones sent, so nobody has to serialize the JSON
      // again to check them.
      const bytes = Buffer.from(JSON.stringify(design))
      const signature = sign(null, Buffer.concat([Buffer.from(DESIGN_LABELS.signed), bytes]), privateKey)
      return JSON.stringify({
        format: 'zoltdesign',
        v: 1,
        key_id,
        design: bytes.toString('base64'),
        signature: signature.toString('base64'),
      })
    },
  }
}

/** Encrypts a signed design for one device. */
export function sealDesign(signed: string, id: string, deviceKey: Buffer): string {
  // A fresh pair for each call; its public half travels along as `epk`.
  const sender: { publicKey: KeyObject; privateKey: KeyObject } = generateKeyPairSync('x25519')
  const epk = sender.publicKey.export({ format: 'der', type: 'spki' }).subarray(-32)
  const key = designKey(sender.privateKey, x25519PublicKey(deviceKey), epk, deviceKey)
  const nonce = randomBytes(12)
  const cipher = createCipheriv('chacha20-poly1305', key, nonce, { authTagLength: 16 })
  const plain = Buffer.from(signed)
  // Binds the file to this id: decryption fails under another one. It has to precede `update`.
  cipher.setAAD(Buffer.from(DESIGN_LABELS.bound + id), { plaintextLength: plain.length })
  const sealed = Buffer.concat([cipher.update(plain), cipher.final(), cipher.getAuthTag()])
  const [epk64, nonce64, ct] = [epk, nonce, sealed].map((bytes) => bytes.toString('base64'))
  return JSON.stringify({ format: 'zoltdesign', v: 2, enc: DESIGN_CIPHER, epk: epk64, nonce: nonce64, ct })
}
