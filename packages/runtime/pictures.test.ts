/*
 * Puts a second, larger header behind the real one of a tiny PNG and expects readPng to refuse the
 * file because of it.
 */
import { crc32 } from 'node:zlib'
import { PNG } from 'pngjs'
import { expect, test } from 'vitest'
import { readPng } from './pictures'

const small = PNG.sync.write(new PNG({ width: 3, height: 2 }))

/** A picture begins with 8 bytes, then come its header and the dots. */
const HEADER = { at: 8, size: 25 }

test('a picture with more dots than it says first is refused before anybody counts them', () => {
  expect(readPng(small)).toMatchObject({ width: 3, height: 2 })
  const second = Buffer.from(small.subarray(HEADER.at, HEADER.at + HEADER.size))
  second.writeUInt32BE(12_000, 8)
  second.writeUInt32BE(12_000, 12)
  // The check covers name and content, bytes 4 to 20; crc32 gives an unsigned number, and | 0
  // brings it into the range writeInt32BE takes.
  second.writeInt32BE(crc32(second.subarray(4, 21)) | 0, 21)
  const end = HEADER.at + HEADER.size
  const two = Buffer.concat([small.subarray(0, end), second, small.subarray(end)])
  expect(() => readPng(two)).toThrow('12000 × 12000 dots are too many')
})
