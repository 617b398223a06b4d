import { vi } from 'vitest'

// As long as the polls in vitest.config.ts, which don't cover it.
const PATIENCE_MS = 15_000

const { waitFor } = vi
const waitLonger: typeof waitFor = (until, options) =>
  waitFor(until, typeof options === 'number' ? options : { timeout: PATIENCE_MS, ...options })

// Files that share their modules come by here more than once.
if (waitFor.name !== waitLonger.name) vi.waitFor = waitLonger
