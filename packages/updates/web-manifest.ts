/*
 * Reads a web installer's manifest and accepts it only with a valid signature and plausible
 * content. The outer JSON carries the inner manifest as base64 text beside its signature and key
 * id; verifyWebManifest checks the signature over those bytes, then parses them and has flawOf
 * judge the fields. checkManifestMatches is a separate step that the caller must add, because a
 * valid manifest may belong to another version or channel.
 */
import { type Fields, fieldsOf, isRecord } from '@zoltpos/pos-core/fields'
import type { BuildChannel, ProductVariant } from './build'
import { isSha256, keyOf, type ReleaseKeys, verifySigned } from './release'

type Code =
  | 'manifest_malformed'
  | 'manifest_key_unknown'
  | 'manifest_signature_invalid'
  | 'manifest_invalid'
  | 'manifest_mismatch'

class WebUpdateError extends Error {
  constructor(
    readonly code: Code,
    detail = '',
  ) {
    super(detail ? `${code}: ${detail}` : code)
  }
}

interface Artifact {
  filename: string
  sha256: string
  size: number
}

/** What a web installer installs, as its publisher signed it. */
interface WebManifest {
  version: string
  channel: BuildChannel
  payload: Artifact
  installer: Artifact
}

/**
 * Goes in front of the signed bytes, so a signature made for another purpose does not fit here.
 * Signer and till must use the same text, down to the line break.
 */
export const MANIFEST_LABEL = 'zoltpos-web-installer-v1\n'
const SIGNATURE_BYTES = 64
const VERSION = /^\d+(\.\d+){1,3}([-+][0-9A-Za-z.-]*)?$/

/** A name that stays in its folder on every system. */
export const safeFilename = (name: unknown): name is string =>
  typeof name === 'string' && /^[^./\\:\0][^/\\:\0]{0,199}$/.test(name)

const isArtifact = (value: unknown): value is Fields & Artifact =>
  isRecord(value) &&
  safeFilename(value.filename) &&
  isSha256(value.sha256) &&
  Number.isSafeInteger(value.size) &&
  Number(value.size) > 0

export function verifyWebManifest(
  raw: Buffer | string,
  keys: ReleaseKeys,
  variant: ProductVariant,
): WebManifest {
  const envelope = parse(raw)
  const { format, manifest, signature, key_id } = envelope
  if (format !== 1 || typeof manifest !== 'string' || typeof signature !== 'string')
    throw new WebUpdateError('manifest_malformed')
  const key = keyOf(keys, key_id)
  if (!key) throw new WebUpdateError('manifest_key_unknown', String(key_id ?? ''))
  // Node skips characters that are not base64 instead of throwing, so damaged text shows up as a
  // failed signature.
  const bytes = Buffer.from(manifest.trim(), 'base64')
  const signed = Buffer.from(signature.trim(), 'base64')
  const message = Buffer.concat([Buffer.from(MANIFEST_LABEL), bytes])
  if (signed.length !== SIGNATURE_BYTES || !verifySigned(message, signed, key))
    throw new WebUpdateError('manifest_signature_invalid')

  const content = parse(bytes)
  const flaw = flawOf(content, variant)
  if (flaw) throw new WebUpdateError('manifest_invalid', flaw)
  return content as unknown as WebManifest
}

function parse(raw: Buffer | string): Fields {
  try {
    return fieldsOf(JSON.parse(raw.toString('utf8')))
  } catch {
    throw new WebUpdateError('manifest_malformed')
  }
}

function flawOf(content: Fields, variant: ProductVariant): string | null {
  const { payload, installer } = content
  if (content.format !== 1) return 'format'
  if (content.product !== variant.product || content.app_id !== variant.appId) return 'produit'
  if (content.arch !== 'x86_64') return 'architecture'
  if (!['general', 'be', 'it'].includes(content.channel as string)) return 'canal'
  if (!VERSION.test(String(content.version))) return 'version'
  // Written as a negated comparison because a missing count becomes NaN: NaN > 0 is false and the
  // manifest is refused, whereas a test for <= 0 would let it through.
  if (!isArtifact(payload) || !(Number(payload.unpacked_size) > 0) || !(Number(payload.files) > 0))
    return 'paquet'
  return isArtifact(installer) && /\.exe$/i.test(installer.filename) ? null : 'installeur web'
}

/** A genuine manifest of another release must not be installed as this one. */
export function checkManifestMatches(manifest: WebManifest, version: string, channel: BuildChannel) {
  // Compared as text, so '2.1' and '2.1.0' are different releases.
  if (String(manifest.version).trim() !== version.trim())
    throw new WebUpdateError('manifest_mismatch', `version ${manifest.version} ≠ ${version}`)
  if (manifest.channel !== channel)
    throw new WebUpdateError('manifest_mismatch', `canal ${manifest.channel} ≠ ${channel}`)
}

export const manifestFilename = (version: string, { filePrefix }: ProductVariant) =>
  `${filePrefix}-${version.trim()}-win-x64.manifest.json`
