import { defineConfig } from 'vitest/config'

export default defineConfig({
  test: {
    root: import.meta.dirname,
    include: ['*.test.ts'],
    globalSetup: 'input-method.ts',
    testTimeout: 120_000,
    hookTimeout: 60_000,
    // On a busy machine a double click comes too slowly.
    retry: 2,
  },
})
