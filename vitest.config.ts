import { defineConfig } from 'vitest/config'

export default defineConfig({
  test: {
    include: ['{backend,packages,www,tools,tests}/**/*.test.{ts,tsx}'],
    globalSetup: 'tools/test-setup.ts',
    setupFiles: 'tools/test-patience.ts',
    // A browser on a busy machine takes its time.
    testTimeout: 180_000,
    hookTimeout: 180_000,
    expect: { poll: { timeout: 15_000 } },
  },
})
