/*
 * Turns the shop's colour and mode into six named colours and writes them into drawings that hold
 * `{{name}}` placeholders. Mixing works on unrounded channels, and rounding happens only when the
 * hex text is made.
 */
import { settingChannels } from '../format/colour'

/** The colours that a drawing names instead of having its own. */
export interface Palette {
  accent: string
  'accent-soft': string
  'accent-deep': string
  ink: string
  paper: string
  muted: string
}

type Rgb = readonly number[]

const ORANGE: Rgb = [249, 115, 22]
const WHITE: Rgb = [255, 255, 255]
const BLACK: Rgb = [0, 0, 0]
const NIGHT: Rgb = [28, 25, 23]

const hex = (colour: Rgb) =>
  `#${colour.map((channel) => Math.round(channel).toString(16).padStart(2, '0')).join('')}`

/**
 * Part 0 gives `from` and part 1 gives `to`. Orange's green channel, 115, mixed 0.82 towards white
 * is 229.8, written as e6.
 */
const mixRgb = (from: Rgb, to: Rgb, part: number): Rgb =>
  from.map((channel, at) => channel + (to[at]! - channel) * part)

/** Every drawing follows the shop's accent and the light or dark mode. */
export function designPalette(primaryColor: string, mode: 'light' | 'dark'): Palette {
  const accent = settingChannels(primaryColor) ?? ORANGE
  const dark = mode === 'dark'
  return {
    accent: hex(accent),
    'accent-soft': hex(dark ? mixRgb(accent, NIGHT, 0.72) : mixRgb(accent, WHITE, 0.82)),
    'accent-deep': hex(mixRgb(accent, BLACK, 0.28)),
    ink: dark ? '#f5f5f4' : '#1c1917',
    paper: dark ? '#1c1917' : '#ffffff',
    muted: dark ? '#57534e' : '#d6d3d1',
  }
}

export const fillPaletteTokens = (text: string, palette: Palette) =>
  text.replace(
    /\{\{(accent-soft|accent-deep|accent|ink|paper|muted)\}\}/g,
    (_token, name: keyof Palette) => palette[name],
  )

/**
 * Tokens are filled before encoding, which would change their braces. The encoding is needed
 * because a bare "#" of a colour would start a URL fragment and cut the picture short.
 */
export const layerDataUri = (svg: string, palette: Palette) =>
  `data:image/svg+xml;charset=utf-8,${encodeURIComponent(fillPaletteTokens(svg, palette))}`
