import { createHash } from 'node:crypto'
import { rmSync } from 'node:fs'
import { connect, createServer, type Server } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

/** This process is the till of its data folder. */
export interface Instance {
  /** Told of each further start, with its command line; also of those before anybody listened. */
  onSecondStart(heard: (args: string[]) => void): void
  release(): void
}

const LONGEST_SOCKET_PATH = 100

function socketPath(dataDir: string, platform: NodeJS.Platform) {
  const name = createHash('sha256').update(dataDir).digest('hex').slice(0, 16)
  if (platform === 'win32') return `\\\\.\\pipe\\zoltpos-${name}`
  const inside = join(dataDir, 'running.sock')
  return inside.length < LONGEST_SOCKET_PATH
    ? inside
    : join(process.env.XDG_RUNTIME_DIR ?? tmpdir(), `zoltpos-${name}`)
}

/** One till per data folder: a second start hands its command line to the first and answers null. */
export async function claimInstance(
  dataDir: string,
  platform: NodeJS.Platform,
  args: string[],
): Promise<Instance | null> {
  const path = socketPath(dataDir, platform)
  const early: string[][] = []
  let tell: (given: string[]) => void = (given) => early.push(given)

  const listen = () =>
    new Promise<Server | null>((done, failed) => {
      const server = createServer((socket) => {
        let text = ''
        socket.on('error', () => {})
        socket.on('data', (chunk) => {
          text += chunk
        })
        socket.on('end', () => {
          try {
            const given = JSON.parse(text)
            if (Array.isArray(given)) tell(given.map(String))
          } catch {}
        })
      })
      server.once('error', (error: NodeJS.ErrnoException) =>
        error.code === 'EADDRINUSE' ? done(null) : failed(error),
      )
      server.listen(path, () => {
        server.unref()
        done(server)
      })
    })
  const handOver = () =>
    new Promise<boolean>((done) => {
      const socket = connect(path, () => socket.end(JSON.stringify(args), () => done(true)))
      socket.on('error', () => done(false))
    })

  let server = await listen()
  if (!server) {
    if (await handOver()) return null
    // Nobody answers: the socket was left by a process that died.
    rmSync(path, { force: true })
    server = await listen()
  }
  if (!server) return null
  const claimed = server
  return {
    onSecondStart(heard) {
      tell = heard
      for (const given of early.splice(0)) heard(given)
    },
    release: () => void claimed.close(),
  }
}
