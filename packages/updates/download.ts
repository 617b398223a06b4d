/*
 * Fetches JSON answers and release files over HTTPS, with limits on silence, redirects and length.
 * Both ways go through `onEitherLine` and then `open`; a download is counted and hashed while it
 * streams to the disk, and `downloadVerified` compares the result with what was expected. Failures
 * reject with an Error, whose message is often a short code such as 'http_404'.
 */
import { createHash } from 'node:crypto'
import { createReadStream, createWriteStream } from 'node:fs'
import { rm } from 'node:fs/promises'
import type { IncomingMessage } from 'node:http'
import { request } from 'node:https'
import { pipeline } from 'node:stream/promises'
import { bodyOf, LONGEST_ANSWER } from '@zoltpos/runtime/requests'

/** How requests to the update server leave this till. */
export interface Line {
  userAgent: string
  /** The network that reaches the internet, where the till has several. */
  localAddress?: string | null
  /** How long the other side may say nothing; however slow it is, it may take its time. */
  silenceMs?: number
}

/**
 * Both values come from the bytes that arrived, not from what the server's headers say.
 */
interface Downloaded {
  size: number
  /** Lower-case hexadecimal digits. */
  sha256: string
}

/**
 * `total` is undefined when the server announces no length. `received` starts again from the first
 * chunk when a second try over another network begins.
 */
export type OnProgress = (received: number, total: number | undefined) => void

const CHECK_SILENCE_MS = 10_000
/**
 * Limits the whole check, where the silence limit only counts pauses. Each try gets its own
 * minute, so a check that falls back to another network may take two.
 */
const CHECK_LASTS_MS = 60_000
const DOWNLOAD_SILENCE_MS = 120_000
const MOST_REDIRECTS = 5
/** No release is larger; without an end, a download would fill the disk that the shop's sales need. */
const LARGEST_FILE = 2 ** 31

export function isSecureDownloadUrl(url: unknown): url is string {
  try {
    return new URL(String(url)).protocol === 'https:'
  } catch {
    return false
  }
}

/**
 * Resolves as soon as the headers are there, whatever the status. The body is still to come, and
 * the caller has to read or destroy it.
 */
function open(
  url: string,
  line: Line,
  silenceMs: number,
  { accept, signal }: { accept?: string; signal?: AbortSignal } = {},
): Promise<IncomingMessage> {
  return new Promise((done, failed) => {
    let answer: IncomingMessage | undefined
    const asked = request(url, {
      headers: { 'User-Agent': line.userAgent, ...(accept && { Accept: accept }) },
      localAddress: line.localAddress ?? undefined,
      timeout: line.silenceMs ?? silenceMs,
      signal,
    })
    asked.on('response', (response) => {
      answer = response
      done(response)
    })
    // Node only reports a timeout and ends nothing by itself. Once the answer has begun, it is the
    // answer that is destroyed, so that whoever reads its body fails with 'timeout'.
    asked.on('timeout', () => (answer ?? asked).destroy(new Error('timeout')))
    // After `done` this rejects nothing any more, but without a listener a late error event would
    // end the process.
    asked.on('error', failed)
    asked.end()
  })
}

/** A till with several networks may have picked one that has gone since: then the system chooses. */
async function onEitherLine<T>(line: Line, work: (line: Line) => Promise<T>): Promise<T> {
  if (!line.localAddress) return work(line)
  // Any failure leads to the second try, even a 404, and the caller sees only the error of that
  // second one.
  return work(line).catch(() => work({ ...line, localAddress: null }))
}

export const getJson = (url: string, line: Line): Promise<unknown> =>
  onEitherLine(line, async (line) => {
    const response = await open(url, line, CHECK_SILENCE_MS, {
      accept: 'application/json',
      signal: AbortSignal.timeout(CHECK_LASTS_MS),
    })
    const { statusCode = 0 } = response
    const text = await bodyOf(response, LONGEST_ANSWER)
    if (statusCode >= 400) throw new Error(`http_${statusCode}`)
    return JSON.parse(text)
  })

async function downloadOnce(
  url: string,
  file: string,
  expectedSize: number | null | undefined,
  line: Line,
  onProgress?: OnProgress,
  redirects = MOST_REDIRECTS,
): Promise<Downloaded> {
  // Redirects come through here again, so one that leads to plain http is refused as well.
  if (!isSecureDownloadUrl(url)) throw new Error('insecure_url')
  const response = await open(url, line, DOWNLOAD_SILENCE_MS)
  const { statusCode = 0, headers } = response
  if (statusCode < 200 || statusCode > 299) {
    response.destroy()
    if (statusCode < 300 || statusCode > 399 || !headers.location) throw new Error(`http_${statusCode}`)
    if (redirects === 0) throw new Error('too_many_redirects')
    return downloadOnce(
      new URL(headers.location, url).href,
      file,
      expectedSize,
      line,
      onProgress,
      redirects - 1,
    )
  }
  const total = Number(headers['content-length']) || undefined
  const hash = createHash('sha256')
  // An expected size of 0 or null counts as unknown. Even a known one can't lift the limit above 2
  // GiB.
  const most = Math.min(expectedSize || LARGEST_FILE, LARGEST_FILE)
  let size = 0
  async function* counted(chunks: AsyncIterable<Buffer>) {
    for await (const chunk of chunks) {
      size += chunk.length
      // Checked before the chunk is passed on, so the file never grows beyond `most`.
      if (size > most) throw new Error(`size_mismatch (${size} ≠ ${most})`)
      hash.update(chunk)
      onProgress?.(size, total)
      yield chunk
    }
  }
  try {
    await pipeline(response, counted, createWriteStream(file))
  } catch (error) {
    await rm(file, { force: true })
    throw (error as NodeJS.ErrnoException).code === 'ECONNRESET' ? new Error('response_aborted') : error
  }
  return { size, sha256: hash.digest('hex') }
}

export interface Expected {
  size?: number | null
  sha256?: string | null
}

/** Whatever fails, no part of a file stays behind that somebody could take for the whole. */
export async function downloadVerified(
  url: string,
  file: string,
  expected: Expected,
  line: Line,
  onProgress?: OnProgress,
): Promise<Downloaded> {
  const got = await onEitherLine(line, (line) => downloadOnce(url, file, expected.size, line, onProgress))
  // A file that is too long has already failed while streaming; here it is the short one that
  // shows. The hash is compared letter by letter, so the expected one must be in lower case.
  const flaw =
    expected.size && expected.size !== got.size
      ? `size_mismatch (${got.size} ≠ ${expected.size})`
      : expected.sha256 && expected.sha256 !== got.sha256 && 'sha256_mismatch'
  if (!flaw) return got
  await rm(file, { force: true })
  throw new Error(flaw)
}

export async function fileSha256(file: string): Promise<string> {
  const hash = createHash('sha256')
  await pipeline(createReadStream(file), hash)
  return hash.digest('hex')
}
