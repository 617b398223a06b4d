import { PNG } from 'pngjs'

/** A file of a few kilobytes can hold so many dots that the till would stand still over them. */
export const MOST_DOTS = 10_000_000

/** Throws on a picture that is too large or can't be read. */
export function readPng(file: Buffer): PNG {
  const [width, height] = [file.readUInt32BE(16), file.readUInt32BE(20)]
  if (width * height > MOST_DOTS) throw new Error(`${width} × ${height} dots are too many`)
  return PNG.sync.read(file)
}
