/*
 * Answers GET and HEAD requests from a folder on disk. A request passes the checks of method, host
 * and path, then a lookup picks the file itself or index.html, and last come the headers and the
 * stream. What is turned away on the way gets a bare 404.
 */
import { createReadStream } from 'node:fs'
import { stat } from 'node:fs/promises'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { extname, join, normalize, sep } from 'node:path'
import { addressOf } from '@zoltpos/runtime/requests'

const TYPES: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json; charset=utf-8',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.ico': 'image/x-icon',
  '.woff2': 'font/woff2',
  '.woff': 'font/woff',
  '.mp3': 'audio/mpeg',
  '.wav': 'audio/wav',
}

/** Serves the built interface; every address that is no file is a route of its one page. */
export const servePages = (root: string) => async (request: IncomingMessage, reply: ServerResponse) => {
  if (request.method !== 'GET' && request.method !== 'HEAD') return void reply.writeHead(404).end()
  const path = pathOf(request)
  const wanted = path && join(root, path)
  // A rebound host name would make a foreign page count as ours.
  const local = /^(127\.0\.0\.1|localhost)(:\d+)?$/.test(request.headers.host ?? '')
  // The added separator keeps a sibling out: with root `/srv/app`, `/srv/app-old/` doesn't start
  // with `/srv/app/`, while the root itself still passes.
  if (!local || !wanted || !(wanted + sep).startsWith(normalize(root) + sep))
    return void reply.writeHead(404).end()
  const isFile = await stat(wanted).then(
    (found) => found.isFile(),
    () => false,
  )
  // `/sale` falls through to index.html, but a missing `/old.js` must fail rather than get HTML as
  // a script.
  if (!isFile && extname(path)) return void reply.writeHead(404).end()
  const file = isFile ? wanted : join(root, 'index.html')
  const type = TYPES[extname(file)] ?? 'application/octet-stream'
  // Files under `assets` are kept for 365 days without asking again, so changed content needs a
  // new name.
  const named = file.includes(`${sep}assets${sep}`)
  reply.writeHead(200, {
    'Content-Type': type,
    'Cache-Control': named ? 'public, max-age=31536000, immutable' : 'no-cache',
    'X-Frame-Options': 'DENY',
    'Referrer-Policy': 'no-referrer',
  })
  if (request.method === 'HEAD') return void reply.end()
  createReadStream(file)
    .on('error', () => reply.destroy())
    .pipe(reply)
}

function pathOf(request: IncomingMessage) {
  try {
    return decodeURIComponent(addressOf(request)?.pathname ?? '')
  } catch {
    // A malformed escape such as `%E0` makes decodeURIComponent throw; the empty path then ends in
    // a 404.
    return ''
  }
}
