/**
 * Milliseconds since a moment that somebody noted: how long ago, and whether it is due again. What is dated after now was
 * noted by a clock that was ahead. Nobody knows how long ago that is, so whatever waits for its age waits no longer.
 */
export const ageMs = (at: number, now: number): number => (at > now ? Number.POSITIVE_INFINITY : now - at)

/** What is left of a pause that lasts `longestMs` at most, and until then. */
export const msLeft = (until: number, longestMs: number, now: number): number =>
  Math.max(0, longestMs - ageMs(until - longestMs, now))
