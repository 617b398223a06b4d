/*
 * Translates a look into CSS variables, inline styles, an attribute and classes on the root
 * element and the body. Each call writes all of them, so a new look leaves nothing of the previous
 * one behind.
 */
import { contrastHsl, hexToHsl } from '../format/colour'
import {
  type Appearance,
  FONT_FAMILIES,
  FONT_SCALES,
  PRODUCT_IMAGE_SIZES,
  RADIUS_OPTIONS,
} from './appearance-options'

/** Writes the look into the page. */
export function applyAppearance(appearance: Partial<Appearance>) {
  const { documentElement: root, body } = document
  const { primaryColor = '', accentTextColor, productImageSize } = appearance
  const accent = hexToHsl(primaryColor)
  root.style.setProperty('--primary', accent)
  root.style.setProperty('--ring', accent)
  // Without a text colour of its own, or with "auto", the contrast is worked out from the accent.
  root.style.setProperty(
    '--primary-foreground',
    accentTextColor && accentTextColor !== 'auto' ? hexToHsl(accentTextColor) : contrastHsl(primaryColor),
  )
  // The name may be absent or come from an old or mistyped setting; the lookup then gives
  // undefined and the medium radius is used. The sizes and the font below fall back in the same
  // way.
  root.style.setProperty('--radius', `${RADIUS_OPTIONS[appearance.radius!] ?? RADIUS_OPTIONS.medium}rem`)
  const fontSize = FONT_SCALES[appearance.fontScale!] ?? FONT_SCALES.normal
  root.style.fontSize = `${fontSize}px`
  // Set for more than 16 pixels, so for "large" (18) and "xlarge" (20).
  root.toggleAttribute('data-large-type', fontSize > FONT_SCALES.normal)
  body.style.fontFamily = FONT_FAMILIES[appearance.fontFamily!] ?? FONT_FAMILIES.system
  root.style.setProperty(
    '--pos-tile-img-h',
    `${PRODUCT_IMAGE_SIZES[productImageSize!] ?? PRODUCT_IMAGE_SIZES.small}px`,
  )
  // The second argument makes `toggle` set or remove by the condition, so repeated calls don't
  // flip the class.
  root.classList.toggle('dark', appearance.mode === 'dark')
  body.classList.toggle('liquid-glass', appearance.surface === 'glass')
}
