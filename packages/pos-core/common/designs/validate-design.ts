/*
 * Turns an unknown value into a complete design, or into a list of everything that is wrong with
 * it. The main function reads the fields of the design one after another and hands the layers to
 * their own readers, which write into the same list of errors. Small readers answer null for a bad
 * value, and the caller adds the message. A result is built from known fields alone, with defaults
 * filled in, and is given out only if the list stayed empty.
 */
import { type Fields, isRecord } from '../fields'
import { checkSvg } from './check-svg'

/**
 * The type, the check and the error text all follow from this list, so a new slot is added here.
 */
export const DESIGN_SLOTS = ['login'] as const
export type DesignSlot = (typeof DESIGN_SLOTS)[number]

/**
 * The checks and most of their messages take their numbers from here, so that the two can't drift
 * apart. Both sizes count: a layer may have 1,500,000 bytes, but three such layers exceed the
 * total.
 */
const DESIGN_LIMITS = {
  layers: 24,
  layerSvgBytes: 1_500_000,
  totalBytes: 4_000_000,
  nameChars: 80,
  depth: 600,
  tiltDeg: 25,
  rotateDeg: 180,
  floatAmp: 30,
  floatPeriodMin: 3,
  floatPeriodMax: 60,
  perspectiveMin: 300,
  perspectiveMax: 5000,
}

/** An illustration as flat drawings placed in depth; positions and widths in percent of the scene. */
export interface Design {
  id: string
  slot: DesignSlot
  /**
   * A whole number from 1 on, with no default.
   */
  revision: number
  name: string
  /**
   * Both sides are above 0 and at most 100; 4 to 5 if the design doesn't say.
   */
  aspect: [width: number, height: number]
  /**
   * Null for a design without a background. Colours may be tokens such as {{accent}}, which are
   * passed on unresolved.
   */
  background: { from: string; to: string; angle: number } | null
  perspective: number
  tilt: { x: number; y: number }
  zoom: number
  layers: DesignLayer[]
}

export interface DesignLayer {
  id: string
  svg: string
  /**
   * From -50 to 150, so a layer may lie partly or wholly outside the scene.
   */
  x: number
  y: number
  w: number
  depth: number
  rotate: number
  opacity: number
  shadow: number
  /** Slowly up and down: so many px, in so many seconds, begun at this part of the way. */
  float: { amp: number; period: number; phase: number } | null
}

/**
 * First and last character are a letter or digit, with up to 46 in between that may be hyphens: 48
 * in all, and a single character will do.
 */
const ID = /^[a-z\d]([a-z\d-]{0,46}[a-z\d])?$/
const COLOUR =
  /^(#([\da-fA-F]{3}){1,2}|\{\{(accent|accent-soft|accent-deep|ink|paper|muted)\}\}|transparent)$/

const isId = (value: unknown): value is string => typeof value === 'string' && ID.test(value)
const isColour = (value: unknown): value is string => typeof value === 'string' && COLOUR.test(value)

/** Null for what is no number in the range; an absent one may have a default. */
function rangedNumber(value: unknown, min: number, max: number, absent?: number): number | null {
  // Only undefined gets the default; null is a wrong value, like a text.
  if (value === undefined && absent !== undefined) return absent
  // NaN fails both comparisons and comes out as null.
  return typeof value === 'number' && value >= min && value <= max ? value : null
}

/** The size of a text in UTF-8. */
export function utf8Length(text: string): number {
  let bytes = 0
  for (let at = 0; at < text.length; at++) {
    const unit = text.charCodeAt(at)
    if (unit < 0x80) bytes += 1
    else if (unit < 0x800) bytes += 2
    else if (unit >= 0xd800 && unit < 0xdc00) {
      // A high surrogate and the unit after it are one character of 4 bytes, so the second unit is
      // skipped, or it would be counted again with 3.
      bytes += 4
      at++
    } else bytes += 3
  }
  return bytes
}

/**
 * Reads a design that came from elsewhere. Both halves of the till use these rules, so that what one accepts the
 * other draws. The errors are read by whoever publishes designs.
 */
export function validateDesign(
  value: unknown,
): { ok: true; design: Design } | { ok: false; errors: string[] } {
  // Without an object there are no fields to read. From here on errors are collected, so that the
  // publisher sees them together.
  if (!isRecord(value)) return { ok: false, errors: ['le design doit être un objet JSON'] }
  const errors: string[] = []
  /** What was read, or a complaint in its place. */
  const need = <T>(read: T | null, error: string): T => {
    // The cast hides a null from the type. That holds because each null leaves an error behind,
    // and with an error no design is returned.
    if (read === null) errors.push(error)
    return read as T
  }
  const { perspectiveMin, perspectiveMax, nameChars } = DESIGN_LIMITS

  const id = need(isId(value.id) ? value.id : null, 'id : lettres minuscules, chiffres et tirets (1–48)')
  const slot = need(
    DESIGN_SLOTS.find((known) => known === value.slot) ?? null,
    `slot : ${DESIGN_SLOTS.join(', ')}`,
  )
  const revision = need(readRevision(value.revision), 'revision : entier ≥ 1')
  const name = need(readName(value.name), `name : 1–${nameChars} caractères`)
  const aspect = need(readAspect(value.aspect), 'aspect : [largeur, hauteur] positifs')
  // Null is a valid background, so a wrong one comes back as undefined and can't go through need.
  const background = readBackground(value.background)
  if (background === undefined) errors.push('background : { from, to } en couleur #hex ou jeton, angle 0–360')
  const perspective = need(
    rangedNumber(value.perspective, perspectiveMin, perspectiveMax, 1400),
    `perspective : ${perspectiveMin}–${perspectiveMax}`,
  )
  // A missing tilt and a null one both become an empty object, whose axes default to 0.
  const tilt = need(
    readTilt(value.tilt ?? {}),
    `tilt : x et y entre −${DESIGN_LIMITS.tiltDeg} et ${DESIGN_LIMITS.tiltDeg} degrés`,
  )
  const zoom = need(rangedNumber(value.zoom, 0.3, 1.5, 1), 'zoom : 0,3–1,5')
  const layers = readLayers(value.layers, errors)

  // Has to stand before the design is put together: up to here the values may still be null in
  // spite of their types.
  if (errors.length > 0) return { ok: false, errors }
  return {
    ok: true,
    design: {
      id,
      slot,
      revision,
      name,
      aspect,
      background: background ?? null,
      perspective,
      tilt,
      zoom,
      layers,
    },
  }
}

/**
 * Nothing is converted, so the text "1" is refused.
 */
const readRevision = (value: unknown) =>
  Number.isInteger(value) && (value as number) >= 1 ? (value as number) : null

/**
 * The limit applies to the text as sent, spaces included. What is blank after trimming becomes
 * null and is refused as well.
 */
const readName = (value: unknown) =>
  typeof value === 'string' && value.length <= DESIGN_LIMITS.nameChars ? value.trim() || null : null

function readAspect(value: unknown = [4, 5]): [number, number] | null {
  if (!Array.isArray(value) || value.length !== 2) return null
  // The range lets 0 through; the test for truth below turns it down together with null, since a
  // side of 0 gives no shape.
  const [width, height] = value.map((side) => rangedNumber(side, 0, 100))
  return width && height ? [width, height] : null
}

/** Undefined when it is wrong. */
function readBackground(value: unknown): Design['background'] | undefined {
  if (value === undefined || value === null) return null
  if (!isRecord(value) || !isColour(value.from) || !isColour(value.to)) return undefined
  const angle = rangedNumber(value.angle, 0, 360, 180)
  return angle === null ? undefined : { from: value.from, to: value.to, angle }
}

/**
 * One axis is enough, the other is then 0; one bad axis spoils the tilt.
 */
function readTilt(value: unknown): Design['tilt'] | null {
  if (!isRecord(value)) return null
  const { tiltDeg } = DESIGN_LIMITS
  const x = rangedNumber(value.x, -tiltDeg, tiltDeg, 0)
  const y = rangedNumber(value.y, -tiltDeg, tiltDeg, 0)
  return x === null || y === null ? null : { x, y }
}

const thousands = (bytes: number) => Math.round(bytes / 1000)

/**
 * Reads the list and weighs it as a whole. An empty or overlong list stops here, before its
 * entries cost any time.
 */
function readLayers(value: unknown, errors: string[]): DesignLayer[] {
  if (!Array.isArray(value) || value.length < 1 || value.length > DESIGN_LIMITS.layers) {
    errors.push(`layers : 1–${DESIGN_LIMITS.layers} couches`)
    return []
  }
  // Shared by the layers of one design, so that an id is compared with those before it, and the
  // later of two equal ones gets the error.
  const ids = new Set<string>()
  let total = 0
  const layers = value.map((entry, at) => {
    const place = `layers[${at}]`
    if (!isRecord(entry)) {
      errors.push(`${place} : objet attendu`)
      // Holds the place until the filter below; the error has already sunk the design.
      return null
    }
    total += typeof entry.svg === 'string' ? utf8Length(entry.svg) : 0
    return readLayer(entry, place, ids, errors)
  })
  if (total > DESIGN_LIMITS.totalBytes)
    errors.push(
      `design trop lourd (${thousands(total)} Ko, maximum ${thousands(DESIGN_LIMITS.totalBytes)} Ko)`,
    )
  return layers.filter((layer) => layer !== null)
}

/**
 * Adds a message for each thing wrong with one layer and goes on reading, so a layer can give
 * several. The id is noted in the shared set only when it is well formed and new.
 */
function readLayer(layer: Fields, place: string, ids: Set<string>, errors: string[]): DesignLayer {
  const { depth: deepest, rotateDeg, layerSvgBytes } = DESIGN_LIMITS
  const { id } = layer
  if (!isId(id)) errors.push(`${place}.id : lettres minuscules, chiffres et tirets`)
  else if (ids.has(id)) errors.push(`${place}.id : « ${id} » en double`)
  else ids.add(id)

  // A missing or wrong svg is read as an empty text, which checkSvg reports as incomplete.
  const svg = typeof layer.svg === 'string' ? layer.svg : ''
  const bytes = utf8Length(svg)
  if (bytes > layerSvgBytes) errors.push(`${place}.svg : trop lourd (${thousands(bytes)} Ko)`)
  for (const finding of checkSvg(svg)) errors.push(`${place}.svg : ${finding}`)

  // Position and width have no defaults, and the three share one message.
  const x = rangedNumber(layer.x, -50, 150)
  const y = rangedNumber(layer.y, -50, 150)
  const w = rangedNumber(layer.w, 0.5, 200)
  if (x === null || y === null || w === null)
    errors.push(`${place} : x et y entre −50 et 150, w entre 0,5 et 200 (%)`)

  const depth = rangedNumber(layer.depth, -deepest, deepest, 0)
  if (depth === null) errors.push(`${place}.depth : −${deepest}–${deepest}`)
  const rotate = rangedNumber(layer.rotate, -rotateDeg, rotateDeg, 0)
  if (rotate === null) errors.push(`${place}.rotate : −${rotateDeg}–${rotateDeg}`)
  const opacity = rangedNumber(layer.opacity, 0, 1, 1)
  if (opacity === null) errors.push(`${place}.opacity : 0–1`)
  const shadow = rangedNumber(layer.shadow, 0, 1, 0)
  if (shadow === null) errors.push(`${place}.shadow : 0–1`)
  const float = readFloat(layer.float, place, errors)

  // With an error the design is refused, and none of this is used.
  return {
    id: String(id),
    svg,
    x: x!,
    y: y!,
    w: w!,
    depth: depth!,
    rotate: rotate!,
    opacity: opacity!,
    shadow: shadow!,
    float,
  }
}

/**
 * No float means that the layer stands still. If there is one, amp and period are required and
 * phase starts at 0; any mistake gives one error for the whole.
 */
function readFloat(value: unknown, place: string, errors: string[]): DesignLayer['float'] {
  if (value === undefined || value === null) return null
  const { floatAmp, floatPeriodMin, floatPeriodMax } = DESIGN_LIMITS
  // What is no object is treated as one without fields, so the missing amp leads to the same
  // error.
  const fields = isRecord(value) ? value : {}
  const amp = rangedNumber(fields.amp, 0, floatAmp)
  const period = rangedNumber(fields.period, floatPeriodMin, floatPeriodMax)
  const phase = rangedNumber(fields.phase, 0, 1, 0)
  if (amp !== null && period !== null && phase !== null) return { amp, period, phase }
  errors.push(`${place}.float : amp 0–${floatAmp}, period ${floatPeriodMin}–${floatPeriodMax} s, phase 0–1`)
  return null
}
