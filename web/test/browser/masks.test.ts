import { beforeEach, expect, test } from 'vitest'
import { graphOf, link, node, nodeOf } from '../../src/model/sample-graph'
import type { DataflowNode, Id } from '../../src/model/types'
import { accessibilityFaults } from './accessibility'
import { allStored } from './chromium'
import {
  addPicture,
  coloursOf as colours,
  draw as drag,
  numbered,
  openGraph,
  readGraph,
  storeCanvases,
} from './stored-canvas'

/** Selections on a picture of 960 × 720, against the built program. */
const stored = storeCanvases()
const [pictureId, maskId] = [1, 2].map(numbered)

beforeEach(async () => {
  const assetId = await addPicture(stored, 'vase2')
  const nodes = [
    node(pictureId, 'image-display', { x: 100, y: 120, assetId, assetIds: [assetId] }),
    node(maskId, 'mask-editor', { x: 700, y: 120 }),
  ]
  const wire = { ...link(`${pictureId}.output`, `${maskId}.source`), id: pictureId }
  await openGraph(stored, graphOf(nodes, [wire]))
  await open()
})

const room = () => stored.page.getByRole('dialog', { name: '蒙版选区编辑器' })
const press = (name: string) => room().getByRole('button', { name, exact: true }).click()

async function open(): Promise<void> {
  await stored.page.getByTitle('双击编辑蒙版').dblclick()
  await room().getByRole('button', { name: /^选区/ }).first().waitFor()
}

async function draw(from: number[], to: number[], key?: string): Promise<void> {
  if (key) await stored.page.keyboard.down(key)
  await drag(stored, from, to)
  if (key) await stored.page.keyboard.up(key)
}

async function published(): Promise<DataflowNode> {
  await press('完成并发布输出')
  await room().waitFor({ state: 'detached' })
  await stored.page
    .getByText(/^\d 个选区$/)
    .first()
    .waitFor()
  await allStored(stored.page)
  return nodeOf(await readGraph(stored), maskId)
}

/** The colours of a published mask at these places, as texts. */
const coloursOf = async (assetId: Id, places: number[][]) =>
  (await colours(stored, assetId, places)).map(String)
const [white, black] = ['255,255,255,255', '0,0,0,255']

test('shapes replace, add and take away, and are published as masks of the picture', async () => {
  const { page } = stored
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
  const { page } = stored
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
  const { page } = stored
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
