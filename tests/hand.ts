import type { Locator, Page } from 'playwright-core'

interface Point {
  x: number
  y: number
}

/**
 * Fingers on a touch screen, each for itself: several may be down at once. They keep their pace on a busy machine: what
 * they do bears the time at which a hand would have done it.
 */
export async function handOn(page: Page) {
  const screen = await page.context().newCDPSession(page)
  const down = new Map<number, Point>()
  const send = (type: 'touchStart' | 'touchMove' | 'touchEnd', id: number, time = Date.now()) =>
    screen.send('Input.dispatchTouchEvent', {
      type,
      touchPoints: [{ id, ...down.get(id)! }],
      timestamp: time / 1000,
    })

  async function press(finger: number, at: Locator | Point, time?: number) {
    down.set(finger, 'x' in at ? at : await middleOf(at))
    await send('touchStart', finger, time)
  }
  async function slide(finger: number, to: Point) {
    down.set(finger, to)
    await send('touchMove', finger)
  }
  const lift = (finger: number, time?: number) => send('touchEnd', finger, time)

  /** Taps the same place, whatever has come to lie there meanwhile. */
  async function tap(at: Locator | Point, { finger = 1, times = 1, everyMs = 100, holdMs = 20 } = {}) {
    const point = 'x' in at ? at : await middleOf(at)
    const began = Date.now()
    for (let tap = 0; tap < times; tap++) {
      if (tap) await page.waitForTimeout(everyMs - holdMs)
      await press(finger, point, began + tap * everyMs)
      await page.waitForTimeout(holdMs)
      await lift(finger, began + tap * everyMs + holdMs)
    }
  }
  return { press, slide, lift, tap }
}

/** Somebody goes on typing or tapping, however busy this machine is, until the answered function is called. */
export async function keepWorking(page: Page, at: 'keydown' | 'pointerup') {
  const work = await page.evaluate(
    (name) =>
      Number(
        setInterval(
          () => dispatchEvent(name === 'keydown' ? new KeyboardEvent(name, { key: 'a' }) : new Event(name)),
          50,
        ),
      ),
    at,
  )
  await page.waitForTimeout(100)
  return () => page.evaluate((work) => clearInterval(work), work)
}

export async function middleOf(target: Locator): Promise<Point> {
  await target.scrollIntoViewIfNeeded()
  const box = await target.boundingBox()
  if (!box) throw new Error('not on the screen')
  return { x: box.x + box.width / 2, y: box.y + box.height / 2 }
}
