import { createHash } from 'node:crypto'
import { rmSync } from 'node:fs'
import { connect, createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

const LONGEST_SOCKET_PATH = 100

function socketPath(dataDir: string, platform: NodeJS.Platform) {
  const name = createHash('sha256').update(dataDir).digest('hex').slice(0, 16)
  if (platform === 'win32') return `\\\\.\\pipe\\zoltpos-${name}`
  const inside = join(dataDir, 'running.sock')
  return inside.length < LONGEST_SOCKET_PATH
    ? inside
    : join(process.env.XDG_RUNTIME_DIR ?? tmpdir(), `zoltpos-${name}`)
}

/** One till per data folder: a second start hands its command line to the first and answers false. */
export async function claimInstance(
  dataDir: string,
  platform: NodeJS.Platform,
  args: string[],
  onSecond: (args: string[]) => void,
): Promise<boolean> {
  const path = socketPath(dataDir, platform)
  const listen = () =>
    new Promise<boolean>((done, failed) => {
      const server = createServer((socket) => {
        let text = ''
        socket.on('error', () => {})
        socket.on('data', (chunk) => {
          text += chunk
        })
        socket.on('end', () => {
          try {
            const given = JSON.parse(text)
            if (Array.isArray(given)) onSecond(given.map(String))
          } catch {}
        })
      })
      server.once('error', (error: NodeJS.ErrnoException) =>
        error.code === 'EADDRINUSE' ? done(false) : failed(error),
      )
      server.listen(path, () => {
        server.unref()
        done(true)
      })
    })
  const handOver = () =>
    new Promise<boolean>((done) => {
      const socket = connect(path, () => socket.end(JSON.stringify(args), () => done(true)))
      socket.on('error', () => done(false))
    })
  if (await listen()) return true
  if (await handOver()) return false
  // Nobody answers: the socket was left by a process that died.
  rmSync(path, { force: true })
  return listen()
}
