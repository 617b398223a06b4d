import type { Log } from '@zoltpos/runtime/log'
import { MOST_DOTS, readPng } from '@zoltpos/runtime/pictures'
import { decode as decodeJpeg } from 'jpeg-js'

interface Picture {
  width: number
  height: number
  /** Red, green, blue and opacity of each dot. */
  data: Uint8Array
}

const FORMATS: { signature: string; read(image: Buffer): Picture }[] = [
  { signature: '89504e47', read: readPng },
  {
    signature: 'ffd8ff',
    read: (image) => decodeJpeg(image, { useTArray: true, maxResolutionInMP: MOST_DOTS / 1e6 }),
  },
]

/** The picture as printers of the usual family draw it; null when it can't be read. */
export function makeRaster(base64: string, widthDots: number, log: Log): Uint8Array | null {
  const image = Buffer.from(base64.split('base64,').at(-1)!, 'base64')
  const format = FORMATS.find(({ signature }) => image.toString('hex', 0, 4).startsWith(signature))
  if (!format) {
    log.warn('[printer] logo: format image non décodable')
    return null
  }
  try {
    return rasterOf(format.read(image), widthDots)
  } catch (error) {
    log.warn('[printer] image fail (logo PNG requis)', error)
    return null
  }
}

/** The picture in black dots, scaled to the width; what is between black and white is spread over its neighbours. */
function rasterOf(picture: Picture, widthDots: number): Uint8Array {
  const { width, height } = picture
  const heightDots = Math.max(1, Math.round((height * widthDots) / width))
  if (widthDots * heightDots > MOST_DOTS) throw new Error(`${heightDots} rows are too many`)
  const rowBytes = Math.ceil(widthDots / 8)
  const bits = new Uint8Array(rowBytes * heightDots)
  const light = scaled(picture, widthDots, heightDots)
  for (let y = 0; y < heightDots; y++) {
    for (let x = 0; x < widthDots; x++) {
      const at = y * widthDots + x
      const isBlack = light[at]! < 128
      if (isBlack) bits[y * rowBytes + (x >> 3)]! |= 0x80 >> (x & 7)
      const error = light[at]! - (isBlack ? 0 : 255)
      if (x + 1 < widthDots) light[at + 1]! += (error * 7) / 16
      if (x > 0) light[at + widthDots - 1]! += (error * 3) / 16
      light[at + widthDots]! += (error * 5) / 16
      if (x + 1 < widthDots) light[at + widthDots + 1]! += error / 16
    }
  }
  const word = (value: number) => [value & 0xff, value >> 8]
  return Buffer.concat([Buffer.from([0x1d, 0x76, 0x30, 0, ...word(rowBytes), ...word(heightDots)]), bits])
}

/** The mean light of what falls on each dot, from 0 to 255; glass is white. */
function scaled({ width, height, data }: Picture, columns: number, rows: number) {
  // One row more, which the last one spreads its rest into.
  const light = new Float32Array(columns * (rows + 1))
  for (let y = 0; y < rows; y++) {
    const top = Math.floor((y * height) / rows)
    const bottom = Math.max(top + 1, Math.floor(((y + 1) * height) / rows))
    for (let x = 0; x < columns; x++) {
      const left = Math.floor((x * width) / columns)
      const right = Math.max(left + 1, Math.floor(((x + 1) * width) / columns))
      let sum = 0
      for (let row = top; row < bottom; row++) {
        for (let column = left; column < right; column++) {
          const at = (row * width + column) * 4
          const opaque = data[at + 3]! / 255
          const grey = 0.299 * data[at]! + 0.587 * data[at + 1]! + 0.114 * data[at + 2]!
          sum += 255 - (255 - grey) * opaque
        }
      }
      light[y * columns + x] = sum / ((bottom - top) * (right - left))
    }
  }
  return light
}
