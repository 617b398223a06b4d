import { PNG } from 'pngjs'

/** A file of a few kilobytes can hold so many dots that the till would stand still over them. */
export const MOST_DOTS = 10_000_000

/** Throws on a picture that is too large or can't be read. */
export function readPng(file: Buffer): PNG {
  // The last header is the one that counts.
  for (const at of headersOf(file)) {
    const [width, height] = [file.readUInt32BE(at), file.readUInt32BE(at + 4)]
    if (width * height > MOST_DOTS) throw new Error(`${width} × ${height} dots are too many`)
  }
  return PNG.sync.read(file)
}

/** A picture is a row of parts: length, name, content and a check of 4 bytes. */
function* headersOf(file: Buffer) {
  for (let at = 8; at + 16 <= file.length; at += 12 + file.readUInt32BE(at))
    if (file.toString('latin1', at + 4, at + 8) === 'IHDR') yield at + 8
}
