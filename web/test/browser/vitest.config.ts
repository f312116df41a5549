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
    globalSetup: 'built-pages.ts',
    testTimeout: 120_000,
    hookTimeout: 120_000,
    expect: { poll: { timeout: 30_000 } },
    // Side by side the browsers would take each other's frames.
    fileParallelism: false,
  },
})
