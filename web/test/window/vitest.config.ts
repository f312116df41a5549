import { defineConfig } from 'vitest/config'
import page from '../../vite.config.ts'

export default defineConfig({
  // Tests build graphs with the page's own rules.
  resolve: page.resolve,
  test: {
    root: import.meta.dirname,
    include: ['*.test.ts'],
    globalSetup: 'input-method.ts',
    testTimeout: 120_000,
    // Longer than the window may take to open: a program that is left running would take all further windows.
    hookTimeout: 120_000,
    expect: { poll: { timeout: 30_000, interval: 200 } },
    // On a busy machine a double click comes too slowly.
    retry: 2,
  },
})
