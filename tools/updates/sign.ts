/*
 * Makes Ed25519 keys and signs releases and manifests with them, for other modules and from the
 * command line. A private key is either generated or read from a file, and asReleaseKey derives
 * the public half from it. The commands new, release and manifest are mapped by run onto the same
 * functions that other modules import.
 */
import { createPrivateKey, createPublicKey, generateKeyPairSync, type KeyObject, sign } from 'node:crypto'
import { existsSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { fileSha256 } from '@zoltpos/updates/download'
import { type Release, releaseMessage } from '@zoltpos/updates/release'
import { MANIFEST_LABEL } from '@zoltpos/updates/web-manifest'

/** Who may publish: tills take a release only when it is signed by a key that was built into them. */
export interface ReleaseKey {
  id: string
  privateKey: KeyObject
  /** As a build takes it in ZOLTPOS_RELEASE_KEYS. */
  publicKey: string
}

/**
 * An Ed25519 public key has 32 bytes. In SPKI DER they are the last of 44, after a header of 12,
 * so taking them from the end cuts the header off.
 */
const PUBLIC_BYTES = 32

const asReleaseKey = (id: string, privateKey: KeyObject): ReleaseKey => ({
  id,
  privateKey,
  publicKey: createPublicKey(privateKey)
    .export({ type: 'spki', format: 'der' })
    .subarray(-PUBLIC_BYTES)
    .toString('base64'),
})

export const newReleaseKey = (id: string) => asReleaseKey(id, generateKeyPairSync('ed25519').privateKey)

/**
 * The algorithm is null because Ed25519 does its own hashing of the message.
 */
export const signRelease = ({ id, privateKey }: ReleaseKey, release: Release) => ({
  release_signature: sign(null, Buffer.from(releaseMessage(release)), privateKey).toString('base64'),
  release_key_id: id,
})

/** The envelope of a web installer's manifest. */
export function signManifest({ id, privateKey }: ReleaseKey, manifest: object) {
  // Serialised once: the signature covers the label and these very bytes, and the envelope carries
  // them as base64, so nobody has to reproduce the JSON to check it.
  const bytes = Buffer.from(JSON.stringify(manifest))
  const signature = sign(null, Buffer.concat([Buffer.from(MANIFEST_LABEL), bytes]), privateKey)
  return {
    format: 1,
    manifest: bytes.toString('base64'),
    signature: signature.toString('base64'),
    key_id: id,
  }
}

const USAGE = `npx tsx tools/updates/sign.ts new ID KEYFILE             makes a key and prints what a release build needs
npx tsx tools/updates/sign.ts release ID KEYFILE VERSION INSTALLER   prints the signature to publish with the installer
npx tsx tools/updates/sign.ts manifest ID KEYFILE MANIFEST           prints the signed envelope of a web installer's manifest`

async function run([command, id, keyFile, ...rest]: string[]) {
  if (!command || !id || !keyFile) throw new Error(USAGE)
  if (command === 'new') {
    // Refuses to overwrite a key, since tills may have its public half built in.
    if (existsSync(keyFile)) throw new Error(`${keyFile} is there already`)
    const key = newReleaseKey(id)
    writeFileSync(keyFile, key.privateKey.export({ type: 'pkcs8', format: 'pem' }), { mode: 0o600 })
    return `ZOLTPOS_RELEASE_KEYS='${JSON.stringify({ [id]: key.publicKey })}'`
  }
  const key = asReleaseKey(id, createPrivateKey(readFileSync(keyFile)))
  const [first, file] = rest
  if (command === 'release' && first && file) {
    const release = { version: first, sha256: await fileSha256(file), size: statSync(file).size }
    return JSON.stringify({ ...release, ...signRelease(key, release) }, null, 2)
  }
  if (command === 'manifest' && first)
    return JSON.stringify(signManifest(key, JSON.parse(readFileSync(first, 'utf8'))))
  throw new Error(USAGE)
}

// Runs a command only when this script is what Node was started with; an import must not run one.
if (process.argv[1]?.endsWith('sign.ts')) {
  run(process.argv.slice(2)).then(console.log, (error) => {
    console.error(error.message)
    process.exit(1)
  })
}
