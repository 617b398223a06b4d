import { defineConfig } from 'vitest/config'

export default defineConfig({
  test: {
    include: ['{backend,packages,www,tools,tests}/**/*.test.{ts,tsx}'],
    globalSetup: 'tools/test-setup.ts',
    testTimeout: 20_000,
    hookTimeout: 60_000,
  },
})
