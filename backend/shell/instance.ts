import { createHash } from 'node:crypto'
import { lstatSync, rmSync } from 'node:fs'
import { connect, createServer, type Server } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { claimFolder } from '@zoltpos/local-db/file/claim'

/** This process is the till of its data folder. */
export interface Instance {
  /** Told of each further start, with its command line; also of those before anybody listened. */
  onSecondStart(heard: (args: string[]) => void): void
  release(): void
}

const LONGEST_SOCKET_PATH = 100
const PATIENCE_MS = 10_000
const AGAIN_MS = 100

function socketPath(dataDir: string, platform: NodeJS.Platform) {
  const name = createHash('sha256').update(dataDir).digest('hex').slice(0, 16)
  if (platform === 'win32') return `\\\\.\\pipe\\zoltpos-${name}`
  const inside = join(dataDir, 'running.sock')
  return inside.length < LONGEST_SOCKET_PATH
    ? inside
    : join(process.env.XDG_RUNTIME_DIR ?? tmpdir(), `zoltpos-${name}`)
}

/** The folder, once whoever held it is gone; null when `meanwhile` settles the matter before. */
export async function claimInTime(
  claim: () => (() => void) | null,
  meanwhile = async () => false,
): Promise<(() => void) | null> {
  const givesUpAt = Date.now() + PATIENCE_MS
  for (;;) {
    const release = claim()
    if (release) return release
    if (await meanwhile()) return null
    if (Date.now() > givesUpAt) throw new Error('another till runs in this data folder, and does not answer')
    await new Promise((done) => setTimeout(done, AGAIN_MS))
  }
}

/** One till per data folder: a second start hands its command line to the first and answers null. */
export async function claimInstance(
  dataDir: string,
  platform: NodeJS.Platform,
  args: string[],
): Promise<Instance | null> {
  const path = socketPath(dataDir, platform)
  const release = await claimInTime(
    () => claimFolder(dataDir),
    () => handOver(path, platform, args),
  )
  if (!release) return null

  const early: string[][] = []
  let tell: (given: string[]) => void = (given) => early.push(given)
  // Left by a till that died; only the holder of the folder gets here.
  if (platform !== 'win32') rmSync(path, { force: true })
  const server = await listen(path, (given) => tell(given))
  return {
    onSecondStart(heard) {
      tell = heard
      for (const given of early.splice(0)) heard(given)
    },
    release() {
      server.close()
      release()
    },
  }
}

function listen(path: string, heard: (args: string[]) => void): Promise<Server> {
  const server = createServer((socket) => {
    let text = ''
    socket.on('error', () => {})
    socket.on('data', (chunk) => {
      text += chunk
    })
    socket.on('end', () => {
      try {
        const given = JSON.parse(text)
        if (Array.isArray(given)) heard(given.map(String))
      } catch {}
    })
  })
  return new Promise((done, failed) => {
    server.once('error', failed)
    server.listen(path, () => {
      server.unref()
      done(server)
    })
  })
}

const handOver = (path: string, platform: NodeJS.Platform, args: string[]) =>
  new Promise<boolean>((done) => {
    if (platform !== 'win32' && !isOwn(path)) return done(false)
    const socket = connect(path, () => socket.end(JSON.stringify(args), () => done(true)))
    socket.on('error', () => done(false))
  })

/** In a folder that everybody may write, another user could pose as the till that already runs. */
function isOwn(path: string) {
  const found = lstatSync(path, { throwIfNoEntry: false })
  return found?.isSocket() === true && found.uid === process.getuid?.()
}
