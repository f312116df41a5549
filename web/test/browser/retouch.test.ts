import { expect, test } from 'vitest'
import { graphOf, link, node, nodeOf } from '../../src/model/sample-graph'
import type { Id } from '../../src/model/types'
import { accessibilityFaults } from './accessibility'
import { allStored } from './chromium'
import {
  addPicture,
  coloursOf,
  draw,
  numbered,
  openGraph,
  readGraph,
  storeCanvases,
  waitForGraph,
} from './stored-canvas'

/** Edits of a part of a picture, against the built program and played AI services. */
const stored = storeCanvases()
const [pictureId, editId, editedId] = [1, 2, 3].map(numbered)

const print = (id: Id, ...assetIds: Id[]) =>
  node(id, 'image-display', { x: 100, y: 80, assetId: assetIds[0], assetIds })
const button = (name: string) => stored.page.getByRole('button', { name, exact: true })

async function choose(word: string): Promise<void> {
  await stored.page.locator(`[data-id="${pictureId}"] .face`).click()
  await button('更多图片操作').click()
  await stored.page.getByRole('menuitem', { name: word, exact: true }).click()
}

/** A model, or the size that it paints: the price hangs on both. */
async function pick(list: string, name: string): Promise<void> {
  await stored.page.getByRole('combobox', { name: list }).click()
  await stored.page.getByRole('option', { name }).first().click()
}

async function openPicture(name: string): Promise<Id> {
  const assetId = await addPicture(stored, name)
  await openGraph(stored, graphOf([print(pictureId, assetId)]))
  return assetId
}

test('a region goes back into its picture by itself, and a failure is not tried again', async () => {
  const { page } = stored
  const [source, ...edited] = await Promise.all(
    ['terr1', 'terr1', 'vase2'].map(name => addPicture(stored, name)),
  )
  const wires = [
    { ...link(`${pictureId}.output`, `${editId}.source`), id: numbered(5) },
    { ...link(`${editedId}.outputs`, `${editId}.edited`), id: numbered(6) },
  ]
  const nodes = [
    print(pictureId, source),
    node(editId, 'image-local-edit', { x: 760, y: 80, width: 320 }),
    { ...print(editedId, ...edited), y: 560 },
  ]
  await openGraph(stored, { nodes, links: wires })

  let refused = 0
  await page.route('**/assets', route => {
    const isComposite = route.request().postData()?.includes('local-edit-stitched')
    if (!isComposite || refused > 0) return route.fallback()
    refused += 1
    return route.fulfill({ status: 507, json: { error: '磁盘已满' } })
  })
  await page.getByTitle('双击框选局部区域').dblclick()
  await page.getByText('X:240 Y:180 · 480 × 360').waitFor()
  expect(await accessibilityFaults(page)).toEqual([])
  await page.getByRole('combobox', { name: '选区比例' }).click()
  await page.getByRole('option', { name: '1:1', exact: true }).click()
  await draw(stored, [0.5, 0.5], [0.1, 0.5])
  await page.getByText('X:0 Y:0 · 720 × 720').waitFor()
  await page.getByLabel('边缘柔和度').fill('0')
  await page.keyboard.press('Escape')
  await page.getByTitle('双击框选局部区域').dblclick()
  await page.getByText('X:240 Y:180 · 480 × 360').waitFor()
  await button('确认选区').click()

  await page.getByText('磁盘已满').waitFor()
  await page.getByText('待拼贴').first().waitFor()
  await button('下一张局部结果').click()
  const composite = await waitForGraph(stored, graph => nodeOf(graph, editId).assetId)
  expect(refused).toBe(1)
  const places = [
    [0.1, 0.5],
    [0.5, 0.5],
  ]
  const [[outside, inside], [before, replaced]] = [
    await coloursOf(stored, composite, places),
    await coloursOf(stored, source, places),
  ]
  expect(outside).toEqual(before)
  expect(inside).not.toEqual(replaced)

  await button('上一张局部结果').click()
  await waitForGraph(stored, graph => nodeOf(graph, editId).assetId !== composite)
})

test('only what was painted is erased, and the painting is there again', async () => {
  const { page } = stored
  const assetId = await openPicture('vase2')
  await choose('擦除')
  await page.getByLabel('画笔大小').fill('200')
  await draw(stored, [0.62, 0.74], [0.66, 0.74])
  // The button that was pressed is disabled now; the keys still work.
  await button('清空选区').click()
  await page.keyboard.press('Control+z')
  await expect.poll(() => button('清空选区').isEnabled()).toBe(true)
  // Right after a press the keys still belong to the control, for less than anybody needs to reach them.
  const keysAreBack = () => page.locator('.room:focus').waitFor()
  await button('补充要求').click()
  await page.getByRole('textbox', { name: '局部编辑要求' }).click()
  await page.getByLabel('画笔大小').click()
  await keysAreBack()
  await page.keyboard.press('r')
  await draw(stored, [0.1, 0.1], [0.2, 0.2])
  await page.keyboard.press('Control+z')
  // Held after a press on a button, Space moves the picture and paints nothing.
  await button('添加选区').click()
  await keysAreBack()
  const left = () =>
    page.locator('.picture-surface img').evaluate(img => img.getBoundingClientRect().left)
  const before = await left()
  await page.keyboard.down('Space')
  await draw(stored, [0.5, 0.5], [0.4, 0.5])
  await page.keyboard.up('Space')
  await expect.poll(left).toBeLessThan(before - 20)
  await button('适应画面').click()
  await draw(stored, [0.3, 0.3], [0.3, 0.3])
  expect(await accessibilityFaults(page)).toEqual([])
  await page.keyboard.press('Escape')
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  await page.reload()

  await choose('擦除')
  expect(await button('撤销选区').isDisabled()).toBe(true)
  await pick('擦除模型', 'Nano Banana 2')
  await pick('生成尺寸', '2K')
  await button('开始擦除').click()
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  const made = await waitForGraph(stored, ({ nodes }) => nodes[1]?.status === 'ready' && nodes[1])
  const places = [
    [0.15, 0.15],
    [0.38, 0.6],
    [0.64, 0.74],
  ]
  const source = await coloursOf(stored, assetId, places)
  const after = await coloursOf(stored, made.assetId ?? '', places)
  expect(after.slice(0, 2)).toEqual(source.slice(0, 2))
  const [red, , blue] = after[2]
  expect(red - blue, 'the orange ball is gone').toBeLessThan(60)
  expect(stored.orders).toBe(1)
  expect(JSON.parse(made.data?.imageEditJob ?? '').model).toMatchObject({
    label: 'Nano Banana 2',
    defaultResolution: '2K',
  })
})

test('a subject is pointed at and comes off its ground', async () => {
  const { page } = stored
  const card = print(pictureId, await addPicture(stored, 'vase2'))
  await openGraph(stored, graphOf([{ ...card, data: { sourceWidth: 960, sourceHeight: 720 } }]))
  await choose('抠图')
  const face = page.locator('.face')
  const box = await face.boundingBox()
  if (!box) throw new Error('no picture')
  for (const [x, y] of [
    [0.37, 0.6],
    [0.65, 0.75],
    [0.1, 0.1],
  ]) {
    await page.mouse.click(box.x + x * box.width, box.y + y * box.height)
  }
  await page.keyboard.press('Delete')
  await page.keyboard.press('Control+z')
  await button('1 个点').waitFor()
  await page.keyboard.press('Tab')
  await page.keyboard.type(' 白瓷瓶 ')
  expect(await accessibilityFaults(page)).toEqual([])
  await pick('抠图模型', 'Nano Banana Pro')
  await button('开始抠图').click()
  const made = await waitForGraph(stored, ({ nodes }) => nodes[1]?.status === 'ready' && nodes[1])
  expect(JSON.parse(made.data?.imageEditJob ?? '')).toMatchObject({
    mode: 'remove-bg',
    model: { label: 'Nano Banana Pro' },
    cutoutSubject: '白瓷瓶',
    annotations: [{ index: 1, note: '' }],
  })
  const [[, , , alpha]] = await coloursOf(stored, made.assetId ?? '', [[0.02, 0.02]])
  expect(alpha).toBe(0)
  expect((await readGraph(stored)).nodes).toHaveLength(2)
})

test('marks of an older canvas are edited on, and what is ordered for them is never ordered twice', async () => {
  const { page } = stored
  const assetId = await addPicture(stored, 'vase2')
  const markDraft = JSON.stringify({
    ...{ sourceAssetId: assetId, width: 960, height: 720, featherPercent: 5, description: '' },
    selection: { tool: 'rectangle', rect: null, strokes: [] },
    annotations: [{ id: 'a', index: 1, x: 620, y: 530, note: '换成青瓷' }],
  })
  const preview = { ...JSON.parse(markDraft), assetId, maskAssetId: assetId }
  const data = { markDraft, localImagePreview: JSON.stringify(preview) }
  await openGraph(stored, graphOf([{ ...print(pictureId, assetId), data }]))
  await page.locator('.face').click()
  await button('局部编辑').click()
  await button('对比原图').click()
  await draw(stored, [0.3, 0.3], [0.3, 0.3])
  await page.getByLabel('标记 2 的描述').fill('去掉')
  await page.keyboard.press('Enter')
  await page.getByText('2 · 去掉').waitFor()
  await page.keyboard.press('Control+z')
  await page.getByText('2 · 去掉').waitFor({ state: 'detached' })
  await page.keyboard.press('Control+y')
  await page.getByText('2 · 去掉').waitFor()
  expect(await accessibilityFaults(page)).toEqual([])
  await button('编辑标记 1').press('Delete')
  await page.getByText('1 · 去掉').waitFor()
  const release = stored.program.holdServices()
  await button('重新生成').click()
  await allStored(page)
  await page.reload()
  release()
  await button('采用局部编辑结果').click({ timeout: 40_000 })
  const [source, adopted] = await waitForGraph(
    stored,
    ({ nodes }) => nodes[1]?.data?.localImagePendingAdoption === false && nodes,
  )
  expect(source.data).toMatchObject({ localImageTask: null, localImagePreview: null })
  expect(adopted.imageVersions).toEqual([[assetId, adopted.assetId]])
  expect(stored.orders).toBe(1)
})

test('layers are hidden, renamed and joined to one picture', async () => {
  const { page } = stored
  const source = await addPicture(stored, 'vase2')
  const layer = await addPicture(stored, 'tin3w')
  const item = { visible: true, isBackground: false }
  const items = [
    { ...item, id: 'ground', assetId: source, name: '底图', order: 0, isBackground: true },
    { ...item, id: 'tin', assetId: layer, name: '图层 1', order: 1 },
  ]
  const imageLayerStack = { sourceAssetId: source, width: 960, height: 720, items }
  await openGraph(stored, graphOf([{ ...print(pictureId, source), imageLayerStack }]))
  await choose('分图层')
  await page.getByTitle('重命名图层 图层 1').click()
  await page.keyboard.type('茶罐')
  await page.keyboard.press('Enter')
  await page.getByTitle('重命名图层 茶罐').click()
  await page.getByLabel('重命名图层 茶罐').fill(' ')
  await page.keyboard.press('Enter')
  await page.getByTitle('重命名图层 图层 1').click()
  await page.keyboard.type('茶/罐')
  await page.keyboard.press('Enter')
  await button('隐藏图层 茶罐').click()
  await button('显示图层 茶罐').waitFor()
  expect(await accessibilityFaults(page)).toEqual([])
  await button('合并为单张图采用').click()
  const [card, made] = await waitForGraph(stored, ({ nodes }) => nodes[1] && nodes)
  expect(made.title).toBe('拆层合并')
  expect(card.imageLayerStack?.items, 'for the next combination').toHaveLength(2)
  const place = [[0.5, 0.5]]
  const merged = await coloursOf(stored, made.assetId ?? '', place)
  expect(merged).toEqual(await coloursOf(stored, source, place))
})
