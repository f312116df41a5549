import { join } from 'node:path'
import react from '@vitejs/plugin-react'
import { defineConfig } from 'vitest/config'

export default defineConfig({
  base: './',
  plugins: [react()],
  // Data that the server reads too.
  resolve: {
    alias: {
      '@canvas': join(import.meta.dirname, '../src/canvas'),
      '@image': join(import.meta.dirname, '../src/image'),
      '@models': join(import.meta.dirname, '../src/models'),
      '@nodes': join(import.meta.dirname, '../src/nodes'),
    },
  },
  server: { host: '127.0.0.1', fs: { allow: ['.', '../src'] } },
  build: {
    // The program embeds one script and one style sheet.
    cssCodeSplit: false,
    modulePreload: false,
    assetsInlineLimit: 0,
    chunkSizeWarningLimit: 2000,
    rollupOptions: {
      output: { codeSplitting: false, assetFileNames: 'assets/index-[hash][extname]' },
    },
  },
  // A busy machine takes its time; what hangs is found all the same.
  test: { include: ['src/**/*.test.ts', 'src/**/*.test.tsx'], testTimeout: 60_000 },
})
