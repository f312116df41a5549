import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest'
import { createCanvas, readCanvas, saveCanvas } from '../../src/api/canvases'
import { newId } from '../../src/model/new-id'
import { newNode } from '../../src/model/nodes/kinds'
import type { Dataflow, Id } from '../../src/model/types'
import { type Program, startProgram } from '../browser/program'
import { frameTimes } from './frames'
import { fullCanvas, picture, upload } from './full-canvas'
import { openWebView, type WebView } from './web-view'

/** What differs in the desktop window's engine from Chromium, in which all other tests run. */
let program: Program
let view: WebView

beforeAll(async () => {
  program = await startProgram({ withServices: true })
})
afterAll(() => program.stop())

beforeEach(async () => {
  view = await openWebView()
  await view.open(program.startAddress)
})
afterEach(() => view.close())

async function openGraph(makeGraph: (canvasId: Id) => Promise<Dataflow>): Promise<void> {
  const { id } = await createCanvas(program.request)
  const dataflow = await makeGraph(id)
  const { canvas } = await readCanvas(program.request, id)
  const state = { ...canvas.state, dataflow, view: { x: 20, y: 20, scale: 0.5 } }
  await saveCanvas(program.request, { ...canvas, state })
  await view.open(`${program.origin}/playground/ai-edit?id=${id}`)
  await view.find('.stage')
}

/** What the service was asked for last. */
function lastPrompt(): string {
  const records = JSON.parse(readFileSync(join(program.dataRoot, 'app-data.json'), 'utf8'))
  return records.generations.at(-1).prompt
}

async function addCards(...names: string[]): Promise<void> {
  await view.open(`${program.origin}/playground/ai-edit`)
  await view.click('button', '展开侧栏')
  for (const name of names) await view.click('button', name)
}

test('a new canvas: add, type, wire, run', async () => {
  await addCards('文本', 'AI 生图')
  await view.doubleClick('[title="双击输入文本"]')
  await view.type('晨雾里的茶山')
  await view.click('button', '适应全部对象')
  const port = (side: string) => view.find(`.card [data-port="${side}"]`)
  await view.drag(await port('output'), await port('prompt'))
  await view.find('.wire')
  await view.click('button', '运行')
  await view.find('img', '生成结果')
  expect(lastPrompt()).toBe('晨雾里的茶山')
})

test('a word that is still being composed is ordered too', async () => {
  await addCards('AI 生图')
  await view.click('.card textarea')
  await view.type('茶山 ')
  view.compose('nihao')
  await view.clickForReal('button', '运行')
  await view.find('img', '生成结果')
  expect(lastPrompt()).toBe('茶山 你好')
})

/** The time within which 19 of 20 frames came, in milliseconds. */
async function slowFrame(gesture: 'pan' | 'zoom'): Promise<number> {
  const times = await view.run(frameTimes, gesture, 120)
  return Math.round(times.toSorted((a, b) => a - b)[Math.floor(times.length * 0.95)])
}

test('eighty cards move as an empty canvas does, and films load when they play', async () => {
  await openGraph(async () => ({ nodes: [], links: [] }))
  const empty = { pan: await slowFrame('pan'), zoom: await slowFrame('zoom') }
  await openGraph(id => fullCanvas(program, id))
  await view.find('[data-kind="video-display"] img')
  for (const gesture of ['pan', 'zoom'] as const) {
    const full = await slowFrame(gesture)
    console.log(
      `${gesture}: 19 of 20 frames within ${full} ms, on an empty canvas ${empty[gesture]} ms`,
    )
    // A busy machine is late with every page.
    expect(full).toBeLessThan(Math.max(34, 2 * empty[gesture]))
  }

  const loaded = () =>
    view.run(
      () => [...document.querySelectorAll('video')].filter(film => film.readyState > 0).length,
    )
  expect(await loaded()).toBe(0)
  await view.click('[data-kind="video-display"] img')
  await view.find('video')
  await expect.poll(loaded).toBe(1)
})

/** Whether two screens are the same to the eye: WebKit draws the paper's dots a little lighter or darker each time. */
const looksLike = (one: Buffer, other: Buffer) =>
  one.every((value, at) => Math.abs(value - other[at]) < 12)

/** The screen, once nothing moves on it any more. */
async function restingPixels(): Promise<Buffer> {
  for (let before = view.pixels(); ; ) {
    await wait(400)
    const now = view.pixels()
    if (now.equals(before)) return now
    before = now
  }
}

/** A canvas with the same picture at each of these places. */
const openPictures = (...places: number[]) =>
  openGraph(async id => {
    const assetId = await upload(program, id, picture, 'image/jpeg')
    const nodes = places.map(x => ({
      ...newNode('image-display', newId(), { x, y: 300 }),
      ...{ assetId, assetIds: [assetId], status: 'ready' as const },
    }))
    return { nodes, links: [] }
  })

test('nothing of a selection or a crop stays on the canvas', async () => {
  await openPictures(300)
  await view.find('.card img')
  await view.click('.stage')
  const before = await restingPixels()
  await view.click('.card img')
  await view.click('button', '裁剪')
  await view.find('button', '确认裁剪')
  expect(looksLike(await restingPixels(), before)).toBe(false)
  await view.click('button', '取消裁剪 (Esc)')
  await view.click('.stage')
  expect(looksLike(await restingPixels(), before)).toBe(true)
})

test('the words below a selected card keep their size on screen', async () => {
  await openPictures(300)
  await view.click('.card img')
  const width = () =>
    view.run(() => document.querySelector('.card-actions')?.getBoundingClientRect().width)
  const before = await width()
  await view.click('button', '放大画布')
  await view.find('button', '60%')
  expect(await width()).toBeCloseTo(before ?? 0, 0)
})

/** Whether the screen is what it would be if all of it was painted anew, as whatever is hidden and shown again is. */
async function isClean(): Promise<boolean> {
  const before = await restingPixels()
  await view.run(async () => {
    const { style } = document.body
    style.display = 'none'
    await new Promise(resolve => setTimeout(resolve, 200))
    style.display = ''
  })
  return looksLike(before, await restingPixels())
}

test('nothing of a deleted card stays on the canvas', async () => {
  await openPictures(300, 1000)
  await view.click('.card img')
  await restingPixels()
  await view.type('\uE017') // Delete
  expect(await isClean()).toBe(true)
})

test('nothing of the bar below a text stays on the canvas', async () => {
  await openGraph(async () => ({
    nodes: [{ ...newNode('text-display', newId(), { x: 1000, y: 500 }), prompt: '茶山' }],
    links: [],
  }))
  await view.click('.zoom-label')
  await view.click('.text-sheet')
  await view.find('.card-actions')
  await view.click('.stage')
  expect(await isClean()).toBe(true)
})
