import { type RefObject, useLayoutEffect } from 'react'

/** What chips give up, one after the other: some of their room, then their icons. */
const ECONOMIES = ['data-dense', 'data-bare']

/** Keeps a bar of chips as low as it can be: the articles have the room that it leaves. */
export function useFewestLines(bar: RefObject<HTMLElement | null>, wraps: boolean) {
  useLayoutEffect(() => {
    const element = bar.current!
    const economise = (count: number) => {
      for (const [at, economy] of ECONOMIES.entries()) element.toggleAttribute(economy, at < count)
      return element.offsetHeight
    }
    // Trying them out on a bar that scrolls would take the last chips away from under the finger.
    if (!wraps) return void economise(0)
    const choose = () => {
      const heights = [0, 1, 2].map(economise)
      economise(heights.indexOf(Math.min(...heights)))
    }
    choose()
    const size = new ResizeObserver(choose)
    const content = new MutationObserver(choose)
    size.observe(element)
    content.observe(element, { childList: true, subtree: true, characterData: true })
    return () => {
      size.disconnect()
      content.disconnect()
    }
  }, [bar, wraps])
}
