import { createHash } from 'node:crypto'
import { createWriteStream, mkdirSync, readdirSync, renameSync, rmSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import type { ReadableStream } from 'node:stream/web'
import { pathToFileURL } from 'node:url'
import { singleFlight } from '@zoltpos/runtime/memory'
import type { Till } from '@zoltpos/till/till'

const LIMIT_MS = 120_000

/** A name of its own for each version, so that a new film is never taken for the old one. */
export function videoFileName(url: string, version: string): string {
  const stem = (version || createHash('sha1').update(url).digest('hex'))
    .replace(/[^a-z\d]/gi, '')
    .slice(0, 40)
  const [, type = 'mp4'] = /\.(mp4|webm)$/i.exec(url.split(/[?#]/)[0]!) ?? []
  return `${stem || 'film'}.${type.toLowerCase()}`
}

const hasContent = (path: string) => (statSync(path, { throwIfNoEntry: false })?.size ?? 0) > 0

type VideoTill = Pick<Till, 'db' | 'settings' | 'events'> & { folder: string }

/** Keeps the idle screen's film on this machine: it plays without a line, and costs none each time. */
export const ensureIdleVideoCached = singleFlight(async ({ settings, events, folder }: VideoTill) => {
  const url = settings.text('pos.idle_video_url')
  const version = settings.text('pos.idle_video_version')
  if (settings.get('pos.idle_media_type') !== 'video' || !/^https?:\/\//i.test(url)) return
  const name = videoFileName(url, version)
  const path = join(folder, name)
  if (!hasContent(path)) {
    mkdirSync(folder, { recursive: true })
    if (!(await download(url, path))) return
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
async function download(url: string, path: string): Promise<boolean> {
  const answer = await fetch(url, { signal: AbortSignal.timeout(LIMIT_MS) })
  if (!answer.ok || !answer.body) return false
  const part = `${path}.part`
  await pipeline(Readable.fromWeb(answer.body as ReadableStream), createWriteStream(part))
  if (!hasContent(part)) return false
  renameSync(part, path)
  return true
}
