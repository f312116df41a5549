import { join } from 'node:path'
import { createServer, type ViteDevServer } from 'vite'
import { afterAll, beforeAll } from 'vitest'

/** Serves the page's sources for one test file; gives the address of a path. */
export function startDevServer(): (path: string) => string {
  let server: ViteDevServer
  beforeAll(async () => {
    server = await createServer({
      root: join(import.meta.dirname, '../..'),
      server: { port: 0, host: '127.0.0.1' },
      logLevel: 'error',
    })
    await server.listen()
  })
  afterAll(() => server.close())
  return path => `${server.resolvedUrls?.local[0].replace(/\/$/, '')}${path}`
}
