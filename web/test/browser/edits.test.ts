import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { uploadAsset } from '../../src/api/assets'
import { createCanvas, readCanvas, saveCanvas } from '../../src/api/canvases'
import { readNodeModels } from '../../src/api/node-models'
import { type EditMode, nothingSelected, taskModel } from '../../src/model/edits/tasks'
import { createEditResultNode, setEditStatus } from '../../src/model/graph/edit-results'
import { graphOf, node, nodeOf } from '../../src/model/sample-graph'
import type { CanvasDocument, Dataflow, Id } from '../../src/model/types'
import { accessibilityFaults } from './accessibility'
import { openPage, orderUnderWay } from './chromium'
import { type Program, startProgram } from './program'

/** Paid edits of a picture of 960 × 720, against the built program and played AI services. */
let program: Program
let page: Page & { problems: string[] }
let canvas: CanvasDocument
let assetId: Id
let orders: number

const file = (name: string, type: string, content: BlobPart) => new File([content], name, { type })
const photo = file(
  'vase.jpg',
  'image/jpeg',
  readFileSync(join(import.meta.dirname, '../pictures/vase2.jpg')),
)
const id = (digit: number): Id => `${String(digit).repeat(8)}-0000-4000-8000-000000000000`
const [pictureId, resultId] = [1, 2].map(id)

beforeAll(async () => {
  program = await startProgram({ withServices: true })
})
afterAll(() => program.stop())
beforeEach(async () => {
  page = await openPage()
  orders = 0
  page.on('request', request => {
    const isOrder = request.method() === 'POST' && request.url().endsWith('/api/generate')
    if (isOrder) orders += 1
  })
  await page.goto(program.startAddress)
  canvas = await createCanvas(program.request)
  const { assetId: uploaded } = await uploadAsset(program.request, canvas.id, photo)
  assetId = uploaded
})

const graphWithPicture = () =>
  graphOf([node(pictureId, 'image-display', { x: 100, y: 80, assetId, assetIds: [assetId] })])

async function open(dataflow: Dataflow): Promise<void> {
  await saveCanvas(program.request, { ...canvas, state: { ...canvas.state, dataflow } })
  await page.goto(`${program.origin}/playground/ai-edit?id=${canvas.id}`)
  await page.locator('.face').first().waitFor()
}
async function stored(): Promise<Dataflow> {
  const now = await readCanvas(program.request, canvas.id)
  return now.canvas.state.dataflow as Dataflow
}
const button = (name: string) => page.getByRole('button', { name, exact: true })

test('a picture is enlarged in its frame, and an order that was left is not placed again', async () => {
  await open(graphWithPicture())
  for (const isBeside of [false, true]) {
    await page.locator('.face').click()
    await button('扩图').click()
    await page.locator('.expand-frame').waitFor()
    if (isBeside) await page.mouse.click(1300, 300)
    await page.keyboard.press('Escape')
    await page.locator('.expand-frame').waitFor({ state: 'detached' })
    await expect.poll(async () => (await stored()).nodes.length).toBe(1)
  }

  // The picture is selected again.
  await button('扩图').click()
  const side = button('右')
  await side.focus()
  await page.keyboard.press('Shift+ArrowRight')
  await page.getByText('目标 992 × 720 · 自由').waitFor()
  const place = await side.boundingBox()
  if (!place) throw new Error('no handle')
  await page.mouse.move(place.x + 6, place.y + 6)
  await page.mouse.down()
  await page.mouse.move(place.x + 206, place.y + 6, { steps: 4 })
  await page.keyboard.press('Escape')
  await page.mouse.up()
  await page.getByText('目标 992 × 720 · 自由').waitFor()
  await page.getByRole('combobox', { name: '扩图比例' }).click()
  await page.getByRole('option', { name: '16:9', exact: true }).click()
  await page.getByText('目标 1280 × 720 · 16:9').waitFor()
  // It would delete the card.
  await page.keyboard.press('Backspace')
  expect(await accessibilityFaults(page)).toEqual([])

  const release = program.holdServices()
  await button('生成扩图').click()
  await orderUnderWay(page)
  await button('停止等待').click()
  await button('调整范围').click()
  const question = page.getByRole('dialog', { name: /可能再次付费。仍要提交吗？/ })
  await question.getByRole('button', { name: '取消' }).click()
  await button('查询结果').click()
  await button('停止等待').waitFor()
  await page.reload()
  release()
  const enlarged = async () => (await stored()).nodes[1]
  await expect.poll(async () => (await enlarged()).status, { timeout: 40_000 }).toBe('ready')
  expect(orders).toBe(1)
  expect(await enlarged()).toMatchObject({
    kind: 'image-expand',
    data: { expandedFromAssetId: assetId, sourceWidth: 1280, sourceHeight: 720 },
  })
})

/** A canvas on which an edit has failed, for the page to order it once more. */
async function openFailedEdit(mode: EditMode, modelId: RegExp, maskAssetId = ''): Promise<void> {
  const { models } = await readNodeModels(program.request)
  const model = models.find(item => modelId.test(item.id))
  if (!model) throw new Error(`no model ${modelId}`)
  const task = {
    mode,
    requestId: id(5),
    canvasId: canvas.id,
    assetId,
    maskAssetId,
    description: '移除选中内容并自然补全背景',
    startedAt: 1,
    model: taskModel(model),
    width: 960,
    height: 720,
    selection: nothingSelected,
    annotations: [],
    featherPercent: 5,
  }
  const ids = { nodeId: resultId, linkId: id(3) }
  const waiting = createEditResultNode(graphWithPicture(), pictureId, task, ids)
  await open(
    setEditStatus(waiting, resultId, task, 'error', 2, { error: '生成失败', isOver: true }),
  )
  await button('适应全部对象').click()
  await page.getByRole('button', { name: /^重新生成/ }).click()
}

/** The colours of pictures of the canvas at these places, as red, green, blue and alpha. */
const coloursOf = (pictures: Id[], places: [number, number][]) =>
  page.evaluate(
    ([addresses, points]) =>
      Promise.all(
        addresses.map(async address => {
          const image = new Image()
          image.src = address
          await image.decode()
          const surface = document.createElement('canvas')
          Object.assign(surface, { width: 960, height: 720 })
          const context = surface.getContext('2d') as CanvasRenderingContext2D
          context.drawImage(image, 0, 0, 960, 720)
          return points.map(([x, y]) => [...context.getImageData(x, y, 1, 1).data].join())
        }),
      ),
    [pictures.map(picture => `/api/ai-canvases/${canvas.id}/assets/${picture}`), places] as const,
  )

/** The new card, once its pictures are stored. */
async function result() {
  const found = async () => (await stored()).nodes.filter(({ status }) => status === 'ready')
  await expect.poll(async () => (await found()).length, { timeout: 40_000 }).toBeGreaterThan(0)
  const graph = await stored()
  return { graph, made: (await found()).filter(({ id: nodeId }) => nodeId !== pictureId) }
}

test('erasing changes only what was selected', async () => {
  const mask = await page.evaluate(() => {
    const surface = document.createElement('canvas')
    Object.assign(surface, { width: 960, height: 720 })
    const context = surface.getContext('2d') as CanvasRenderingContext2D
    context.fillRect(0, 0, 960, 720)
    context.fillStyle = '#fff'
    context.fillRect(500, 400, 300, 240)
    return surface.toDataURL()
  })
  const bytes = Buffer.from(mask.split(',')[1], 'base64')
  const selection = file('selection.png', 'image/png', bytes)
  const { assetId: maskId } = await uploadAsset(program.request, canvas.id, selection)
  await openFailedEdit('erase', /^gpt-image-2/, maskId)
  const { made } = await result()
  const [before, after] = await coloursOf(
    [assetId, made[0].assetId ?? ''],
    [
      [300, 500],
      [490, 500],
      [610, 520],
    ],
  )
  expect(after.slice(0, 2)).toEqual(before.slice(0, 2))
  expect(after[2]).not.toBe(before[2])
  expect(orders).toBe(1)
})

test('a picture is taken apart into layers of one group', async () => {
  await openFailedEdit('layers', /seedream-5/)
  const { graph, made } = await result()
  expect(made.length).toBeGreaterThan(1)
  expect(graph.groups?.[0]).toMatchObject({
    title: '拆层结果',
    memberIds: made.map(({ id }) => id),
  })
  expect(nodeOf(graph, pictureId).imageLayerStack?.items).toHaveLength(made.length)
})

test('a subject comes off its ground', async () => {
  await openFailedEdit('remove-bg', /^gpt-image-2/)
  const { made } = await result()
  const [[corner]] = await coloursOf([made[0].assetId ?? ''], [[10, 10]])
  expect(corner.split(',').at(-1)).toBe('0')
})

test('an out-painting of the older board is brought in when the canvas opens', async () => {
  const source = {
    ...{ id: pictureId, assetId, kind: 'upload', x: 0, y: 0, width: 480, height: 360 },
    ...{ sourceWidth: 960, sourceHeight: 720, visible: true },
  }
  const state = { ...canvas.state, items: [source], dataflow: graphWithPicture() }
  await saveCanvas(program.request, { ...canvas, state })
  const offsets = { left: 0, right: 480, top: 0, bottom: 0 }
  const order = {
    ...{ requestId: id(7), sourceItemId: pictureId },
    offsets,
  }
  const answer = await program.request(`/api/ai-canvases/${canvas.id}/outpaint`, {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify(order),
  })
  expect(await answer.text()).toContain(id(7))
  await page.goto(`${program.origin}/playground/ai-edit?id=${canvas.id}`)
  await expect.poll(async () => (await stored()).nodes.length, { timeout: 40_000 }).toBe(2)
  await page.locator(`[data-id="${id(7)}"] .face img`).waitFor()
  expect(page.problems).toEqual([])
})
