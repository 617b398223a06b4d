/*
 * Decides whether an offered version is wanted, and fetches its installer from the till that
 * offered it. takeUpdateOffer goes through its checks and answers at once, while receive goes on
 * in the background. The file is streamed to the disk, compared with the offer, and handed to the
 * updater only if it matches. A flag in the bridge memory allows one such download at a time.
 */
import { createHash } from 'node:crypto'
import { createWriteStream } from 'node:fs'
import { type IncomingMessage, request } from 'node:http'
import { join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { type Fields, textOf } from '@zoltpos/pos-core/fields'
import { messageOf } from '@zoltpos/pos-core/message-of'
import { isNewer } from '@zoltpos/pos-core/versions'
import { asBuildChannel } from '@zoltpos/updates/build'
import { checkRelease, isSha256, publishedReleaseSignature } from '@zoltpos/updates/release'
import { discard, wasAbandoned } from '@zoltpos/updates/staged'
import { offerPeerInstaller, stagedUpdateVersion } from '@zoltpos/updates/updater'
import { refuse, type WebAnswer } from '../web/routes'
import { type BridgeTill, bridgeMemory } from './memory'

/**
 * 1 GiB, the largest size an offer may name.
 */
const LARGEST = 1024 ** 3
const PATIENCE_MS = 300_000

interface Offer {
  version: string
  sha256: string
  size: number
  /** Where the installer can be fetched. */
  url: string
}

/** Another till offers a new version. The answer says whether it is wanted; fetching it takes its time. */
export function takeUpdateOffer(till: BridgeTill, body: Fields, client: string): WebAnswer {
  const { updates } = till
  // A refusal for a good reason is still ok: true, so the other till can tell it from a malformed
  // request, which gets a 400.
  const unwanted = (reason: string): WebAnswer => ({ json: { ok: true, accepted: false, reason } })
  if (updates.platform.os !== 'win32') return unwanted('unsupported_platform')
  const offer = offerOf(body, client)
  if (!offer) return refuse(400, 'bad_request')
  const { version } = offer
  if (asBuildChannel(body.channel) !== updates.channel) return unwanted('other_channel')
  if (!isNewer(version, updates.platform.appVersion)) return unwanted('not_newer')
  // Checked on the offer alone, so nothing is downloaded for a release that isn't signed by a
  // known key.
  if (!checkRelease(offer, publishedReleaseSignature(body), updates.keys).ok) {
    return unwanted('release_signature_invalid')
  }
  // The digest counts too: a repaired file under the same number can be taken.
  if (wasAbandoned(updates, version, offer.sha256)) return unwanted('given_up')
  const staged = stagedUpdateVersion(updates)
  // With 2.1.0 staged, 2.2.0 is still taken; with 2.2.0 staged, a second offer of it is not.
  if (staged && !isNewer(version, staged)) return unwanted('already_staged')
  const memory = bridgeMemory(till)
  if (memory.receiving) return unwanted('busy')
  // Nothing is awaited between the test of this flag and here, so two offers can't both get
  // through.
  memory.receiving = true
  receive(till, offer, body)
    .catch((error) => till.log.warn('[bridge] réception de l’installeur échouée :', messageOf(error)))
    .finally(() => {
      memory.receiving = false
    })
  return { json: { ok: true, accepted: true } }
}

/**
 * Gives null for anything malformed. The version becomes part of a file name later, so just two to
 * four numbers with dots pass: "2.2.0" does, "2" and "2.2.0-beta" don't.
 */
function offerOf(body: Fields, client: string): Offer | null {
  const version = textOf(body.version).trim()
  const sha256 = textOf(body.sha256).trim().toLowerCase()
  const [size, port] = [Number(body.size), Number(body.port)]
  // A missing field turns into NaN and an empty one into 0; both fail here.
  const isWhole = (value: number, most: number) => Number.isInteger(value) && value >= 1 && value <= most
  if (!/^\d+(\.\d+){1,3}$/.test(version) || !isSha256(sha256)) return null
  if (!isWhole(size, LARGEST) || !isWhole(port, 65_535) || !/^\d+(\.\d+){3}$/.test(client)) return null
  // The host is the address the request came from, not something the body claims.
  return { version, sha256, size, url: `http://${client}:${port}/peer/app-installer` }
}

async function receive(
  till: BridgeTill,
  offer: Offer,
  { channel, release_signature, release_key_id }: Fields,
) {
  const { updates, log } = till
  const { version, sha256, size } = offer
  const file = join(updates.platform.systemTempDir, `zoltpos-peer-${version}.exe`)
  const got = await download(till, offer, file)
  // The signature was checked for the offered digest, so the bytes must have that same one before
  // the updater gets them.
  if (!got.verified || got.size !== size || got.sha256 !== sha256) {
    discard(file)
    const why = got.verified ? 'taille/SHA-256' : 'réponse non signée ou en erreur'
    log.warn(`[bridge] installeur de la caisse-pont refusé (${why})`)
    return
  }
  offerPeerInstaller(updates, {
    file,
    version,
    size,
    sha256,
    channel: asBuildChannel(channel),
    release_signature: textOf(release_signature),
    release_key_id: textOf(release_key_id),
  })
}

/** Straight to the disk: an installer in memory would hold up the till. */
async function download({ lan }: BridgeTill, { url, size }: Offer, file: string) {
  const signed = lan.sign(url)
  // One limit of five minutes for both the connection and the transfer.
  const signal = AbortSignal.timeout(PATIENCE_MS)
  const response = await new Promise<IncomingMessage>((done, failed) => {
    request(url, { headers: signed?.headers, signal }).on('response', done).on('error', failed).end()
  })
  const hash = createHash('sha256')
  let received = 0
  async function* counted(chunks: AsyncIterable<Buffer>) {
    for await (const chunk of chunks) {
      received += chunk.length
      // Stops a transfer at the first chunk beyond the offered size. One that is too short ends
      // normally, and receive notices it.
      if (received > size) throw new Error('too_long')
      hash.update(chunk)
      yield chunk
    }
  }
  try {
    await pipeline(response, counted, createWriteStream(file), { signal })
  } catch (error) {
    discard(file)
    throw error
  }
  const sha256 = hash.digest('hex')
  // The body of an error answer has been written to the disk as well by now; verified is false
  // then, and receive deletes it.
  const verified = response.statusCode === 200 && signed?.isAnswer(response.headers, sha256) === true
  return { verified, sha256, size: received }
}
