import { join } from 'node:path'
import { defineConfig } from 'vitest/config'
import page from '../../vite.config.ts'

/** Fewer than five clean runs in a row on a busy machine lie behind them. */
const unsteady = [
  'controls.test.ts',
  'edits.test.ts',
  'look-back.test.ts',
  'masks.test.ts',
  'picture-work.test.ts',
  'retouch.test.ts',
  'shared-library.test.ts',
  'undo.test.ts',
]

export default defineConfig({
  // Tests build graphs with the page's own rules.
  resolve: page.resolve,
  cacheDir: join(import.meta.dirname, '../../node_modules/.vite'),
  test: {
    root: import.meta.dirname,
    globalSetup: 'built-pages.ts',
    testTimeout: 120_000,
    hookTimeout: 120_000,
    expect: { poll: { timeout: 30_000 } },
    // Side by side the browsers would take each other's frames.
    fileParallelism: false,
    projects: [
      { extends: true, test: { name: 'steady', include: ['*.test.ts'], exclude: unsteady } },
      { extends: true, test: { name: 'unsteady', include: unsteady, retry: 2 } },
    ],
  },
})
