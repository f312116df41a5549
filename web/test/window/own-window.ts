import { execFileSync } from 'node:child_process'
import { once } from 'node:events'
import { createServer } from 'node:net'
import { setTimeout as wait } from 'node:timers/promises'
import type { Size } from '../../src/model/geometry/box'
import type { Point } from '../../src/model/types'
import { type Connection, type Program, startProgram } from '../browser/program'
import { type Inspector, inspect } from './inspector'

/** The program in its own window, worked with the desktop's mouse and keys. */
export interface OwnWindow extends Pick<Inspector, 'run' | 'collectGarbage'> {
  program: Program
  /** Opens an address of the program, as after a start. */
  open(path: string): Promise<void>
  /** Waits for an element that is in sight and rests; `text` has to be its label or all of its words. Tells its middle. */
  find(selector: string, text?: string): Promise<Point>
  click(selector: string, text?: string): Promise<void>
  doubleClick(selector: string, text?: string): Promise<void>
  /** Presses the mouse on one place and lets it go on another, while a key is held down if one is named. */
  drag(from: Point, to: Point, heldKey?: string): Promise<void>
  /** By one notch, away from the hand. */
  turnWheel(place: Point, heldKey: string): void
  /** Letters are pinyin: a word stays underlined until a space takes it. */
  type(letters: string): void
  /** Presses a second key before the first one is let go, as fast fingers do. */
  roll(first: string, next: string): void
  /** Keys by their names, such as "ctrl+z". */
  press(...keys: string[]): void
  /** Holds a key down until it has been repeated many times. */
  hold(key: string): void
  size: Size
  /** What stands on the screen, as red, green and blue. */
  pixels(): Buffer
  close(): Promise<void>
}

/** Without a window manager it stands in the upper left corner. */
const size = { width: 1440, height: 940 }
const patience = 20_000

async function freePort(): Promise<number> {
  const server = createServer().listen(0, '127.0.0.1')
  await once(server, 'listening')
  const address = server.address()
  server.close()
  return typeof address === 'object' && address ? address.port : 0
}

/** Runs in the page: the middle of the element when it is in sight and rests. */
async function seek(selector: string, text: string | null): Promise<Point | null> {
  const found = [...document.querySelectorAll(selector)].find(element => {
    const words = [element.ariaLabel, element.getAttribute('alt'), element.textContent?.trim()]
    const isMeant = text === null || words.includes(text)
    return isMeant && element.checkVisibility({ visibilityProperty: true })
  })
  const place = () => JSON.stringify(found?.getBoundingClientRect())
  const before = place()
  await new Promise(resolve => setTimeout(resolve, 250))
  if (!found || before !== place()) return null
  const { x, y, width, height } = found.getBoundingClientRect()
  if (width === 0) return null // it has no place yet
  const middle = { x: x + width / 2, y: y + height / 2 }
  return document.elementFromPoint(middle.x, middle.y) && middle // null outside of the window
}

export async function openOwnWindow(): Promise<OwnWindow> {
  const port = await freePort()
  let inspector: Inspector | undefined
  const program = await startProgram({
    withServices: true,
    window: {
      environment: { WEBKIT_INSPECTOR_HTTP_SERVER: `127.0.0.1:${port}` },
      async connect() {
        inspector = await inspect(port)
        return inspector.run(() => (window as unknown as { __LUMETRA__: Connection }).__LUMETRA__)
      },
    },
  })
  if (!inspector) throw new Error('The window was not opened')
  const { run, collectGarbage, close } = inspector
  const xdotool = (...words: (string | number)[]) => execFileSync('xdotool', words.map(String))
  // Without a window manager nobody else gives it the keys.
  xdotool('search', '--onlyvisible', '--name', '^澄岚云笺$', 'windowfocus', '--sync')

  async function find(selector: string, text?: string): Promise<Point> {
    for (const start = Date.now(); Date.now() - start < patience; ) {
      const answer = run(seek, selector, text ?? null).catch(() => null)
      const found = await Promise.race([answer, wait(patience / 4, null)]) // a page that is being left says nothing
      if (found) return found
    }
    throw new Error(`${selector} ${text ?? ''} is not in sight`)
  }
  const moveTo = ({ x, y }: Point) => ['mousemove', Math.round(x), Math.round(y), 'sleep', 0.05]

  const click: OwnWindow['click'] = async (...target) => {
    xdotool(...moveTo(await find(...target)), 'click', 1)
  }

  await click('button', '知道了') // what is new
  return {
    program,
    size,
    run,
    collectGarbage,
    find,
    async open(path) {
      // The page may be gone before it can answer.
      const leave = (address: string) => {
        document.body.dataset.left = ''
        location.assign(address)
      }
      run(leave, path).catch(() => {})
      await find('body:not([data-left]) #root > *')
    },
    click,
    async doubleClick(...target) {
      xdotool(...moveTo(await find(...target)), 'click', '--repeat', 2, '--delay', 80, 1)
    },
    async drag(from, to, heldKey) {
      const middle = { x: (from.x + to.x) / 2, y: (from.y + to.y) / 2 }
      // The input method hands a key on later than the mouse its press.
      if (heldKey) xdotool('keydown', heldKey, 'sleep', 0.3)
      xdotool(...moveTo(from), 'mousedown', 1, ...moveTo(middle), ...moveTo(to), 'mouseup', 1)
      if (heldKey) xdotool('keyup', heldKey)
    },
    turnWheel(place, heldKey) {
      xdotool(...moveTo(place), 'keydown', heldKey, 'click', 4, 'keyup', heldKey)
    },
    type(letters) {
      xdotool('type', '--delay', 50, letters)
    },
    roll(first, next) {
      const gap = ['sleep', 0.05]
      xdotool('keydown', first, ...gap, 'keydown', next, ...gap, 'keyup', first, 'keyup', next)
    },
    press(...keys) {
      xdotool('key', '--delay', 50, ...keys)
    },
    hold(key) {
      xdotool('keydown', key, 'sleep', 2, 'keyup', key)
    },
    pixels() {
      const input = ['-f', 'x11grab', '-draw_mouse', '0']
      const part = ['-video_size', `${size.width}x${size.height}`, '-i', process.env.DISPLAY ?? '']
      const output = ['-frames:v', '1', '-f', 'rawvideo', '-pix_fmt', 'rgb24', '-']
      return execFileSync('ffmpeg', ['-v', 'error', ...input, ...part, ...output], {
        maxBuffer: size.width * size.height * 4,
      })
    },
    async close() {
      close()
      await program.stop()
    },
  }
}
