/*
 * Builds the login picture from SVG strings that are put together once, when the module loads.
 * Small helpers write rectangles, paths and grids whose colours are `{{token}}` placeholders, to
 * be filled from a palette at drawing time. Each drawing has its own coordinate system, and within
 * it later shapes cover earlier ones. The layer list then places the drawings in the scene by
 * position, width, depth, rotation and shadow, and lets some of them float.
 */
import type { Design, DesignLayer, DesignSlot } from '@zoltpos/pos-core/designs/validate-design'

/**
 * Has a viewBox but no size: the layer sets a width in percent, and the height follows from the
 * viewBox ratio.
 */
const svgDocument = (width: number, height: number, content: string) =>
  `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${width} ${height}">${content}</svg>`

/**
 * These names must match those that `fillPaletteTokens` looks for; another name would stay in the
 * SVG as literal braces and give no valid colour.
 */
type Token = 'accent' | 'accent-soft' | 'accent-deep' | 'ink' | 'paper' | 'muted'

const fill = (token: Token) => `fill="{{${token}}}"`
const stroke = (token: Token, width: number) =>
  `fill="none" stroke="{{${token}}}" stroke-width="${width}" stroke-linecap="round"`
const box = (x: number, y: number, width: number, height: number, radius: number, token: Token) =>
  `<rect x="${x}" y="${y}" width="${width}" height="${height}" rx="${radius}" ${fill(token)}/>`
/**
 * `points` starts right after the M, so further bare pairs are straight lines; H, V, L and Q may
 * follow, and Z closes the outline.
 */
const shape = (points: string, token: Token) => `<path d="M${points}Z" ${fill(token)}/>`

/** Cells of a grid, row by row, counted from 0. */
const grid = (rows: number, columns: number, cell: (row: number, column: number) => string) =>
  Array.from({ length: rows * columns }, (_, at) => cell(Math.floor(at / columns), at % columns)).join('')

/**
 * The arc runs from the top (100, 18) to the right (182, 100), a quarter of the circle of radius
 * 82 beneath it. Half the stroke lies outside: 82 + 14 = 96 stays within the 100 available.
 */
const ring = svgDocument(
  200,
  200,
  `<circle cx="100" cy="100" r="82" ${stroke('accent-soft', 28)}/>
  <path d="M100 18a82 82 0 0 1 82 82" ${stroke('accent', 28)}/>
  <circle cx="100" cy="100" r="50" ${stroke('accent-soft', 4)}/>`,
)

/**
 * The three faces share their edges at y = 38 and x = 354; moving one of these numbers alone opens
 * a gap.
 */
const counter = svgDocument(
  400,
  120,
  shape('0 38 42 6H396L354 38', 'accent-soft') +
    shape('0 38H354V116H8Q0 116 0 108', 'accent') +
    shape('354 38 396 6V80L354 116', 'accent-deep') +
    `<path d="M14 54H340" ${stroke('accent-deep', 2)} opacity=".35"/>`,
)

/**
 * The tiles at (0,0), (1,2) and (2,1) get the accent, as their row and column add up to 0 or 3.
 * The last column ends at 138 + 46 = 184, ahead of the side panel at 198.
 */
const terminal = svgDocument(
  300,
  260,
  shape('128 186H172L180 236H120', 'muted') +
    box(84, 232, 132, 16, 8, 'ink') +
    box(8, 6, 284, 188, 18, 'ink') +
    box(18, 16, 264, 168, 10, 'paper') +
    grid(3, 3, (row, column) =>
      box(30 + column * 54, 28 + row * 50, 46, 42, 7, (row + column) % 3 === 0 ? 'accent' : 'accent-soft'),
    ) +
    box(198, 28, 72, 142, 8, 'accent-soft') +
    box(209, 42, 50, 6, 3, 'muted') +
    box(209, 58, 36, 6, 3, 'muted') +
    box(209, 74, 44, 6, 3, 'muted') +
    box(209, 134, 50, 24, 6, 'accent'),
)

/**
 * The three faces meet at (50, 57), and their light, plain and deep accents give the cube its
 * volume.
 */
const cube = svgDocument(
  100,
  112,
  shape('50 3 97 30 50 57 3 30', 'accent-soft') +
    shape('3 30 50 57V109L3 82', 'accent') +
    shape('97 30 50 57V109L97 82', 'accent-deep'),
)

/**
 * The last key starts at 17 + 2 * 31 = 79 and ends at 103, level with the right edge of the screen
 * above.
 */
const payTerminal = svgDocument(
  120,
  190,
  box(5, 3, 110, 184, 20, 'ink') +
    box(17, 16, 86, 60, 9, 'paper') +
    box(28, 32, 64, 9, 4, 'accent') +
    box(28, 51, 40, 7, 3, 'muted') +
    grid(4, 3, (row, column) =>
      box(17 + column * 31, 89 + row * 22, 24, 14, 5, row === 3 && column === 2 ? 'accent' : 'muted'),
    ),
)

/**
 * The torn edge runs leftwards from x = 152: six teeth of 24 make 144 and end at x = 8, where Z
 * closes the left side. Another paper width needs another number of teeth.
 */
const receipt = svgDocument(
  160,
  244,
  `<path d="M8 14q0-8 8-8H144q8 0 8 8V226${'l-12 12l-12-12'.repeat(6)}Z" ${fill('paper')} stroke="{{muted}}" stroke-width="1.5" stroke-linejoin="round"/>` +
    box(66, 22, 28, 28, 8, 'accent') +
    [58, 44, 66, 50]
      .map(
        (width, at) =>
          box(24, 68 + at * 17, width, 6, 3, 'muted') + box(114, 68 + at * 17, 22, 6, 3, 'muted'),
      )
      .join('') +
    `<path d="M24 144H136" ${stroke('muted', 1.5)}/>` +
    box(24, 156, 44, 20, 5, 'ink') +
    box(76, 156, 60, 20, 5, 'accent') +
    box(24, 196, 112, 9, 4, 'ink'),
)

/**
 * The accent area repeats the card's corner radius of 16 on the right, so it does not stick out of
 * the rounded corners.
 */
const card = svgDocument(
  220,
  140,
  box(1, 1, 218, 138, 16, 'accent-deep') +
    shape('116 1H203Q219 1 219 17V123Q219 139 203 139H166', 'accent') +
    box(20, 42, 36, 27, 6, 'paper') +
    ['M68 49a10 10 0 0 1 0 13', 'M76 44a18 18 0 0 1 0 23', 'M84 39a26 26 0 0 1 0 33']
      .map((wave) => `<path d="${wave}" ${stroke('paper', 3)}/>`)
      .join('') +
    grid(1, 4, (_row, group) => box(20 + group * 46, 98, 36, 9, 4, 'paper')),
)

/**
 * Both discs have their top at y = 3, but the lower one reaches 99 and the upper one 93, so the
 * rim shows at the bottom.
 */
const coin = svgDocument(
  100,
  100,
  `<circle cx="50" cy="51" r="48" ${fill('accent-deep')}/>
  <circle cx="50" cy="48" r="45" ${fill('accent')}/>
  <circle cx="50" cy="48" r="32" ${stroke('accent-soft', 4)}/>
  ${box(46, 33, 8, 30, 4, 'accent-soft')}`,
)

/**
 * x, y and w are percentages of the scene, depth is in pixels and rotate in degrees.
 */
type Place = [x: number, y: number, w: number, depth: number, rotate: number, shadow: number]

/**
 * The id is separate from the drawing because one drawing may serve several layers, as the coin
 * does, and the id is the React key. A null `float` passes through as null; otherwise it holds
 * pixels, seconds and a share of the period.
 */
const layer = (
  id: string,
  svg: string,
  [x, y, w, depth, rotate, shadow]: Place,
  float: [amp: number, period: number, phase: number] | null = null,
): DesignLayer => ({
  id,
  svg,
  x,
  y,
  w,
  depth,
  rotate,
  opacity: 1,
  shadow,
  float: float && { amp: float[0], period: float[1], phase: float[2] },
})

/** A counter with everything that stands on it. */
const LOGIN_COMPTOIR_DESIGN: Design = {
  id: 'login-comptoir',
  slot: 'login',
  revision: 1,
  name: 'Comptoir',
  aspect: [10, 9],
  background: null,
  perspective: 1500,
  tilt: { x: 9, y: -15 },
  zoom: 0.92,
  layers: [
    layer('ring', ring, [56, 0, 38, -320, 0, 0]),
    layer('counter', counter, [8, 70, 80, -120, 0, 0.35]),
    layer('terminal', terminal, [15, 20, 54, -20, 0, 0.55]),
    layer('cube', cube, [4, 12, 10, 60, 0, 0.5], [8, 14, 0.4]),
    layer('pay-terminal', payTerminal, [68, 44, 15, 110, 7, 0.7], [6, 11, 0]),
    layer('receipt', receipt, [63, 4, 21, 180, -8, 0.8], [9, 9, 0.2]),
    layer('card', card, [0, 56, 31, 240, -12, 0.9], [10, 12, 0.55]),
    layer('coin-a', coin, [40, 6, 9, 260, 0, 0.7], [12, 8, 0.7]),
    layer('coin-b', coin, [87, 78, 7, 200, 0, 0.6], [7, 10, 0.1]),
  ],
}

/** What a till shows until its back office publishes something else. */
export const BUILTIN_DESIGNS: Record<DesignSlot, Design> = { login: LOGIN_COMPTOIR_DESIGN }
