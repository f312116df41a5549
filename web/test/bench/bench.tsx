import { createRoot, type Root } from 'react-dom/client'
import type { CanvasDocument, WireStyle } from '../../src/model/types'
import { CanvasEditor } from '../../src/stage/CanvasEditor'
import { createCanvasSession } from '../../src/store/create-session'
import type { CanvasSession } from '../../src/store/session'
import { followMotionPreference } from '../../src/ui/motion'
import '../../src/ui/tokens.css'
import '../../src/ui/base.css'
import '../../src/pages/editor/editor.css'
import { type Amounts, benchGraph } from './graph'

/** Works the canvas as a hand would, one event a frame, and tells how long the frames took. */

const frames = 60
const canvasId = '00000000-0000-4000-8000-000000000000'

const nextFrame = () => new Promise<number>(resolve => requestAnimationFrame(resolve))
const rest = (milliseconds: number) => new Promise(resolve => setTimeout(resolve, milliseconds))

/** The median and the 95th percentile of the time from one frame to the next, in milliseconds. */
async function measure(step: (frame: number) => void): Promise<string> {
  const times: number[] = []
  let before = await nextFrame()
  for (let frame = 0; frame < frames; frame++) {
    step(frame)
    const now = await nextFrame()
    times.push(now - before)
    before = now
  }
  times.sort((a, b) => a - b)
  const at = (part: number) => times[Math.floor(times.length * part)].toFixed(0).padStart(4)
  return `${at(0.5)} ${at(0.95)}`
}

const stage = () => document.querySelector<HTMLElement>('.stage') as HTMLElement

function pointer(
  type: string,
  target: Element,
  x: number,
  y: number,
  { button = 0, shiftKey = false } = {},
): void {
  const options = {
    bubbles: true,
    pointerId: 1,
    pointerType: 'mouse',
    button,
    buttons: 1,
    shiftKey,
  }
  target.dispatchEvent(new PointerEvent(type, { ...options, clientX: x, clientY: y }))
}

/** A press, a way back and forth, and a release. */
async function drag(target: Element, x: number, y: number, button = 0): Promise<string> {
  pointer('pointerdown', target, x, y, { button })
  const result = await measure(frame => {
    const away = frame < frames / 2 ? frame : frames - frame
    pointer('pointermove', target, x + 10 + away * 6, y + away * 3, { button })
  })
  pointer('pointerup', target, x, y, { button })
  return result
}

function dragCard(): Promise<string> {
  const card = middleCard()
  const { x, y } = card.getBoundingClientRect()
  return drag(card, x + 5, y + 5)
}

function zoom(): Promise<string> {
  return measure(frame => {
    const deltaY = frame < frames / 2 ? 25 : -25
    const [clientX, clientY] = [window.innerWidth / 2, window.innerHeight / 2]
    const options = { bubbles: true, cancelable: true, clientX, clientY, deltaY }
    stage().dispatchEvent(new WheelEvent('wheel', options))
  })
}

/** The card nearest to the middle of the window. */
function middleCard(): HTMLElement {
  const distance = (card: Element) => {
    const { x, y } = card.getBoundingClientRect()
    return Math.hypot(x - window.innerWidth / 2, y - window.innerHeight / 2)
  }
  const cards = [...document.querySelectorAll<HTMLElement>('.card')]
  return cards.reduce((best, card) => (distance(card) < distance(best) ? card : best))
}

async function open(root: Root, amounts: Amounts, wireStyle: WireStyle): Promise<CanvasSession> {
  const canvas = {
    id: canvasId,
    revision: 1,
    state: {
      items: [],
      selectedId: null,
      view: { x: 0, y: 0, scale: 1 },
      dataflow: { ...benchGraph(amounts), wireStyle },
    },
  }
  // Saves are answered with what was sent, as the server does.
  const request = (async (_: string, init?: RequestInit) => {
    const sent = init?.body ? (JSON.parse(String(init.body)) as Partial<CanvasDocument>) : {}
    return Response.json({ canvas: { ...canvas, ...sent }, editable: true })
  }) as typeof fetch
  const session = createCanvasSession({ request })
  await session.open(canvasId)
  root.render(
    <CanvasEditor key={`${amounts.nodes} ${wireStyle}`} session={session} request={request} />,
  )
  await rest(1500)
  return session
}

/** Photographs for the cards, drawn here so that no server is needed. */
async function makePictures(): Promise<string[]> {
  const canvas = document.createElement('canvas')
  Object.assign(canvas, { width: 640, height: 480 })
  const context = canvas.getContext('2d') as CanvasRenderingContext2D
  return Promise.all(
    Array.from({ length: 20 }, async (_, index) => {
      for (let y = 0; y < 480; y += 4) {
        context.fillStyle = `hsl(${index * 18 + y / 8} 40% ${30 + y / 12}%)`
        context.fillRect(0, y, 640, 4)
      }
      const blob = await new Promise<Blob | null>(resolve => canvas.toBlob(resolve, 'image/jpeg'))
      return URL.createObjectURL(blob as Blob)
    }),
  )
}

let root: Root
let session: CanvasSession

/** Also for a console: open the page with `#manual` and call these. */
const bench = {
  async play(amounts: Amounts, wireStyle: WireStyle): Promise<void> {
    session = await open(root, amounts, wireStyle)
  },
  async look(scale: number): Promise<void> {
    session.setView({ x: -2000 * scale, y: -2000 * scale, scale })
    await rest(600)
  },
  pan: () => drag(stage(), 500, 400, 1),
  drag: dragCard,
  async dragAll() {
    for (const card of document.querySelectorAll('.card:not(.is-selected)')) {
      pointer('pointerdown', card, 0, 0, { shiftKey: true })
      pointer('pointerup', card, 0, 0, { shiftKey: true })
    }
    await rest(300)
    const result = await dragCard()
    stage().dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true }))
    return result
  },
  zoom,
}

async function run(report: (line: string) => void): Promise<void> {
  report(
    `${window.innerWidth} × ${window.innerHeight}, median and 95 % in ms:  pan  drag  drag all  zoom`,
  )
  const cases: [Amounts, WireStyle][] = [
    [{ nodes: 300, links: 1000, notes: 200 }, 'bezier'],
    [{ nodes: 300, links: 1000, notes: 200 }, 'rounded'],
    [{ nodes: 1000, links: 1000, notes: 0 }, 'bezier'],
  ]
  for (const [amounts, wireStyle] of cases) {
    await bench.play(amounts, wireStyle)
    for (const scale of [1, 0.5, 0.36, 0.2, 0.12]) {
      await bench.look(scale)
      const results = [
        await bench.pan(),
        await bench.drag(),
        await bench.dragAll(),
        await bench.zoom(),
      ]
      const name = `${amounts.nodes} nodes, ${wireStyle}, ${scale * 100} %`
      report(`${name.padEnd(28)} ${results.join('   ')}`)
    }
  }
}

async function start(): Promise<void> {
  followMotionPreference()
  const pictures = await makePictures()
  window.marvellumMediaUrl = address => {
    const [digits] = address.match(/\d+(?=\?|$)/) ?? ['0']
    return pictures[Number(digits) % pictures.length]
  }
  root = createRoot(document.getElementById('root') as HTMLElement)
  Object.assign(window, { bench })
  if (window.location.hash === '#manual') return
  const post = (body: string) => fetch('/report', { method: 'POST', body })
  await run(post).finally(() => post(''))
}

start()
