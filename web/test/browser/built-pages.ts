import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { build, preview } from 'vite'
import type { TestProject } from 'vitest/node'

declare module 'vitest' {
  interface ProvidedContext {
    pages: string
  }
}

const root = join(import.meta.dirname, '../..')

/**
 * Serves the page, the controls, the older board and the work on pictures to all tests. They are built before, as a
 * browser loads hundreds of single modules for half a minute when the machine is busy.
 */
export default async function servePages({ provide }: TestProject): Promise<() => Promise<void>> {
  const outDir = mkdtempSync(join(tmpdir(), 'lumetra-pages-'))
  const input = [
    'index.html',
    'src/ui/gallery.html',
    'src/board/board.html',
    'test/browser/picture-tools.ts',
  ]
  const common = { root, base: '/', mode: 'development', logLevel: 'error' } as const
  await build({
    ...common,
    build: {
      ...{ outDir, emptyOutDir: true, minify: false },
      rollupOptions: {
        input: input.map(path => join(root, path)),
        output: { codeSplitting: true, entryFileNames: '[name].js' },
      },
    },
  })
  const server = await preview({
    ...common,
    build: { outDir },
    preview: { port: 0, host: '127.0.0.1' },
  })
  provide('pages', server.resolvedUrls?.local[0].replace(/\/$/, '') ?? '')
  return async () => {
    await server.close()
    rmSync(outDir, { recursive: true })
  }
}
