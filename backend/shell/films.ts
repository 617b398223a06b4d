import { createReadStream } from 'node:fs'
import { stat } from 'node:fs/promises'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { join } from 'node:path'
import { addressOf } from '@zoltpos/runtime/requests'

const FILM = /^\/idle-cache\/([a-z\d]+\.(mp4|webm))$/i

/** The film in a request for one of the idle screen's; null for any other request. */
export const filmOf = (request: IncomingMessage) => FILM.exec(addressOf(request)?.pathname ?? '')

/** A page can't open the machine's files: the till hands the film out, in the parts that a player asks for. */
export async function serveFilm(folder: string, request: IncomingMessage, reply: ServerResponse) {
  const [, name = '', type = ''] = filmOf(request) ?? []
  const path = join(folder, name)
  const found = name ? await stat(path).catch(() => null) : null
  if (!found?.isFile() || request.method !== 'GET') return void reply.writeHead(404).end()
  const last = found.size - 1
  const [, from, until] = /^bytes=(\d+)-(\d*)$/.exec(request.headers.range ?? '') ?? []
  const start = Number(from ?? 0)
  const end = Math.min(last, until ? Number(until) : last)
  if (start > end) return void reply.writeHead(416, { 'Content-Range': `bytes */${found.size}` }).end()
  reply.writeHead(from ? 206 : 200, {
    'Content-Type': `video/${type.toLowerCase()}`,
    'Content-Length': end - start + 1,
    'Accept-Ranges': 'bytes',
    ...(from && { 'Content-Range': `bytes ${start}-${end}/${found.size}` }),
  })
  createReadStream(path, { start, end })
    .on('error', () => reply.destroy())
    .pipe(reply)
}
