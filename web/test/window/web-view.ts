import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { createServer } from 'node:net'
import { setTimeout as wait } from 'node:timers/promises'

/** WebKitGTK, in which the desktop window shows the page, driven through Debian's `webkit2gtk-driver`. */
export interface WebView {
  open(address: string): Promise<void>
  /** Waits for an element that is in sight and rests; `text` has to be its label or all of its words. */
  find(selector: string, text?: string): Promise<Found>
  click(selector: string, text?: string): Promise<void>
  doubleClick(selector: string, text?: string): Promise<void>
  /** Presses the mouse on one element and lets it go on another. */
  drag(from: Found, to: Found): Promise<void>
  type(text: string): Promise<void>
  /** Types pinyin; the word stays underlined. */
  compose(keys: string): void
  /** The desktop's own mouse, which ends a composition as WebDriver's does not. */
  clickForReal(selector: string, text?: string): Promise<void>
  /** What stands on the screen, as red, green and blue. WebDriver's own pictures are painted anew. */
  pixels(): Buffer
  /** Runs a function in the page; it sees nothing but its arguments. */
  run<Values extends unknown[], Result>(
    script: (...values: Values) => Result | Promise<Result>,
    ...values: Values
  ): Promise<Result>
  close(): Promise<void>
}

/** An element, as WebDriver names it. */
type Found = Record<string, string>

const browser = '/usr/lib/x86_64-linux-gnu/webkit2gtk-4.1/MiniBrowser'
const size = { width: 1440, height: 900 }
const patience = 20_000

async function freePort(): Promise<number> {
  const server = createServer().listen(0, '127.0.0.1')
  await once(server, 'listening')
  const address = server.address()
  server.close()
  return typeof address === 'object' && address ? address.port : 0
}

/** Runs in the page: the element when it is in sight and rests. */
async function seek(selector: string, text: string | null) {
  const found = [...document.querySelectorAll(selector)].find(element => {
    const words = [element.ariaLabel, element.getAttribute('alt'), element.textContent?.trim()]
    const isMeant = text === null || words.includes(text)
    return isMeant && element.checkVisibility({ visibilityProperty: true })
  })
  const place = () => JSON.stringify(found?.getBoundingClientRect())
  const before = place()
  await new Promise(resolve => setTimeout(resolve, 250))
  return before === place() ? found : undefined
}

/** Runs in the page: where the middle of an element stands in the browser's window. */
function placeOf(element: unknown) {
  const { x, y, width, height } = (element as Element).getBoundingClientRect()
  return [x + width / 2, y + height / 2 + window.outerHeight - window.innerHeight]
}

export async function openWebView(): Promise<WebView> {
  const port = await freePort()
  // As the desktop window sets it where there is no graphics card.
  const env = { ...process.env, WEBKIT_SKIA_ENABLE_CPU_RENDERING: '1' }
  const driver = spawn('WebKitWebDriver', [`--port=${port}`], { env, stdio: 'ignore' })
  const xdotool = (...words: (string | number)[]) => execFileSync('xdotool', words.map(String))
  let path = ''

  async function call<Value>(method: string, command: string, body?: object): Promise<Value> {
    const answer = await fetch(`http://127.0.0.1:${port}${path}${command}`, {
      method,
      body: body && JSON.stringify(body),
    })
    const { value } = await answer.json()
    if (!answer.ok) throw new Error(`${value.error}: ${value.message}`)
    return value
  }

  const run: WebView['run'] = (script, ...args) =>
    call('POST', '/execute/sync', { script: `return (${script})(...arguments)`, args })

  async function find(selector: string, text?: string): Promise<Found> {
    for (const start = Date.now(); Date.now() - start < patience; ) {
      const found = await run(seek, selector, text ?? null)
      if (found) return found as unknown as Found
    }
    throw new Error(`${selector} ${text ?? ''} is not in sight`)
  }

  const act = (type: 'key' | 'pointer', actions: object[]) =>
    call<void>('POST', '/actions', { actions: [{ type, id: type, actions }] })
  const moveTo = (origin: Found) => ({ type: 'pointerMove', duration: 50, origin, x: 0, y: 0 })
  const press = { type: 'pointerDown', button: 0 }
  const release = { type: 'pointerUp', button: 0 }

  while (!(await call('GET', '/status').catch(() => false))) await wait(20)
  const options = { binary: browser, args: ['--automation'] }
  const { sessionId } = await call<{ sessionId: string }>('POST', '/session', {
    capabilities: { alwaysMatch: { 'webkitgtk:browserOptions': options } },
  })
  path = `/session/${sessionId}`
  await call('POST', '/window/rect', { x: 0, y: 0, ...size })
  // Without a window manager nobody else gives it the keys.
  xdotool('search', '--onlyvisible', '--class', 'MiniBrowser', 'windowfocus', '--sync')

  return {
    run,
    find,
    open: url => call('POST', '/url', { url }),
    click: async (...target) => act('pointer', [moveTo(await find(...target)), press, release]),
    doubleClick: async (...target) =>
      act('pointer', [moveTo(await find(...target)), press, release, press, release]),
    drag: (from, to) => act('pointer', [moveTo(from), press, moveTo(to), release]),
    type: text =>
      act(
        'key',
        [...text].flatMap(value => ['keyDown', 'keyUp'].map(type => ({ type, value }))),
      ),
    compose(keys) {
      xdotool('type', '--delay', 50, keys)
    },
    async clickForReal(...target) {
      const [x, y] = await run(placeOf, await find(...target))
      xdotool('mousemove', Math.round(x), Math.round(y), 'click', 1)
    },
    pixels() {
      const input = [
        '-f',
        'x11grab',
        '-draw_mouse',
        '0',
        '-video_size',
        `${size.width}x${size.height}`,
      ]
      const output = ['-frames:v', '1', '-f', 'rawvideo', '-pix_fmt', 'rgb24', '-']
      const screen = process.env.DISPLAY ?? ''
      return execFileSync('ffmpeg', ['-v', 'error', ...input, '-i', screen, ...output], {
        maxBuffer: size.width * size.height * 4,
      })
    },
    async close() {
      await call('DELETE', '')
      driver.kill()
    },
  }
}
