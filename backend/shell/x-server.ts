import { readFileSync } from 'node:fs'
import { connect } from 'node:net'
import { homedir } from 'node:os'
import { join } from 'node:path'

const NAME = 'WM_STATE'
const COOKIE = 'MIT-MAGIC-COOKIE-1'
const ANSWERS_WITHIN_MS = 1000

/**
 * The browser that films the screen asks each window for this property and dies where the server has never heard of it:
 * usually a window manager was there first. Done once the server knows the name, or can't be told.
 */
export function teachWindowState(env: NodeJS.ProcessEnv, sockets = '/tmp/.X11-unix'): Promise<void> {
  const [, display] = /^(?:unix)?:(\d+)/.exec(env.DISPLAY ?? '') ?? []
  if (!display) return Promise.resolve()
  const key = cookieFor(display, env.XAUTHORITY ?? join(homedir(), '.Xauthority'))
  return new Promise((done) => {
    const line = connect(join(sockets, `X${display}`), () =>
      line.write(Buffer.concat([hello(key), intern()])),
    )
    let heard = Buffer.alloc(0)
    line.on('data', (chunk) => {
      heard = Buffer.concat([heard, chunk])
      // The welcome says how long it is; 32 bytes with the name's number follow.
      if (heard.length >= 8 && heard.length >= 8 + heard.readUInt16LE(6) * 4 + 32) line.destroy()
    })
    line.setTimeout(ANSWERS_WITHIN_MS, () => line.destroy())
    line.on('error', () => {})
    line.on('close', () => done())
  })
}

const words = (...values: number[]) => Buffer.from(Uint16Array.from(values).buffer)
const padded = (bytes: Buffer) => Buffer.concat([bytes, Buffer.alloc(-bytes.length & 3)])

/** Protocol 11.0, least significant byte first. */
const hello = (key: Buffer | null) =>
  Buffer.concat([
    Buffer.from('l\0'),
    words(11, 0, key ? COOKIE.length : 0, key?.length ?? 0, 0),
    ...(key ? [padded(Buffer.from(COOKIE)), padded(key)] : []),
  ])

const intern = () =>
  Buffer.concat([Buffer.from([16, 0]), words(2 + NAME.length / 4, NAME.length, 0), Buffer.from(NAME)])

/** What lets this user's programs onto the display. */
function cookieFor(display: string, file: string): Buffer | null {
  try {
    const bytes = readFileSync(file)
    for (let at = 0; at < bytes.length; ) {
      // After its kind an entry has four fields: address, display, name of the method, key.
      at += 2
      const [, number, method, key] = Array.from({ length: 4 }, () => {
        const start = at + 2
        at = start + bytes.readUInt16BE(at)
        return bytes.subarray(start, at)
      })
      if (String(method) === COOKIE && ['', display].includes(String(number))) return key!
    }
  } catch {
    // A display without a lock.
  }
  return null
}
