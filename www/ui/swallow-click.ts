/**
 * What a press closes is gone when the finger lifts: the click would land on whatever lay below. It is caught,
 * unless a new press or a key comes first: that click is meant.
 */
export function swallowNextClick() {
  const stop = new AbortController()
  const options = { capture: true, signal: stop.signal }
  const swallow = (event: Event) => {
    event.preventDefault()
    event.stopImmediatePropagation()
    stop.abort()
  }
  window.addEventListener('click', swallow, options)
  // Not later: a busy page would swallow the next tap. The press that calls this is under way, and isn't heard any more.
  for (const next of ['pointerdown', 'keydown']) window.addEventListener(next, () => stop.abort(), options)
}
