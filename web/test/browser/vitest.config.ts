import { join } from 'node:path'
import { defineConfig } from 'vitest/config'
import page from '../../vite.config.ts'

export default defineConfig({
  // Tests build graphs with the page's own rules.
  resolve: page.resolve,
  cacheDir: join(import.meta.dirname, '../../node_modules/.vite'),
  test: {
    root: import.meta.dirname,
    include: ['*.test.ts'],
    testTimeout: 60_000,
    hookTimeout: 60_000,
    // On a busy machine a browser can miss the moment that a test waits for.
    retry: 2,
    // Side by side the browsers would take each other's frames.
    fileParallelism: false,
  },
})
