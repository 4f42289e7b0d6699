import { defineConfig } from 'vitest/config'

export default defineConfig({
  test: {
    include: ['{app,devshell,sandbox,scripts,tests}/**/*.test.ts'],
    // Whole clients are started, also on slow machines.
    testTimeout: 120_000,
    hookTimeout: 120_000,
    expect: { poll: { timeout: 60_000 } },
  },
})
