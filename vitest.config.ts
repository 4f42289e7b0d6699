import { defineConfig } from 'vitest/config'

export default defineConfig({
  test: {
    include: ['{app,devshell,sandbox,scripts,tests}/**/*.test.ts'],
    testTimeout: 30_000,
    hookTimeout: 30_000,
    expect: { poll: { timeout: 10_000 } },
  },
})
