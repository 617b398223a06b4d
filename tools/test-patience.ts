import { vi } from 'vitest'

// As long as the polls in vitest.config.ts, which don't cover it.
const PATIENCE_MS = 15_000

const { waitFor } = vi
vi.waitFor = (until, options) =>
  waitFor(until, typeof options === 'number' ? options : { timeout: PATIENCE_MS, ...options })
