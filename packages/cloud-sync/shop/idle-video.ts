import { createHash } from 'node:crypto'
import { createWriteStream, mkdirSync, readdirSync, renameSync, rmSync, statSync } from 'node:fs'
import type { IncomingMessage } from 'node:http'
import { join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { pathToFileURL } from 'node:url'
import { singleFlight } from '@zoltpos/runtime/memory'
import type { Till } from '@zoltpos/till/till'
import { netOpen } from '../line/http'

/** How long the other side may say nothing. However slow the line is, the film may take its time: begun anew, it never ends. */
const SILENCE_MS = 120_000
/** One that never ends would fill the disk that the shop's sales need. */
const LARGEST = 2 ** 30

const isWebAddress = (url: string) => /^https?:\/\//i.test(url)

/** A name of its own for each version, so that a new film is never taken for the old one. */
export function videoFileName(url: string, version: string): string {
  const stem = (version || createHash('sha1').update(url).digest('hex'))
    .replace(/[^a-z\d]/gi, '')
    .slice(0, 40)
  const [, type = 'mp4'] = /\.(mp4|webm)$/i.exec(url.split(/[?#]/)[0]!) ?? []
  return `${stem || 'film'}.${type.toLowerCase()}`
}

const hasContent = (path: string) => (statSync(path, { throwIfNoEntry: false })?.size ?? 0) > 0

type VideoTill = Pick<Till, 'db' | 'settings' | 'events' | 'cloud' | 'clock'> & { folder: string }

/** Keeps the idle screen's film on this machine: it plays without a line, and costs none each time. */
export const ensureIdleVideoCached = singleFlight(async (till: VideoTill) => {
  const { settings, events, folder } = till
  const url = settings.text('pos.idle_video_url')
  const version = settings.text('pos.idle_video_version')
  if (settings.get('pos.idle_media_type') !== 'video' || !isWebAddress(url)) return
  const name = videoFileName(url, version)
  const path = join(folder, name)
  if (!hasContent(path)) {
    mkdirSync(folder, { recursive: true })
    if (!(await download(till, url, path))) return
    for (const other of readdirSync(folder)) {
      if (other !== name) rmSync(join(folder, other), { force: true })
    }
  }
  // The back office may have chosen another one meanwhile.
  if (settings.text('pos.idle_video_url') !== url || settings.text('pos.idle_video_version') !== version)
    return
  const address = pathToFileURL(path).href
  if (settings.get('pos.idle_media_base64') === address) return
  settings.set('pos.idle_media_base64', address)
  events.emit('settings:changed', ['pos.idle_media_base64'])
})

/** Under its own name a film is always whole. */
async function download({ cloud, clock }: VideoTill, url: string, path: string): Promise<boolean> {
  const silence = new AbortController()
  const wait = () => clock.after(SILENCE_MS, () => silence.abort(new Error('timeout')))
  let stop = wait()
  const heard = () => {
    stop()
    stop = wait()
  }
  try {
    const answer = await follow(url, { signal: silence.signal, localAddress: cloud.localAddress() })
    return answer !== null && (await keep(answer, path, heard))
  } finally {
    stop()
  }
}

async function keep(answer: IncomingMessage, path: string, heard: () => void): Promise<boolean> {
  const part = `${path}.part`
  let left = LARGEST
  const measured = async function* (film: AsyncIterable<Buffer>) {
    for await (const bytes of film) {
      heard()
      left -= bytes.length
      if (left < 0) throw new Error('film too long')
      yield bytes
    }
  }
  try {
    await pipeline(answer, measured, createWriteStream(part))
  } catch (error) {
    rmSync(part, { force: true })
    throw error
  }
  if (!hasContent(part)) return false
  renameSync(part, path)
  return true
}

/** A film may lie elsewhere than its address says. */
async function follow(
  url: string,
  ask: Parameters<typeof netOpen>[1],
  hops = 5,
): Promise<IncomingMessage | null> {
  const answer = await netOpen(url, ask)
  const { statusCode = 0, headers } = answer
  if (statusCode >= 200 && statusCode <= 299) return answer
  answer.destroy()
  const next = statusCode < 400 && headers.location ? new URL(headers.location, url).href : ''
  return hops > 0 && isWebAddress(next) ? follow(next, ask, hops - 1) : null
}
