/*
 * Signs releases and manifests with the release tools and checks them with the till's own code, so
 * both sides must agree on what is signed. The keys are made afresh for each run and handed to the
 * checks, which therefore don't depend on the keys of the build. Most cases take a sound release
 * or manifest and change one thing in it.
 */
import { expect, test } from 'vitest'
import { newReleaseKey, signManifest, signRelease } from '../../tools/updates/sign'
import { PRODUCT_VARIANTS } from './build'
import { announcedSha256, checkRelease, publishedReleaseSignature } from './release'
import { checkManifestMatches, safeFilename, verifyWebManifest } from './web-manifest'

const key = newReleaseKey('2027')
const keys = { [key.id]: key.publicKey }
const release = { version: '2.1.0', sha256: 'ab'.repeat(32), size: 1234 }

test('only what a built-in key has signed is a release', () => {
  const signed = publishedReleaseSignature(signRelease(key, release))
  // Asked for under the same name '2027', but with a key pair of its own: a familiar name must not
  // be enough.
  const stranger = publishedReleaseSignature(signRelease(newReleaseKey('2027'), release))
  // 'constructor' is a name that every plain object inherits; `keyOf` accepts only own entries and
  // so finds no key. The last case has no keys at all, and then an unsigned release passes.
  const answers = [
    checkRelease(release, signed, keys),
    checkRelease({ ...release, version: '2.1.1' }, signed, keys),
    checkRelease({ ...release, size: 1235 }, signed, keys),
    checkRelease(release, stranger, keys),
    checkRelease(release, { ...signed, keyId: 'constructor' }, keys),
    checkRelease(release, null, keys),
    checkRelease(release, null, {}),
  ]
  const invalid = { ok: false, reason: 'release_signature_invalid' }
  expect(answers).toEqual([
    { ok: true, signed: true },
    invalid,
    invalid,
    invalid,
    invalid,
    { ok: false, reason: 'release_signature_missing' },
    { ok: true, signed: false },
  ])
})

test('a hash is announced by 64 digits, whatever their case', () => {
  expect(announcedSha256({ sha256: ` ${'AB'.repeat(32)} ` })).toBe('ab'.repeat(32))
  expect(announcedSha256({ sha256: 'a'.repeat(63) })).toBeNull()
})

const artifact = { filename: 'setup.exe', sha256: 'ab'.repeat(32), size: 10 }
const manifest = {
  format: 1,
  product: 'ZoltPos',
  app_id: PRODUCT_VARIANTS.zoltpos.appId,
  arch: 'x86_64',
  channel: 'general',
  version: '2.1.0',
  payload: { ...artifact, filename: 'till.pkg', unpacked_size: 20, files: 2 },
  installer: artifact,
}

// Each row gives a change to the manifest and the message it must lead to; the empty one leaves
// the manifest as it is.
test.each([
  ['', {}, 'sound'],
  ['another product', { app_id: 'example.other' }, 'manifest_invalid: produit'],
  [
    'an installer that is no program',
    { installer: { ...artifact, filename: 'setup.msi' } },
    'manifest_invalid: installeur web',
  ],
  [
    'a package outside its folder',
    { payload: { ...manifest.payload, filename: '../till.pkg' } },
    'manifest_invalid: paquet',
  ],
  ['another release', { version: '2.0.9' }, 'manifest_mismatch: version 2.0.9 ≠ 2.1.0'],
  ['another country', { channel: 'be' }, 'manifest_mismatch: canal be ≠ general'],
])('the manifest of a web installer %s', (_, change, outcome) => {
  const read = () => {
    // The change is made before signing, so the signature is valid and only the content can be the
    // reason for a refusal.
    const signed = JSON.stringify(signManifest(key, { ...manifest, ...change }))
    checkManifestMatches(verifyWebManifest(signed, keys, PRODUCT_VARIANTS.zoltpos), '2.1.0', 'general')
    return 'sound'
  }
  expect(attempt(read)).toBe(outcome)
})

test('a manifest that somebody changed or signed with another key is refused', () => {
  const signed = signManifest(key, manifest)
  // The content is exchanged while the signature stays the old one, which no longer fits the new
  // bytes.
  const changed = {
    ...signed,
    manifest: Buffer.from(JSON.stringify({ ...manifest, version: '9.0.0' })).toString('base64'),
  }
  const outcomes = [changed, { ...signed, key_id: 'other' }, { ...signed, format: 2 }].map((envelope) =>
    attempt(() => verifyWebManifest(JSON.stringify(envelope), keys, PRODUCT_VARIANTS.zoltpos)),
  )
  expect(outcomes).toEqual([
    'manifest_signature_invalid',
    'manifest_key_unknown: other',
    'manifest_malformed',
  ])
})

test('a file name can not lead out of its folder', () => {
  // 200 characters are the longest name allowed, 201 one too many. A leading dot, both kinds of
  // slash, a colon and an empty name are refused too.
  const names = ['till.exe', 'a'.repeat(200), 'a'.repeat(201), '.hidden', '../up', 'a\\b', 'c:d', '']
  expect(names.filter(safeFilename)).toEqual(['till.exe', 'a'.repeat(200)])
})

/**
 * Turns a thrown error into its message, so that success and failure can be compared alike; a step
 * that should have failed but didn't shows up as a wrong value.
 */
function attempt<T>(step: () => T) {
  try {
    return step()
  } catch (error) {
    return (error as Error).message
  }
}
