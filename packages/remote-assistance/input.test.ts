/*
 * Checks how a technician's events become pixels, buttons and scroll steps, and how browser key
 * names become those of the input layer.
 */
import { expect, test } from 'vitest'
import { normalizeInput, robotKey } from './input'

/**
 * The last pixel is 1919, 1079, so x: 1 gives 1920 and is clamped to 1919.
 */
const screen = { width: 1920, height: 1080 }

test.each([
  [
    { type: 'mouse_move', x: 0.5, y: 0.5 },
    { x: 960, y: 540 },
  ],
  [
    { type: 'mouse_move', x: 1, y: 1 },
    { x: 1919, y: 1079 },
  ],
  [
    { type: 'mouse_move', x: -0.2, y: '0.3' },
    { x: 0, y: 324 },
  ],
  [{ type: 'mouse_move', x: Number.NaN, y: 0 }, null],
  [{ type: 'mouse_down', button: 'back' }, { button: 'left' }],
  [{ type: 'mouse_up', button: 'middle' }, { button: 'middle' }],
  [
    { type: 'wheel', dx: 5000, dy: -2500.6 },
    { dx: 2000, dy: -2000 },
  ],
  [
    { type: 'wheel', dx: 'abc', dy: 2.5 },
    { dx: 0, dy: 3 },
  ],
  [{ type: 'key_down', key: 'k'.repeat(33) }, null],
  [{ type: 'run', command: 'calc' }, null],
  ['click', null],
])('a technician sends %j', (event, expected) => {
  const given = normalizeInput(event, screen)
  if (expected) expect(given).toMatchObject(expected)
  else expect(given).toBeNull()
})

test('keys by the names that a browser gives them', () => {
  // MetaRight loses its side and becomes 'command'; F13 lies past F12; 'constructor' must not be
  // found on the tables' prototype.
  const keys = ['MetaRight', 'A', ' ', 'F12', 'F13', 'ArrowUp', 'ShiftLeft', 'é', 'constructor', '']
  expect(keys.map(robotKey)).toEqual(['command', 'a', 'space', 'f12', null, 'up', 'shift', 'é', null, null])
})
