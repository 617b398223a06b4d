import { defineConfig } from 'vitest/config'

export default defineConfig({
  test: {
    setupFiles: 'tools/test-patience.ts',
    // A browser on a busy machine takes its time.
    testTimeout: 180_000,
    hookTimeout: 180_000,
    expect: { poll: { timeout: 15_000 } },
    // They run in the order of their names: the longest first.
    projects: [
      {
        extends: true,
        test: { name: 'counter', include: ['tests/**/*.test.ts'], globalSetup: 'tools/test-setup.ts' },
      },
      {
        extends: true,
        // No module there keeps anything in a global: they are loaded once for many files.
        test: { name: 'house', include: ['{backend,packages}/**/*.test.ts'], isolate: false },
      },
      { extends: true, test: { name: 'screens', include: ['{tools,www}/**/*.test.{ts,tsx}'] } },
    ],
  },
})
