// Builds the bench page, opens it in Chromium and, where there is one, in WebKitGTK, and prints what it reports.
import { spawn } from 'node:child_process'
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { createServer } from 'node:http'
import { tmpdir } from 'node:os'
import { extname, join } from 'node:path'
import { chromium } from 'playwright-core'
import { build } from 'vite'

const here = import.meta.dirname
const miniBrowser = '/usr/lib/x86_64-linux-gnu/webkit2gtk-4.1/MiniBrowser'
const types = { '.html': 'text/html', '.js': 'text/javascript', '.css': 'text/css' }
const output = mkdtempSync(join(tmpdir(), 'bench-'))

async function openInChromium(address) {
  const browser = await chromium.launch({
    executablePath: process.env.CHROMIUM ?? '/usr/bin/chromium',
    args: ['--no-sandbox'],
  })
  const page = await browser.newPage({ viewport: { width: 1600, height: 900 } })
  page.on('pageerror', error => console.error(error))
  await page.goto(address)
  return () => browser.close()
}

function openInWebKit(address) {
  // Without a graphics card WebKit paints through an imitated one, which is ten times slower and may crash.
  const env = { ...process.env, WEBKIT_SKIA_ENABLE_CPU_RENDERING: '1' }
  const screen = ['-a', '-s', '-screen 0 1600x900x24']
  const options = { env, stdio: 'ignore', detached: true }
  const browser = spawn('xvfb-run', [...screen, miniBrowser, address], options)
  const close = () => process.kill(-browser.pid)
  for (const signal of ['SIGINT', 'SIGTERM']) {
    process.once(signal, () => {
      close()
      process.exit(1)
    })
  }
  return close
}

/** Serves the page until it has reported its last line. */
async function play(name, open) {
  console.log(`\n${name}`)
  let finish
  const finished = new Promise(resolve => {
    finish = resolve
  })
  const server = createServer(async (request, response) => {
    if (request.method === 'POST') {
      let line = ''
      for await (const part of request) line += part
      response.end()
      if (line) console.log(line)
      else finish()
      return
    }
    const file = join(output, request.url === '/' ? 'index.html' : request.url)
    if (!existsSync(file)) return response.writeHead(404).end()
    response.writeHead(200, { 'content-type': types[extname(file)] }).end(readFileSync(file))
  })
  await new Promise(resolve => server.listen(0, '127.0.0.1', resolve))
  const close = await open(`http://127.0.0.1:${server.address().port}/`)
  await finished
  await close()
  server.close()
  server.closeAllConnections()
}

try {
  const config = { outDir: output, emptyOutDir: true }
  await build({
    root: here,
    configFile: join(here, '../../vite.config.ts'),
    build: config,
    logLevel: 'warn',
  })
  await play('Chromium', openInChromium)
  if (existsSync(miniBrowser)) await play('WebKitGTK', openInWebKit)
} finally {
  rmSync(output, { recursive: true })
}
