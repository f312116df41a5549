import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createCanvas, readCanvas, saveCanvas } from '../../src/api/canvases'
import type { Size } from '../../src/model/geometry/box'
import { newId } from '../../src/model/new-id'
import { newNode } from '../../src/model/nodes/kinds'
import type { Dataflow, DataflowNode, Id, NodeKind, Point } from '../../src/model/types'
import { frameTimes } from './frames'
import { fullCanvas, makeFilm, picture, upload } from './full-canvas'
import { type OwnWindow, openOwnWindow } from './own-window'

/** What differs in the program's own window from Chromium, in which all other tests run. */
let view: OwnWindow

beforeEach(async () => {
  view = await openOwnWindow()
})
afterEach(() => view.close())

/** Opens a canvas with this graph, which is half as large on the screen. */
async function openGraph(makeGraph: (canvasId: Id) => Promise<Dataflow>, scale = 0.5): Promise<Id> {
  const { program } = view
  const { id } = await createCanvas(program.request)
  const dataflow = await makeGraph(id)
  const { canvas } = await readCanvas(program.request, id)
  const state = { ...canvas.state, dataflow, view: { x: 20, y: 20, scale } }
  await saveCanvas(program.request, { ...canvas, state })
  await view.open(`/playground/ai-edit?id=${id}`)
  await view.find('.stage')
  return id
}

const card = (kind: NodeKind, x: number, fields: Partial<DataflowNode> = {}): DataflowNode => ({
  ...newNode(kind, newId(), { x, y: 300 }),
  ...fields,
})
const mediaCard = (kind: NodeKind, x: number, assetId: Id) =>
  card(kind, x, { assetId, assetIds: [assetId], status: 'ready' })

/** What the service was asked for, the last one at the end. */
function prompts(): string[] {
  const records = JSON.parse(readFileSync(join(view.program.dataRoot, 'app-data.json'), 'utf8'))
  return records.generations.map(({ prompt }: { prompt: string }) => prompt)
}
const lastPrompt = () => prompts().at(-1)

test('one day: write, run, crop, erase, play, undo', async () => {
  const canvasId = await openGraph(async id => {
    const film = mediaCard(
      'video-display',
      1300,
      await upload(view.program, id, makeFilm(view.program), 'video/mp4'),
    )
    return { nodes: [film], links: [] }
  })
  const nodes = async () => {
    const { canvas } = await readCanvas(view.program.request, canvasId)
    return (canvas.state.dataflow as Dataflow).nodes
  }
  await view.click('button', '展开侧栏')
  for (const name of ['文本', 'AI 生图']) await view.click('button', name)
  await view.click('button', '适应全部对象')
  await view.doubleClick('[title="双击输入文本"]')
  await view.find('textarea', '文本')
  view.type('nihao nihao ')
  const output = await view.find('[data-kind="text-display"] [data-port="output"]')
  await view.drag(output, await view.find('.card [data-port="prompt"]'))
  await view.find('.wire')
  await view.click('button', '运行')
  await view.click('img', '生成结果')
  expect(lastPrompt()).toBe('你好你好')

  await view.click('button', '裁剪')
  await view.click('button', '确认裁剪')
  await expect.poll(nodes).toHaveLength(4)
  await view.click('button', '更多图片操作')
  await view.click('[role="menuitem"]', '擦除')
  const { x, y } = await view.find('.picture-surface img')
  await view.drag({ x, y }, { x: x + 60, y })
  await view.click('button', '开始擦除')
  await expect.poll(nodes).toHaveLength(5)
  await expect.poll(async () => (await nodes()).at(-1)?.status).toBe('ready')

  await view.click('button', '适应全部对象')
  const film = await view.find('[data-kind="video-display"] img')
  await view.drag(film, { x: film.x + 30, y: film.y }) // it is only moved, and plays with a click
  await view.click('[data-kind="video-display"] img')
  await view.find('video')
  await expect
    .poll(() => view.run(() => document.querySelector('video')?.currentTime))
    .toBeGreaterThan(0.5)
  view.press('Delete')
  await expect.poll(nodes).toHaveLength(4)
  view.press('ctrl+z')
  await expect.poll(nodes).toHaveLength(5)
})

test('a word that is still being composed is ordered too', async () => {
  await openGraph(async () => ({ nodes: [card('ai-image-nano-banana', 300)], links: [] }), 1)
  await view.click('.card textarea')
  view.type('nihao nihao')
  await view.click('button', '运行')
  await view.find('img', '生成结果')
  expect(lastPrompt()).toBe('你好你好')
})

test('one key or click too many orders nothing', async () => {
  const maker = card('ai-image-nano-banana', 300, { y: 20, prompt: '晨雾里的茶山' })
  const chat = card('ai-chat', 700, { y: 20 })
  await openGraph(async () => ({ nodes: [maker, chat], links: [] }), 1)
  await view.click('.ticket-more')
  await view.click('button', '运行')
  await view.find('img', '生成结果')
  view.press('space')
  const run = await view.find('button', '运行')
  await view.drag(run, { x: run.x + 40, y: run.y }, 'space')
  expect((await view.find('button', '运行')).x).toBeCloseTo(run.x + 40, 0)
  // The choice lies over the button.
  await view.click('[aria-label="生成数量"]')
  await view.doubleClick('[role="option"]', '2 张')
  await view.find('[aria-label="生成数量"]', '2 张')

  const message = '[aria-label="发送给 AI 的消息"]'
  await view.click(message)
  view.type('nihao')
  // It ends the word; its repeats would send it.
  view.hold('Return')
  const written = () =>
    view.run(selector => document.querySelector<HTMLTextAreaElement>(selector)?.value, message)
  expect(await written()).toBe('nihao')
  expect(prompts()).toHaveLength(1)
  view.type('nihao')
  view.roll('space', 'Return')
  await expect.poll(written).toBe('')
})

test('a card below the bar, which grows with the press, does not get the next one, too', async () => {
  const text = card('text-display', 600, { y: 720, prompt: '茶山' })
  await openGraph(async () => ({ nodes: [text], links: [] }), 1)
  const { x } = await view.find('.assistant')
  const top = await view.run(
    () => document.querySelector('.assistant')?.getBoundingClientRect().top,
  )
  const selected = () => view.run(() => document.querySelectorAll('.card.is-selected').length)
  const press = (place: Point) => view.drag(place, place)
  await press({ x, y: (top ?? 0) - 10 })
  await expect.poll(selected).toBe(1)
  await press({ x: 1200, y: 300 })
  await expect.poll(selected).toBe(0)
})

test('a button that is left while Space presses it holds up no other', async () => {
  const maker = card('ai-image-nano-banana', 300, { y: 20, prompt: '晨雾里的茶山' })
  await openGraph(async () => ({ nodes: [maker], links: [] }), 1)
  await view.click('.card textarea')
  view.press('Tab')
  view.roll('space', 'Tab')
  for (const count of [1, 2]) {
    await view.click('button', '运行')
    await expect.poll(() => prompts().length).toBe(count)
    // Until it is no longer taken for what was there before.
    await view.find('button:not([aria-disabled])', '运行')
  }
})

test('Shift and Tab lead back, and out of no dialog', async () => {
  await openPictures(300)
  const hasKeys = (selector: string) =>
    expect.poll(() => view.run(it => document.activeElement?.matches(it), selector)).toBe(true)
  await view.click('button', '适应全部对象')
  await hasKeys('.stage')
  view.press('shift+Tab')
  await hasKeys('[aria-label="放大画布"]')

  await view.click('.card img')
  await view.click('button', '更多图片操作')
  await view.click('[role="menuitem"]', '擦除')
  await view.find('.picture-surface img')
  view.press('shift+Tab')
  await hasKeys('.room-order button')
})

test('what was typed can be taken back, and be there again', async () => {
  await openGraph(async () => ({ nodes: [card('ai-image-nano-banana', 300)], links: [] }), 1)
  await view.click('.card textarea')
  const words = () =>
    view.run(() => document.querySelector<HTMLTextAreaElement>('.card textarea')?.value)
  view.type('nihao ')
  await expect.poll(words).toBe('你好')
  view.press('ctrl+a', 'Delete')
  await expect.poll(words).toBe('')
  for (const again of ['ctrl+shift+z', 'ctrl+y']) {
    view.press('ctrl+z')
    await expect.poll(words).toBe('你好')
    view.press(again)
    await expect.poll(words).toBe('')
  }
})

test('a notch of the mouse wheel with Ctrl held is a small step', async () => {
  await openPictures(300)
  await view.click('.zoom-label')
  const percent = () =>
    view.run(() => Number.parseFloat(document.querySelector('.zoom-label')?.textContent ?? ''))
  const before = await percent()
  view.turnWheel(await view.find('.stage'), 'ctrl')
  await expect.poll(percent).toBeGreaterThan(before)
  expect(await percent()).toBeLessThan(before * 1.2)
})

/** The time within which 19 of 20 frames came, in milliseconds. */
async function slowFrame(gesture: 'pan' | 'zoom'): Promise<number> {
  const times = await view.run(frameTimes, gesture, 120)
  return Math.round(times.toSorted((a, b) => a - b)[Math.floor(times.length * 0.95)])
}

test('eighty cards move as an empty canvas does, and films load when they play', async () => {
  await openGraph(async () => ({ nodes: [], links: [] }))
  const empty = { pan: await slowFrame('pan'), zoom: await slowFrame('zoom') }
  await openGraph(id => fullCanvas(view.program, id))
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

/** Whether two screens are the same to the eye: WebKit draws dots and edges a little lighter or darker each time. */
const looksLike = (one: Buffer, other: Buffer) =>
  one.every((value, at) => Math.abs(value - other[at]) < 32)

/** The part of a screen around a place. */
function cut(screen: Buffer, { x, y }: Point, { width, height }: Size): Buffer {
  const [left, top] = [Math.round(x - width / 2), Math.round(y - height / 2)]
  const start = (row: number) => ((top + row) * view.size.width + left) * 3
  const rows = Array.from({ length: height }, (_, row) =>
    screen.subarray(start(row), start(row) + width * 3),
  )
  return Buffer.concat(rows)
}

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
    const assetId = await upload(view.program, id, picture, 'image/jpeg')
    return { nodes: places.map(x => mediaCard('image-display', x, assetId)), links: [] }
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
  view.press('Delete')
  expect(await isClean()).toBe(true)
})

test('nothing of the bar below a text stays on the canvas', async () => {
  const text = card('text-display', 1000, { prompt: '茶山' })
  await openGraph(async () => ({ nodes: [text], links: [] }), 1)
  await view.click('.text-sheet')
  await view.find('.card-actions')
  await view.click('.stage')
  expect(await isClean()).toBe(true)
})

test('the canvas stays as sharp while a text is selected and a film plays', async () => {
  await openGraph(async id => {
    const film = await upload(view.program, id, makeFilm(view.program), 'video/mp4')
    const texts = [60, 500].map(x =>
      card('text-display', x, { prompt: '晨雾里的茶山，左侧来光。' }),
    )
    return { nodes: [...texts, mediaCard('video-display', 940, film)], links: [] }
  }, 0.8)
  await view.find('[data-kind="video-display"] img')
  const place = await view.find('.text-sheet')
  const sheet = async () => {
    await wait(1000)
    return cut(view.pixels(), place, { width: 240, height: 160 })
  }
  await view.click('.stage')
  const before = await sheet()
  await view.click('.card:nth-child(2) .text-sheet')
  expect(looksLike(await sheet(), before)).toBe(true)
  await view.click('button', '播放视频')
  await view.find('button', '暂停视频')
  expect(looksLike(await sheet(), before)).toBe(true)
})

test('a film that has reached its end goes on showing what is sought', async () => {
  const canvasId = await openGraph(async id => {
    const film = await upload(view.program, id, makeFilm(view.program), 'video/mp4')
    return { nodes: [mediaCard('video-display', 300, film)], links: [] }
  }, 1)
  const isSeeking = () => view.run(() => document.querySelector('video')?.seeking)
  const hasEnded = () => view.run(() => document.querySelector('video')?.ended)
  const middle = await view.find('[aria-label="视频时间进度条"]')
  const seek = (x: number) => view.drag(middle, { x: middle.x + x, y: middle.y })
  await seek(100)
  await seek(-20)
  await expect.poll(isSeeking).toBe(false)

  await seek(50)
  await view.click('button', '播放视频')
  await expect.poll(hasEnded).toBe(true)
  await seek(-20)
  await expect.poll(isSeeking).toBe(false)
  await view.click('[data-kind="video-display"] .caption')
  await view.click('button', '提取当前帧')
  const nodes = async () => {
    const { canvas } = await readCanvas(view.program.request, canvasId)
    return (canvas.state.dataflow as Dataflow).nodes
  }
  await expect.poll(nodes).toHaveLength(2)

  // It is loaded anew for the first place that is sought. The second one, sought meanwhile, holds.
  await seek(50)
  await view.click('button', '播放视频')
  await expect.poll(hasEnded).toBe(true)
  const seekTwice = async () => {
    const film = document.querySelector('video')
    const next = (name: string) =>
      new Promise(resolve => addEventListener(name, resolve, { capture: true, once: true }))
    if (!film) return
    film.currentTime = 5
    await next('emptied')
    film.currentTime = 2
    await next('canplay')
  }
  await view.run(seekTwice)
  await expect.poll(isSeeking).toBe(false)
  expect(await view.run(() => document.querySelector('video')?.currentTime)).toBeCloseTo(2)
})

test('a film that was paused plays on from the place that is sought', async () => {
  await openGraph(async id => {
    const film = await upload(view.program, id, makeFilm(view.program), 'video/mp4')
    return { nodes: [mediaCard('video-display', 300, film)], links: [] }
  }, 1)
  const time = () => view.run(() => document.querySelector('video')?.currentTime ?? 0)
  const middle = await view.find('[aria-label="视频时间进度条"]')
  await view.click('button', '播放视频')
  await expect.poll(time).toBeGreaterThan(0.5)
  await view.click('button', '暂停视频')
  await view.drag(middle, { x: middle.x + 40, y: middle.y })
  await expect.poll(() => view.run(() => document.querySelector('video')?.seeking)).toBe(false)
  const sought = await time()
  await view.click('button', '播放视频')
  await expect.poll(time, { timeout: 8000 }).toBeGreaterThan(sought + 0.3)
})

test('a canvas with films is let go when it is left', async () => {
  await openGraph(id => fullCanvas(view.program, id))
  await view.find('[data-kind="video-display"] img')
  await view.run(() => {
    Object.assign(window, { left: new WeakRef(document.querySelector('.stage') as Element) })
  })
  await view.click('a', '退出画布')
  await view.find('h1', '全部画布')
  const isThere = async () => {
    await view.collectGarbage()
    return view.run(
      () => (window as unknown as { left: WeakRef<Element> }).left.deref() !== undefined,
    )
  }
  await expect.poll(isThere).toBe(false)
})

test('a stroke that is taken back leaves nothing on the picture', async () => {
  await openPictures(300)
  await view.click('.card img')
  await view.click('button', '更多图片操作')
  await view.click('[role="menuitem"]', '擦除')
  const { x, y } = await view.find('.picture-surface img')
  // Away from where the mouse ends, with the ring of the brush.
  const start = async () =>
    cut(await restingPixels(), { x: x - 100, y }, { width: 100, height: 200 })
  const before = await start()
  await view.drag({ x: x - 100, y }, { x: x + 100, y })
  expect(looksLike(await start(), before)).toBe(false)
  view.press('ctrl+z')
  await view.find('button:disabled', '撤销选区')
  expect(looksLike(await start(), before)).toBe(true)
})

test('a dialog may stay open for long', async () => {
  // WebKit forgets after ten idle seconds what an answer needs. Long answers show it each time.
  const file = join(view.program.dataRoot, '../storage.json')
  const settings = JSON.parse(readFileSync(file, 'utf8'))
  writeFileSync(file, JSON.stringify({ ...settings, note: 'x'.repeat(5_000_000) }))
  const ask = (action: string, value: unknown) =>
    view.run(
      async (name, choice) => {
        const command = { action: name, value: choice }
        const kept = await window.lumetraShell?.invoke('desktop_command', command)
        return JSON.stringify(kept).length
      },
      action,
      value,
    )
  const folder = ask('chooseDirectory', 'export')
  await wait(12_000)
  view.press('Escape')
  expect(await folder).toBeGreaterThan(5_000_000)
  for (let i = 0; i < 20; i += 1)
    expect(await ask('setExportPrompt', true)).toBeGreaterThan(5_000_000)
})
