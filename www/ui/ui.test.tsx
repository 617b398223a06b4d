/*
 * Tests the parts of the controls that work without a browser: class merging, click swallowing,
 * key layers, popover placing, option reading, date display and long presses. Where code needs a
 * window, a bare EventTarget takes its place, and time is moved by hand through fake timers. The
 * hooks around each test set up those timers and take both away again, so no test inherits them.
 */
import { renderToString } from 'react-dom/server'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { translator } from '../shell/i18n/translator'
import { listenForKeys } from '../shell/keys'
import { mergeClassNames } from './class-names'
import { DateField } from './date-field'
import { createLongPressRecognizer } from './long-press'
import { collectOptions, createTypeAhead, nextEnabled } from './options'
import { placePopover } from './popover-place'
import { swallowNextClick } from './swallow-click'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

test('a later class wins over an earlier one of the same kind, also with our own sizes', () => {
  // The plain height and the one for touch are replaced separately: h-14 beats h-10, touch:h-12
  // beats touch:h-touch, and a name mapped to false is left out.
  expect(mergeClassNames('h-10 touch:h-touch', { 'h-14': true, hidden: false }, ['touch:h-12'])).toBe(
    'h-14 touch:h-12',
  )
})

test('the click of a press that closes something is swallowed, and never that of the next press', () => {
  const page = new EventTarget()
  vi.stubGlobal('window', page)
  // dispatchEvent returns false when a listener prevented the default, so false means that the
  // click was swallowed.
  const counts = () => page.dispatchEvent(new Event('click', { cancelable: true }))
  const press = () => page.dispatchEvent(new Event('pointerdown'))
  // Called from within a press, as in use: the listeners it adds must not be set off by that same
  // pointerdown.
  page.addEventListener('pointerdown', swallowNextClick, { once: true })
  press()
  // One click is swallowed and the second gets through.
  expect([counts(), counts()]).toEqual([false, true])
  page.addEventListener('pointerdown', swallowNextClick, { once: true })
  press()
  // What was pressed is gone, and the browser makes no click of it.
  press()
  expect(counts()).toBe(true)
})

test('keys reach what lies on top, and nothing below what covers it', () => {
  const page = new EventTarget()
  vi.stubGlobal('window', page)
  const heard: string[] = []
  // Each listener notes what it hears and returns whether it uses the key, which decides if the
  // key goes further down.
  const listen = (name: string, uses: string[], level: number, covers = false) =>
    listenForKeys(
      ({ key }) => {
        heard.push(`${name} ${key}`)
        return uses.includes(key)
      },
      { level, covers },
    )
  const press = (key: string) => {
    heard.length = 0
    const event = Object.assign(new Event('keydown', { cancelable: true }), { key })
    page.dispatchEvent(event)
    return [heard.join(', '), event.defaultPrevented]
  }
  const closeDialog = listen('dialog', ['Escape'], 300, true)
  listen('page', ['Enter'], 0)
  const closeList = listen('list', ['Escape'], 310)
  // The list is at 310, above the dialog at 300, and uses Escape, so the dialog doesn't hear it.
  expect(press('Escape')).toEqual(['list Escape', true])
  // Neither uses Enter, but the dialog covers what is below: the page hears nothing, and the
  // browser keeps its default.
  expect(press('Enter')).toEqual(['list Enter, dialog Enter', false])
  closeList()
  expect(press('Escape')).toEqual(['dialog Escape', true])
  closeDialog()
  // With the dialog gone, the page at level 0 is reached again.
  expect(press('Enter')).toEqual(['page Enter', true])
})

const view = { width: 1280, height: 800 }

test.each([
  // 112 px below, 632 above: the list opens above.
  [{ left: 100, top: 640, bottom: 680, width: 200 }, 250, { above: true, top: 636, maxHeight: 560 }],
  // A short one stays below although there is more room above.
  [{ left: 100, top: 640, bottom: 680, width: 200 }, 60, { above: false, top: 684, maxHeight: 160 }],
  [{ left: 1200, top: 10, bottom: 50, width: 200 }, 60, { left: 1072, top: 54 }],
])('a popover at %o with %i px of content', (anchor, content, place) =>
  expect(placePopover(anchor, view, { width: 0, height: content })).toMatchObject(place),
)

test('a list that is wider than its control stays on the screen', () => {
  const anchor = { left: 900, top: 10, bottom: 50, width: 360 }
  // From 900 a list of 450 would end at 1350. It is moved left to end at 1272, 8 short of the
  // edge: 1272 - 450 = 822.
  expect(placePopover(anchor, view, { width: 450, height: 60 }).left).toBe(822)
})

test('a select reads its option elements, through fragments and rich labels', () => {
  const options = collectOptions([
    <option key="a" value={1}>
      One <b>piece</b>
    </option>,
    <>
      <option disabled>Two</option>
      <p>no option</p>
      <option>Three</option>
    </>,
  ])
  // Values come out as strings, an option without a value takes its text, and the paragraph is
  // skipped.
  expect(options.map(({ value, text, disabled }) => [value, text, disabled])).toEqual([
    ['1', 'One piece', false],
    ['Two', 'Two', true],
    ['Three', 'Three', false],
  ])
  // Position 1 is disabled: from 0 the next is 2, and both ends wrap around.
  expect([nextEnabled(options, 0, 1), nextEnabled(options, 2, 1), nextEnabled(options, 0, -1)]).toEqual([
    2, 0, 2,
  ])
  const search = createTypeAhead()
  // T skips the disabled Two and finds Three. With w after 500 ms the search is for Tw, which only
  // Two would match. After 800 ms more, o starts afresh and finds One.
  expect([search(options, 'T', 0), search(options, 'w', 500), search(options, 'o', 1300)]).toEqual([2, -1, 0])
})

test('a date is typed the way it is read', async () => {
  await translator.changeLanguage('en')
  expect(renderToString(<DateField value="2027-01-02" />)).toContain('02/01/2027')
})

test('a press held in place is a long one, and its click is none', () => {
  const onLong = vi.fn()
  const { handlers, consumeClick } = createLongPressRecognizer(onLong)
  // Returns how often the long press fired, then two tries to consume the click: it can be
  // consumed only once.
  const hold = (movedTo: number, ms: number) => {
    onLong.mockClear()
    handlers.onPointerDown({ clientX: 0, clientY: 0 })
    handlers.onPointerMove({ clientX: movedTo, clientY: 0 })
    vi.advanceTimersByTime(ms)
    handlers.onPointerUp()
    return [onLong.mock.calls.length, consumeClick(), consumeClick()]
  }
  // Moving by 8 still counts as held, by 11 no longer, and 499 ms is too short.
  expect(hold(8, 500)).toEqual([1, true, false])
  expect(hold(11, 500)).toEqual([0, false, false])
  expect(hold(0, 499)).toEqual([0, false, false])
  // A handler that returns false declines the press, so its click stays an ordinary one.
  onLong.mockReturnValue(false)
  expect(hold(0, 500)).toEqual([1, false, false])
})
