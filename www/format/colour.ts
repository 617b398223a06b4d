type Rgb = [red: number, green: number, blue: number]

/** Channels from 0 to 255 of a six-digit colour, "#" or not. */
function channels(hex: string): Rgb | null {
  const digits = /^#?([\da-f]{6})$/i.exec(hex.trim())?.[1]
  if (!digits) return null
  return [0, 2, 4].map((at) => Number.parseInt(digits.slice(at, at + 2), 16)) as Rgb
}

/** As above, and three digits stand for six, as the appearance settings allow. */
export const settingChannels = (hex: string) =>
  channels(hex.trim().replace(/^#?([\da-f])([\da-f])([\da-f])$/i, '$1$1$2$2$3$3'))

/** The form of the colour variables of the style sheet: "221 83% 53%". */
export function hexToHsl(hex: string): string {
  const rgb = settingChannels(hex)
  if (!rgb) return '0 0% 0%'
  const [r, g, b] = rgb.map((channel) => channel / 255) as Rgb
  const max = Math.max(r, g, b)
  const span = max - Math.min(r, g, b)
  const lightness = max - span / 2
  const saturation = span === 0 ? 0 : span / (1 - Math.abs(2 * lightness - 1))
  const sector = max === r ? (g - b) / span + 6 : max === g ? (b - r) / span + 2 : (r - g) / span + 4
  const hue = span === 0 ? 0 : (sector % 6) * 60
  return `${Math.round(hue)} ${Math.round(saturation * 100)}% ${Math.round(lightness * 100)}%`
}

/** Text that can be read needs this ratio of its lightness to that of the ground. */
const READABLE = 4.5
const INKS = [
  { luminance: 1, hsl: '0 0% 100%', hex: '#fff' },
  { luminance: 0.0103, hsl: '0 0% 10%', hex: '#111827' },
  { luminance: 0, hsl: '0 0% 0%', hex: '#000' },
] as const

/** White where it can be read, else near-black, which some middle tones need to be black. */
function inkOn(rgb: Rgb | null) {
  if (!rgb) return INKS[0]
  const [r, g, b] = rgb
    .map((channel) => channel / 255)
    .map((c) => (c <= 0.03928 ? c / 12.92 : ((c + 0.055) / 1.055) ** 2.4)) as Rgb
  const ground = 0.2126 * r + 0.7152 * g + 0.0722 * b
  const ratio = (ink: number) => (Math.max(ink, ground) + 0.05) / (Math.min(ink, ground) + 0.05)
  return INKS.find(({ luminance }) => ratio(luminance) >= READABLE) ?? INKS[2]
}

/** The text on an accent colour, as a colour variable. */
export const contrastHsl = (hex: string): string => inkOn(settingChannels(hex)).hsl

/** The text on a coloured ground, such as a category's. */
export const contrastTextColor = (hex: string): string => inkOn(channels(hex)).hex

/** The colour with an alpha from 0 to 1; nothing for what is no colour. */
export function hexWithAlpha(hex: string, alpha: number): string | undefined {
  const digits = /^#?([\da-f]{6})$/i.exec(hex.trim())?.[1]
  if (!digits) return undefined
  const byte = Math.round(Math.min(1, Math.max(0, alpha)) * 255)
  return `#${digits}${byte.toString(16).padStart(2, '0')}`
}

export const NUTRISCORE_COLORS = { A: '#038141', B: '#85bb2f', C: '#fecb02', D: '#ee8100', E: '#e63e11' }

const SIDE = 64
const STEP = 24

/** The colour that a logo is remembered by; null when it has none that can be read. */
export async function dominantColor(source: string | null | undefined): Promise<string | null> {
  if (!source) return null
  const image = new Image()
  image.crossOrigin = 'anonymous'
  image.src = source
  try {
    await image.decode()
    const canvas = document.createElement('canvas')
    canvas.width = canvas.height = SIDE
    const context = canvas.getContext('2d', { willReadFrequently: true })
    if (!context) return null
    context.drawImage(image, 0, 0, SIDE, SIDE)
    return dominantPixel(context.getImageData(0, 0, SIDE, SIDE).data)
  } catch {
    return null
  }
}

/** Vivid colours come before greys, whites and blacks, however many those are. */
export function dominantPixel(pixels: ArrayLike<number>): string | null {
  const vivid = new Map<string, number>()
  const dull = new Map<string, number>()
  for (let at = 0; at < pixels.length; at += 4) {
    const [r = 0, g = 0, b = 0, alpha = 0] = [pixels[at], pixels[at + 1], pixels[at + 2], pixels[at + 3]]
    if (alpha < 128) continue
    const brightest = Math.max(r, g, b)
    const saturation = brightest === 0 ? 0 : (brightest - Math.min(r, g, b)) / brightest
    const counts = saturation < 0.18 || brightest > 238 || brightest < 28 ? dull : vivid
    const colour = [r, g, b].map((c) => Math.round(c / STEP) * STEP).join()
    counts.set(colour, (counts.get(colour) ?? 0) + 1)
  }
  const most = (entries: [string, number][]) =>
    entries.reduce<[string, number] | null>(
      (best, entry) => (best && best[1] >= entry[1] ? best : entry),
      null,
    )
  const greys = [...dull]
  const found =
    most([...vivid]) ??
    most(greys.filter(([colour]) => Math.max(...colour.split(',').map(Number)) < 232)) ??
    most(greys)
  if (!found) return null
  const hex = found[0].split(',').map((c) => Math.min(255, Number(c)).toString(16).padStart(2, '0'))
  return `#${hex.join('')}`.toUpperCase()
}
