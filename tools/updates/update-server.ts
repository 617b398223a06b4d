/*
 * Serves releases over HTTPS from memory, on this machine only, and can be told to serve them
 * badly. What is published goes into a list; a request is recorded, split into project and action,
 * and answered from that project's releases with an update check, a list of versions or the file
 * itself. The current fault is shared by all requests and read as one comes in, so a change
 * affects the next download and not one that is running.
 */
import { createHash } from 'node:crypto'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { createServer } from 'node:https'
import type { AddressInfo } from 'node:net'
import { pipeline, Readable } from 'node:stream'
import { compareVersions, isNewer } from '@zoltpos/pos-core/versions'
import { throwAwayAuthority } from '../certificates'
import { newReleaseKey, type ReleaseKey, signRelease } from './sign'

/** A small update server for development and tests. */
interface UpdateServer {
  /** Up to `/api`, as a till takes it in ZOLT_UPDATE_API. */
  api: string
  /** Signs the server's certificate; ends with the process. */
  authority: string
  key: ReleaseKey
  publish(release: Published): void
  /** Paths with their query, in order. */
  requests: string[]
  /** Serves badly from now on; without a fault well again. */
  fault(fault?: UpdateFault): void
  close(): Promise<void>
}

export interface Published {
  version: string
  file: Buffer
  /** Project of the build channel. */
  project?: string
  /** Operating system's tag; without one it is for all. */
  os?: string
  filename?: string
  notes?: string
  /** Only tills that also take previews hear of it. */
  preview?: boolean
  unsigned?: boolean
}

interface UpdateFault {
  /** Answers a download with this status; together with `location` it leads elsewhere. */
  status?: number
  location?: string
  /** What becomes of a download: half of it, half and then silence, a changed one. "endless": of every answer. */
  line?: 'cut' | 'silent' | 'falsify' | 'endless'
  /** Bytes a second. */
  speed?: number
}

const LOCAL = '127.0.0.1'
/**
 * At a speed of 4194304 bytes a second a step is 419431 bytes, rounded up, and a pause of 100 ms
 * follows it.
 */
const CHUNKS_A_SECOND = 10

export async function startUpdateServer({
  port = 0,
  key = newReleaseKey('demo'),
} = {}): Promise<UpdateServer> {
  const releases: Required<Published>[] = []
  const requests: string[] = []
  let fault: UpdateFault = {}
  const authority = throwAwayAuthority('ZoltPOS demo update server')
  const server = createServer(authority.issue('localhost', LOCAL), (request, reply) => {
    requests.push(request.url ?? '')
    // Comes before the routing because it spoils checks as well as downloads. The empty callback
    // takes the error that arises when the client hangs up.
    if (fault.line === 'endless') return void pipeline(Readable.from(forEver()), reply, () => {})
    const { pathname, searchParams } = new URL(request.url ?? '/', 'https://updates')
    // The path /api/projects/zoltpos/versions/latest gives kind projects, project zoltpos, action
    // versions and version latest. With /files/zoltpos/a.bin kind stays undefined and action is
    // the file's name. A path that fits neither leaves all of them undefined and ends in the 404.
    const [, kind, project, action, version] =
      /^\/(?:api\/(projects)|files)\/([^/]+)\/([^/]+)(?:\/([^/]+))?$/.exec(pathname) ?? []
    const mine = releases.filter((release) => release.project === project)
    if (kind && action === 'check') return json(reply, check(mine, searchParams))
    if (kind && action === 'versions') return json(reply, versions(mine, decodeURIComponent(version ?? '')))
    const found = !kind && mine.find((release) => release.filename === decodeURIComponent(action ?? ''))
    if (found) return void sendFile(request, reply, found.file)
    reply.writeHead(404).end()
  })

  const fileOf = ({ project, filename, file, version, unsigned, os }: Required<Published>) => {
    const sha256 = createHash('sha256').update(file).digest('hex')
    return {
      id: `${project}-${version}-${os || 'any'}`,
      os: os || 'other',
      filename,
      download_url: `https://${LOCAL}:${portOf()}/files/${project}/${encodeURIComponent(filename)}`,
      size: file.length,
      size_human: `${(file.length / 2 ** 20).toFixed(1)} MB`,
      sha256,
      ...(!unsigned && signRelease(key, { version, sha256, size: file.length })),
    }
  }

  function check(mine: Required<Published>[], query: URLSearchParams) {
    const current = query.get('current')
    // A release without a system fits all of them, and a preview needs channel=all in the query.
    // The filter makes a new array, so sorting it leaves the releases in the order they were
    // published.
    const offered = mine
      .filter(
        ({ os, preview }) => (!os || os === query.get('os')) && (!preview || query.get('channel') === 'all'),
      )
      .sort((a, b) => compareVersions(b.version, a.version))[0]
    if (!offered) return { update_available: false, current, reason: 'no_versions' }
    const { version, notes } = offered
    // With 1.2.0 as the newest, a till at 1.1.0 is given the file, one at 1.2.0 only the version
    // and its notes.
    if (!isNewer(version, current)) return { update_available: false, current, latest: { version, notes } }
    return { update_available: true, current, latest: { version, notes }, recommended_file: fileOf(offered) }
  }

  function versions(mine: Required<Published>[], asked: string) {
    const sorted = [...mine].sort((a, b) => compareVersions(b.version, a.version))
    const version = asked === 'latest' ? sorted[0]?.version : asked
    const files = sorted.filter((release) => release.version === version).map(fileOf)
    return { version, files, recommended_file: files[0] }
  }

  async function sendFile(request: IncomingMessage, reply: ServerResponse, file: Buffer) {
    const { status = 200, location, line, speed } = fault
    if (status !== 200 || location)
      return reply.writeHead(status, location ? { location } : {}).end('no file')
    // Announces the full length even when less will be sent, which lets the client notice that
    // half is missing.
    reply.writeHead(200, { 'Content-Length': file.length })
    // Works on a copy, so only this answer has its first byte set to zero and the published file
    // stays whole; the length still fits.
    const bytes = line === 'falsify' ? Buffer.from(file).fill(0, 0, 1) : file
    const end = line === 'cut' || line === 'silent' ? Math.floor(bytes.length / 2) : bytes.length
    const step = speed ? Math.ceil(speed / CHUNKS_A_SECOND) : end
    for (let at = 0; at < end && !request.destroyed; at += step) {
      await new Promise((sent) => reply.write(bytes.subarray(at, Math.min(end, at + step)), sent))
      if (speed) await new Promise((next) => setTimeout(next, 1000 / CHUNKS_A_SECOND))
    }
    // A cut drops the connection; silence leaves it open without another byte, until the client or
    // close ends it.
    if (line === 'cut') reply.destroy()
    else if (line !== 'silent') reply.end()
  }

  await new Promise<void>((listening, failed) => {
    server.once('error', failed)
    server.listen(port, LOCAL, listening)
  })
  // With port 0 the system picks one, so the server is asked for it once it listens.
  const portOf = () => (server.address() as AddressInfo).port

  return {
    api: `https://${LOCAL}:${portOf()}/api`,
    authority: authority.certificate,
    key,
    // The defaults come first, so whatever the release names wins; version 1.2.0 alone gets the
    // file name ZoltPOS-1.2.0.bin.
    publish: (release) =>
      void releases.push({
        project: 'zoltpos',
        os: '',
        filename: `ZoltPOS-${release.version}.bin`,
        notes: '',
        preview: false,
        unsigned: false,
        ...release,
      }),
    requests,
    // Replaces the whole fault: a speed set earlier is gone unless it is named again.
    fault(wanted = {}) {
      fault = wanted
    },
    close() {
      // Closing waits for open connections, silent downloads among them, so these are dropped once
      // it has begun.
      const closed = new Promise<void>((done) => server.close(() => done()))
      server.closeAllConnections()
      return closed
    },
  }
}

const json = (reply: ServerResponse, data: object) =>
  void reply.writeHead(200, { 'Content-Type': 'application/json' }).end(JSON.stringify({ ok: true, data }))

function* forEver() {
  for (;;) yield Buffer.alloc(2 ** 16, ' ')
}
