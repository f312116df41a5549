import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { uploadAsset } from '../../src/api/assets'
import { createCanvas, readCanvas, saveCanvas } from '../../src/api/canvases'
import { link, node } from '../../src/model/sample-graph'
import type { Dataflow, DataflowNode, Id } from '../../src/model/types'
import { accessibilityFaults } from './accessibility'
import { openPage } from './chromium'
import { type Program, startProgram } from './program'

/** Selections on a picture of 960 × 720, against the built program. */
let program: Program
let page: Page & { problems: string[] }
let canvasId: Id

const photo = new File(
  [readFileSync(join(import.meta.dirname, '../pictures/vase2.jpg'))],
  'vase.jpg',
  { type: 'image/jpeg' },
)
const [pictureId, maskId] = ['1', '2'].map(
  digit => digit.repeat(8) + '-0000-4000-8000-'.padEnd(28, '0'),
)

beforeAll(async () => {
  program = await startProgram()
})
afterAll(() => program.stop())
beforeEach(async () => {
  page = await openPage()
  await page.goto(program.startAddress)
  const canvas = await createCanvas(program.request)
  canvasId = canvas.id
  const { assetId } = await uploadAsset(program.request, canvasId, photo)
  const nodes = [
    node(pictureId, 'image-display', { x: 100, y: 120, assetId, assetIds: [assetId] }),
    node(maskId, 'mask-editor', { x: 700, y: 120 }),
  ]
  const wire = { ...link(`${pictureId}.output`, `${maskId}.source`), id: pictureId }
  const dataflow: Dataflow = { nodes, links: [wire] }
  await saveCanvas(program.request, { ...canvas, state: { ...canvas.state, dataflow } })
  await page.goto(`${program.origin}/playground/ai-edit?id=${canvasId}`)
  await open()
})

const room = () => page.getByRole('dialog', { name: '蒙版选区编辑器' })
const press = (name: string) => room().getByRole('button', { name, exact: true }).click()

async function open(): Promise<void> {
  await page.getByTitle('双击编辑蒙版').dblclick()
  await room().getByRole('button', { name: /^选区/ }).first().waitFor()
}

/** Draws from one place of the picture to another, both in shares of its sides. */
async function draw(from: [number, number], to: [number, number], key?: string): Promise<void> {
  const box = await page.locator('.picture-surface img').boundingBox()
  if (!box) throw new Error('no picture')
  const place = ([x, y]: [number, number]) =>
    [box.x + x * box.width, box.y + y * box.height] as const
  if (key) await page.keyboard.down(key)
  await page.mouse.move(...place(from))
  await page.mouse.down()
  await page.mouse.move(...place(to), { steps: 5 })
  await page.mouse.up()
  if (key) await page.keyboard.up(key)
}

async function published(): Promise<DataflowNode> {
  await press('完成并发布输出')
  await room().waitFor({ state: 'detached' })
  await page.getByText(/^\d 个选区$/).waitFor()
  await page.waitForTimeout(300)
  const { canvas } = await readCanvas(program.request, canvasId)
  const dataflow = canvas.state.dataflow as Dataflow
  return dataflow.nodes.find(({ id }) => id === maskId) as DataflowNode
}

/** The colours of a published mask at these places, as red, green, blue and alpha. */
const coloursOf = (assetId: Id, places: [number, number][]) =>
  page.evaluate(
    async ([address, points]) => {
      const image = new Image()
      image.src = address
      await image.decode()
      const canvas = document.createElement('canvas')
      Object.assign(canvas, { width: image.naturalWidth, height: image.naturalHeight })
      const context = canvas.getContext('2d') as CanvasRenderingContext2D
      context.drawImage(image, 0, 0)
      return points.map(([x, y]) =>
        [...context.getImageData(x * canvas.width, y * canvas.height, 1, 1).data].join(),
      )
    },
    [`/api/ai-canvases/${canvasId}/assets/${assetId}`, places] as const,
  )
const [white, black] = ['255,255,255,255', '0,0,0,255']

test('shapes replace, add and take away, and are published as masks of the picture', async () => {
  await draw([0.1, 0.1], [0.3, 0.3])
  await draw([0.4, 0.4], [0.8, 0.8])
  await draw([0.5, 0.5], [0.6, 0.6], 'Control')
  await press('椭圆')
  await draw([0.05, 0.6], [0.25, 0.9], 'Shift')
  await press('新建选区')
  await press('画笔')
  await draw([0.5, 0.2], [0.9, 0.2])
  expect(await accessibilityFaults(page)).toEqual([])

  const { selections = [], publishedSelectionId, outputRevision, status } = await published()
  expect(selections).toMatchObject([
    { name: '选区 1', width: 960, height: 720 },
    { name: '选区 2', width: 960, height: 720 },
  ])
  expect([publishedSelectionId, outputRevision, status]).toEqual([selections[1].id, 1, 'ready'])
  const places: [number, number][] = [
    [0.2, 0.2],
    [0.45, 0.45],
    [0.55, 0.55],
    [0.15, 0.75],
    [0.06, 0.62],
  ]
  const colours = await coloursOf(selections[0].assetId, places)
  expect(colours).toEqual([black, white, black, white, black])
  expect(
    await coloursOf(selections[1].assetId, [
      [0.7, 0.2],
      [0.7, 0.3],
    ]),
  ).toEqual([white, black])
  expect(page.problems).toEqual([])
})

test('unpublished work is there again, also when the browser has no room for it', async () => {
  await page.evaluate(() => {
    Storage.prototype.setItem = () => {
      throw new DOMException('full', 'QuotaExceededError')
    }
  })
  await draw([0.1, 0.1], [0.5, 0.5])
  await page.keyboard.press('Escape')
  await room().waitFor({ state: 'detached' })
  await open()
  await press('新建选区')
  await press('选区 1')
  const { selections = [] } = await published()
  expect(selections).toHaveLength(1)
  expect(
    await coloursOf(selections[0].assetId, [
      [0.3, 0.3],
      [0.7, 0.7],
    ]),
  ).toEqual([white, black])

  await page.reload()
  await open()
  await press('新建选区')
  await draw([0.6, 0.6], [0.9, 0.9])
  // The draft is kept while the page goes, too.
  await page.reload()
  await open()
  const next = (await published()).selections ?? []
  expect(next.map(({ name }) => name)).toEqual(['选区 1', '选区 2'])
  expect(next[0].assetId, 'not drawn on, not stored again').toBe(selections[0].assetId)
})

test('eight steps can be taken back, and nothing selected is nothing to publish', async () => {
  const undo = room().getByRole('button', { name: '撤销选区编辑' })
  for (let i = 0; i < 9; i++) await draw([0.1 * i, 0.1], [0.1 * i + 0.1, 0.3])
  for (let i = 0; i < 8; i++) await page.keyboard.press('Control+z')
  expect(await undo.isDisabled()).toBe(true)
  await draw([0, 0], [1, 1], 'Control')
  await press('完成并发布输出')
  await page.getByText('请先制作至少一个非空选区').waitFor()

  await press('魔棒')
  await page.locator('.picture-surface').click({ position: { x: 1000, y: 100 } })
  await page.getByText('选区已更新').waitFor()
  const { selections = [] } = await published()
  expect(
    await coloursOf(selections[0].assetId, [
      [0.8, 0.05],
      [0.35, 0.65],
    ]),
  ).toEqual([white, black])
})
