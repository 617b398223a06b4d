/*
 * Checks the built-in design against the shared validator, then the palette, the layer styles and
 * the conditions for movement by their exact results. The style cases change one field or two of
 * the first login layer, so the other values come from the real design. The expected strings pin
 * rounding and number of decimals too.
 */
import { validateDesign } from '@zoltpos/pos-core/designs/validate-design'
import { expect, test } from 'vitest'
import { BUILTIN_DESIGNS } from './login-comptoir'
import { shouldAnimateDesign } from './motion'
import { designPalette, fillPaletteTokens } from './palette'
import { designLayerStyle } from './styles'
import { designFor } from './use-design'

const { login } = BUILTIN_DESIGNS
const layer = login.layers[0]!

test("the till's own design keeps the rules that a published one must keep", () =>
  expect(validateDesign(login)).toEqual({ ok: true, design: login }))

// White in dark mode goes 72% of the way to the night colour: 255 - 227 * 0.72 is 91.56, so red
// becomes 5c. Text that is no colour falls back to orange.
test.each([
  ['#fff', 'dark', { accent: '#ffffff', 'accent-soft': '#5c5958', paper: '#1c1917', ink: '#f5f5f4' }],
  ['no colour', 'light', { accent: '#f97316', 'accent-soft': '#fee6d5', 'accent-deep': '#b35310' }],
] as const)('the palette of %s in %s mode', (colour, mode, palette) =>
  expect(designPalette(colour, mode)).toMatchObject(palette),
)

test('each token gets its own colour', () =>
  expect(fillPaletteTokens('{{accent-soft}} {{accent}} {{other}}', designPalette('#000', 'light'))).toBe(
    '#d1d1d1 #000000 {{other}}',
  ))

// With a perspective of 1500, depth 600 gives (1500 - 600) / 1500 = 0.6. Phase 0.5 of 11 seconds
// gives a delay of -5.50s.
test.each([
  [{ depth: 600 }, { transform: 'translateZ(600px) scale(0.6000) rotate(0deg)' }],
  [{ depth: -320, rotate: -8 }, { transform: 'translateZ(-320px) scale(1.2133) rotate(-8deg)' }],
  [{ depth: 0, shadow: 0.5 }, { filter: 'drop-shadow(0 11px 15px rgba(28,25,23,0.23))' }],
  [
    { float: { amp: 6, period: 11, phase: 0.5 } },
    { '--rd-amp': '6px', animation: 'zoltdesign-float 11s ease-in-out -5.50s infinite' },
  ],
])('a layer with %o', (change, style) =>
  expect(designLayerStyle({ ...layer, ...change }, login, true)).toMatchObject(style),
)

test('nothing floats on a weak device, for who asked for less motion, or when the shop wants it still', () => {
  const all = { setting: 'animated', eco: false, reduced: false, gpu: true }
  const still = [{ setting: 'static' }, { eco: true }, { reduced: true }, { gpu: false }]
  // The empty change is the control: it shows that each false comes from its one altered field.
  expect([{}, ...still].map((change) => shouldAnimateDesign({ ...all, ...change }))).toEqual([
    true,
    false,
    false,
    false,
    false,
  ])
  const float = { amp: 6, period: 11, phase: 0 }
  expect(designLayerStyle({ ...layer, float }, login, false)).not.toHaveProperty('animation')
})

test('a design that is not sound is not drawn', () =>
  expect([designFor('login', { ...login, zoom: 9 }), designFor('login', null)]).toEqual([null, null]))
