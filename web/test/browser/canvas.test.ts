import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Locator, Page } from 'playwright-core'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { createCanvas, readCanvas, saveCanvas } from '../../src/api/canvases'
import { link, node } from '../../src/model/sample-graph'
import type { Box, Dataflow, DataflowNode, Id, NodeKind } from '../../src/model/types'
import { accessibilityFaults } from './accessibility'
import { allStored, openPage } from './chromium'
import { type Program, startProgram } from './program'

/** What a user does on the stage, against the built program. */
let program: Program
let page: Page & { problems: string[] }

beforeAll(async () => {
  program = await startProgram()
})
afterAll(() => program.stop())
beforeEach(async () => {
  page = await openPage()
  await page.goto(program.startAddress)
})

const uuid = (digit: number) => `00000000-0000-4000-8000-${String(digit).padStart(12, '0')}`

/** Node `n` stands in the n-th column of 400, below the bars. */
const at = (index: number, kind: NodeKind, fields: Partial<DataflowNode> = {}) =>
  node(uuid(index), kind, { x: 100 + (index - 1) * 400, y: 120, width: 280, ...fields })

const wire = (id: number, from: [number, string], to: [number, string]) => ({
  ...link(`${uuid(from[0])}.${from[1]}`, `${uuid(to[0])}.${to[1]}`),
  id: uuid(id),
})

/** Opens a canvas with this graph at 100 %. */
async function open(dataflow: Dataflow): Promise<Id> {
  const canvas = await createCanvas(program.request)
  await saveCanvas(program.request, { ...canvas, state: { ...canvas.state, dataflow } })
  await page.goto(`${program.origin}/playground/ai-edit?id=${canvas.id}`)
  await page.getByRole('application', { name: '画布' }).waitFor()
  await page.getByText('正在恢复画布…').waitFor({ state: 'detached' })
  return canvas.id
}

/** The graph as the server holds it in the end. */
async function stored(id: Id): Promise<Dataflow> {
  await allStored(page)
  const { canvas } = await readCanvas(program.request, id)
  return canvas.state.dataflow as Dataflow
}

const card = (index: number) => page.locator(`.card[data-id="${uuid(index)}"]`)
const port = (index: number, id: string) => card(index).locator(`[data-port="${id}"]`)

async function middleOf(target: Locator): Promise<[number, number]> {
  const box = await target.boundingBox()
  if (!box) throw new Error('nothing to press')
  return [box.x + box.width / 2, box.y + box.height / 2]
}

type Place = Locator | [number, number]
const placeOf = (place: Place) => (Array.isArray(place) ? place : middleOf(place))

async function drag(from: Place, to: Place, button: 'left' | 'right' = 'left'): Promise<void> {
  await page.mouse.move(...(await placeOf(from)))
  await page.mouse.down({ button })
  await page.mouse.move(...(await placeOf(to)), { steps: 6 })
  await page.mouse.up({ button })
}

const picture = readFileSync(join(import.meta.dirname, '../pictures/tin1.jpg'))

test('the first thing added makes the canvas, which is there again after a reload', async () => {
  const calls: string[] = []
  page.on('request', request => {
    const { pathname } = new URL(request.url())
    if (request.method() !== 'GET') calls.push(`${request.method()} ${pathname}`)
  })
  await page.goto(`${program.origin}/playground/ai-edit`)
  await page.getByText('空白画布').waitFor()
  expect(await accessibilityFaults(page)).toEqual([])
  await page.getByRole('button', { name: '展开侧栏' }).hover()
  await page.getByRole('button', { name: '文本', exact: true }).click()
  await page.locator('.card').waitFor()
  await page.waitForURL(/\?id=/)
  await allStored(page)
  const id = new URL(page.url()).searchParams.get('id') ?? ''
  expect(calls).toEqual(['POST /api/ai-canvases', `PATCH /api/ai-canvases/${id}`])

  await page.reload()
  await page.locator('.card').dblclick()
  await page.keyboard.type('明前头采')
  await page.keyboard.press('Control+Enter')
  const { nodes } = await stored(id)
  expect(nodes).toMatchObject([{ kind: 'text-display', width: 280, prompt: '明前头采' }])
  expect(page.problems).toEqual([])
})

test('wires are pulled, refused, replaced, dropped on the stage and cut', async () => {
  const id = await open({
    nodes: [
      at(1, 'text-display', { height: 210, prompt: '一' }),
      at(2, 'ai-image-openai'),
      at(3, 'text-display', { height: 210, prompt: '二', y: 500 }),
      at(4, 'ai-image-openai', { x: 1100 }),
    ],
    links: [wire(10, [1, 'output'], [2, 'prompt'])],
  })
  await drag(port(1, 'output'), port(2, 'source'))
  await page.getByText('端口类型不匹配').waitFor()
  await drag(port(2, 'images'), port(4, 'source'))
  await page.getByText('请先选定一张图片，再连接到单图接口。').waitFor()
  expect((await stored(id)).links).toHaveLength(1)

  await drag(port(3, 'output'), port(2, 'prompt'))
  await page.getByText('这个输入已有连接。替换后会断开原连线，确定继续吗？').waitFor()
  await page.getByRole('button', { name: '继续' }).click()
  const { links } = await stored(id)
  expect(links.map(({ from }) => from.nodeId)).toEqual([uuid(3)])

  await drag(port(1, 'output'), [300, 600])
  const dropped = (await stored(id)).nodes.at(-1)
  expect(dropped).toMatchObject({ kind: 'text-display', prompt: '一' })

  await drag(port(2, 'images'), port(4, 'reference'))
  // Two wires cross this line; one step brings both back.
  await drag([850, 60], [850, 860], 'right')
  expect((await stored(id)).links).toHaveLength(1)
  await page.keyboard.press('Control+z')
  expect((await stored(id)).links).toHaveLength(3)
  expect(page.problems).toEqual([])
})

test('from afar a wire ends at the port on which it is dropped', async () => {
  const id = await open({
    nodes: [at(1, 'ai-image-openai'), at(2, 'ai-image-openai')],
    links: [],
  })
  await page.mouse.move(500, 300)
  await page.mouse.wheel(0, 1500)
  await page.locator('.stage[data-level="macro"]').waitFor()
  await card(1).hover()
  const output = await port(1, 'images').boundingBox()
  if (!output) throw new Error('The port is not shown')
  // A little below what can be seen of it.
  await page.mouse.move(output.x + output.width / 2, output.y + output.height * 1.3)
  await page.mouse.down()
  await page.mouse.move(...(await middleOf(card(2))))
  await page.mouse.move(...(await middleOf(port(2, 'reference'))))
  await page.mouse.up()
  expect((await stored(id)).links).toMatchObject([{ to: { portId: 'reference' } }])
})

test('things are picked, moved, copied, deleted and brought back', async () => {
  const id = await open({
    nodes: [1, 2, 3].map(index => at(index, 'text-display', { height: 210, prompt: `${index}` })),
    links: [wire(10, [1, 'output'], [2, 'text'])],
  })
  const places = async () => (await stored(id)).nodes.map(({ x, y }) => [x, y])

  // Drawn downwards the frame has to hold a card whole, drawn upwards it only has to touch it.
  await drag([60, 80], [600, 400])
  expect(await page.locator('.card.is-selected').count()).toBe(1)
  await drag([600, 400], [60, 80])
  expect(await page.locator('.card.is-selected').count()).toBe(2)
  await page.mouse.click(300, 300)
  expect(await page.locator('.card.is-selected').count(), 'clicked it is meant alone').toBe(1)

  await drag([600, 400], [60, 80])
  await drag([300, 300], [340, 330])
  expect(await places()).toEqual([
    [140, 150],
    [540, 150],
    [900, 120],
  ])
  await page.keyboard.press('Control+c')
  await page.keyboard.press('Control+v')
  expect((await stored(id)).links).toHaveLength(2)
  expect((await places()).slice(3)).toEqual([
    [168, 178],
    [568, 178],
  ])
  await page.keyboard.press('Delete')
  expect(await places()).toHaveLength(3)

  await page.mouse.click(300, 300)
  await page.keyboard.press('Delete')
  await page.getByText('删除后会断开 1 个下游连接，保留已有结果。继续吗？').waitFor()
  await page.keyboard.press('Escape')
  expect(await places()).toHaveLength(3)

  for (let step = 0; step < 3; step++) await page.keyboard.press('Control+z')
  expect(await places()).toEqual([
    [100, 120],
    [500, 120],
    [900, 120],
  ])
  await page.keyboard.press('Control+Shift+z')
  expect((await places())[0]).toEqual([140, 150])

  // By keys alone.
  await page.keyboard.press('Escape')
  for (const index of [1, 2]) {
    await card(index).focus()
    await page.keyboard.press(index === 1 ? 'Enter' : 'Shift+Enter')
  }
  expect(await page.locator('.card.is-selected').count()).toBe(2)
  expect(page.problems).toEqual([])
})

test('with a hundred cards selected the canvas stays in sight, its tools in reach, and cards are copied', async () => {
  const nodes = Array.from({ length: 100 }, (_, index) =>
    at(index + 1, 'text-display', {
      x: (index % 10) * 300,
      y: Math.floor(index / 10) * 260,
      width: 240,
      prompt: '茶',
    }),
  )
  const id = await open({ nodes, links: [] })
  await page.getByRole('button', { name: '适应全部对象' }).click()
  await page.waitForTimeout(400)
  await page.keyboard.press('Control+a')
  expect(await page.evaluate(() => String(getSelection())), 'no bar is marked').toBe('')

  // Words marked in the assistant's bar are let go by the next press on the stage.
  await page.evaluate(() => {
    const words = document.querySelector('.assistant')
    if (words) getSelection()?.selectAllChildren(words)
  })
  await page.mouse.move(1400, 770)
  await page.mouse.down()
  await page.mouse.move(90, 20, { steps: 4 })
  await page.mouse.up()
  await expect.poll(() => page.locator('.card.is-selected').count()).toBe(100)
  const assistant = await page.getByRole('complementary', { name: '画布助手' }).boundingBox()
  expect(assistant?.height).toBeLessThan(300)
  await page.keyboard.press('Control+c')
  await page.keyboard.press('Control+v')
  await expect.poll(() => page.locator('.card').count()).toBe(200)
  await page.getByRole('button', { name: '成组', exact: true }).click()
  expect((await stored(id)).groups?.[0].memberIds).toHaveLength(100)

  // From afar there is little room for the name, yet it is seen while it is written.
  await page.keyboard.press('F2')
  const name = await page.getByRole('textbox', { name: '分组名称' }).boundingBox()
  expect(name?.height).toBeGreaterThan(12)
})

test('words of cards are copied, and moving the canvas pastes none', async () => {
  const messages = [{ id: uuid(9), role: 'assistant' as const, content: '一盏清茶' }]
  const id = await open({
    nodes: [
      at(1, 'text-display', { height: 210, prompt: '晨雾' }),
      at(2, 'ai-chat', { messages }),
      at(3, 'image-prompt-extract'),
    ],
    links: [],
  })
  const field = page.getByRole('textbox', { name: '提取的 AI 提示词' })
  const copyTo = async (expected: string) => {
    await page.keyboard.press('Control+c')
    await field.click()
    await page.keyboard.press('Control+v')
    await expect.poll(() => field.inputValue()).toBe(expected)
  }
  await page.mouse.click(120, 300)
  await copyTo('晨雾')

  const { x, y, width, height } = (await page.getByText('一盏清茶').boundingBox()) as Box
  await page.mouse.move(x + 1, y + height / 2)
  await page.mouse.down()
  await page.mouse.move(x + width, y + height / 2, { steps: 4 })
  await page.mouse.up()
  await copyTo('晨雾一盏清茶')
  expect((await stored(id)).nodes[1].x).toBe(500)

  await page.mouse.click(120, 300)
  await page.keyboard.press('Control+c')
  await field.hover()
  const release = page.evaluate(
    () =>
      new Promise(resolve =>
        window.addEventListener('mouseup', event => resolve(event.defaultPrevented)),
      ),
  )
  await page.mouse.down({ button: 'middle' })
  await page.mouse.move(400, 600, { steps: 3 })
  await page.mouse.up({ button: 'middle' })
  expect(await release).toBe(true)

  await open({ nodes: [at(1, 'text-display')], links: [] })
  await page.locator('.stage').focus()
  await page.keyboard.press('Control+v')
  await page.getByText('请先分享到共享资源库').waitFor()
})

test('notes and groups are written on, and move as one', async () => {
  const id = await open({ nodes: [at(1, 'text-display', { height: 210 })], links: [] })
  await page.getByRole('button', { name: '展开侧栏' }).hover()
  await page.getByRole('button', { name: '标注' }).click()
  await page.keyboard.type('先给 4:5')
  await page.getByRole('textbox', { name: '标注字号' }).fill('300')
  await page.keyboard.press('Enter')
  await page.mouse.click(1200, 300)
  const [note] = (await stored(id)).notes ?? []
  expect(note).toMatchObject({ text: '先给 4:5', fontSize: 256 })

  await page.keyboard.press('Control+z')
  await page.mouse.click(200, 200)
  await page.locator('.note').click({ modifiers: ['Shift'] })
  await page.getByRole('button', { name: '成组' }).click()
  await page.keyboard.press('F2')
  await page.keyboard.type('口播')
  await page.keyboard.press('Enter')
  const before = await stored(id)
  expect(before.groups).toMatchObject([{ title: '口播', memberIds: [uuid(1), note.id] }])

  await drag(page.getByText('口播'), [300, 300])
  const after = await stored(id)
  const shift = { x: after.nodes[0].x - before.nodes[0].x, y: after.nodes[0].y - before.nodes[0].y }
  expect(shift.x).not.toBe(0)
  expect(after.notes?.[0].x).toBeCloseTo((before.notes?.[0].x ?? 0) + shift.x)
  expect(after.notes?.[0].y).toBeCloseTo((before.notes?.[0].y ?? 0) + shift.y)
  expect(page.problems).toEqual([])
})

test('a wire that lies in a group can be deleted alone', async () => {
  const id = await open({
    nodes: [1, 2].map(index => at(index, 'text-display', { height: 210 })),
    links: [wire(3, [1, 'output'], [2, 'text'])],
    groups: [{ id: uuid(4), memberIds: [uuid(1), uuid(2)] }],
  })
  await page.mouse.click(...(await middleOf(page.locator('.wire-line'))))
  await page.keyboard.press('Delete')
  const { nodes, links } = await stored(id)
  expect([nodes.length, links.length]).toEqual([2, 0])
})

test('beside others a card of a group stands for its group, and is never in two', async () => {
  const id = await open({
    nodes: [1, 2, 3].map(index => at(index, 'text-display', { height: 210 })),
    links: [],
    groups: [{ id: uuid(4), memberIds: [uuid(1), uuid(2)] }],
  })
  await card(1).click()
  await page.waitForTimeout(500) // else it would be a double click
  await card(1).click()
  await card(3).click({ modifiers: ['Shift'] })
  await page.keyboard.press('Control+g')
  const { groups = [] } = await stored(id)
  expect(groups.map(({ memberIds }) => memberIds)).toEqual([[uuid(1), uuid(2), uuid(3)]])
})

test('a second window that only looks leaves the first one alone, one that writes is told', async () => {
  const id = await open({ nodes: [at(1, 'text-display', { height: 210 })], links: [] })
  const second = await openPage()
  await second.goto(program.startAddress)
  await second.goto(page.url())
  const seen = second.locator(`.card[data-id="${uuid(1)}"]`)
  await seen.click()
  await second.waitForTimeout(800)

  await drag(card(1), [500, 500])
  const moved = (await stored(id)).nodes[0]
  expect(moved.x).toBeGreaterThan(200)
  expect(await page.locator('.save-alert').count()).toBe(0)

  await seen.click()
  await second.keyboard.press('Delete')
  await second.getByText('画布已有新版本，请先复制需要保留的修改，再重新打开').waitFor()
  await drag(card(1), [700, 400])
  expect((await stored(id)).nodes[0].x).toBeGreaterThan(moved.x)
  expect(await page.locator('.save-alert').count()).toBe(0)
  await second.close()
})

test('files arrive by drop, clipboard and picker, and say why when they cannot', async () => {
  const id = await open({ nodes: [], links: [] })
  const send = (event: 'drop' | 'paste', name: string, type: string, content: Buffer) =>
    page.evaluate(
      ([kind, fileName, mimeType, base64]) => {
        const bytes = Uint8Array.from(atob(base64), letter => letter.charCodeAt(0))
        const data = new DataTransfer()
        data.items.add(new File([bytes], fileName, { type: mimeType }))
        const stage = document.querySelector('.stage')
        const options = { bubbles: true, cancelable: true, clientX: 200, clientY: 150 }
        stage?.dispatchEvent(
          kind === 'drop'
            ? new DragEvent('drop', { ...options, dataTransfer: data })
            : new ClipboardEvent('paste', { ...options, clipboardData: data }),
        )
      },
      [event, name, type, content.toString('base64')] as const,
    )
  const names = () => page.locator('.caption').allTextContents()

  await send('drop', '茶.jpg', 'image/jpeg', picture)
  await expect.poll(names).toEqual(['茶.jpg720 × 900'])
  const [dropped] = (await stored(id)).nodes
  expect(dropped).toMatchObject({ kind: 'image-display', x: 200, y: 150 })

  await send('paste', '茶 2.jpg', 'image/jpeg', picture)
  await expect.poll(names).toHaveLength(2)
  await page.getByRole('button', { name: '展开侧栏' }).hover()
  const chooser = page.waitForEvent('filechooser')
  await page.getByRole('button', { name: '添加素材' }).click()
  await (await chooser).setFiles({
    name: '稿.txt',
    mimeType: 'text/plain',
    buffer: Buffer.from('好'),
  })
  await page.getByRole('article').getByText('稿.txt').waitFor()
  expect((await stored(id)).nodes.at(-1)).toMatchObject({ kind: 'file-link', transcript: '好' })

  await send('drop', '表.xlsx', 'application/zip', Buffer.from('PK'))
  await page.locator('.status-line').waitFor()
  expect((await stored(id)).nodes).toHaveLength(3)
})

test('a pasted picture comes into sight, however full the stage is, unless somebody writes there', async () => {
  const columns = [1, 2, 3, 4].map(n => at(n, 'text-display', { y: -1500, height: 3000 }))
  await open({ nodes: [...columns, at(5, 'ai-image-openai', { x: 500 })], links: [] })
  const paste = () =>
    page.evaluate(base64 => {
      const bytes = Uint8Array.from(atob(base64), letter => letter.charCodeAt(0))
      const clipboardData = new DataTransfer()
      clipboardData.items.add(new File([bytes], '茶.jpg', { type: 'image/jpeg' }))
      const options = { clipboardData, bubbles: true, cancelable: true }
      document.activeElement?.dispatchEvent(new ClipboardEvent('paste', options))
    }, picture.toString('base64'))
  const left = async () => (await page.locator('.caption').last().boundingBox())?.x
  await card(5).getByRole('textbox').click()
  await paste()
  await page.locator('.caption').waitFor({ state: 'attached' })
  await page.waitForTimeout(500)
  expect(await left(), 'the view stays').toBeLessThan(0)

  await page.locator('.stage').focus()
  await paste()
  await expect.poll(left).toBeGreaterThan(0)
})

test('copied cards are pasted where the stage has been moved to', async () => {
  await open({ nodes: [at(1, 'text-display', { height: 210 })], links: [] })
  await page.mouse.click(120, 300)
  await page.keyboard.press('Control+c')
  await page.mouse.move(1300, 700)
  await page.mouse.down({ button: 'middle' })
  await page.mouse.move(100, 300, { steps: 3 })
  await page.mouse.up({ button: 'middle' })
  const place = async () => page.locator('.card.is-selected').boundingBox()
  await page.keyboard.press('Control+v')
  await expect.poll(async () => (await place())?.x).toBeGreaterThan(400)
  const { x, y } = (await place()) as Box
  await page.keyboard.press('Control+v')
  await expect.poll(place).toMatchObject({ x: x + 28, y: y + 28 })
})

test('the view is zoomed and moved, and the canvas keeps its look', async () => {
  const id = await open({
    nodes: [at(1, 'ai-image-openai', { prompt: '竹影' }), at(2, 'text-display')],
    links: [],
  })
  const zoom = () => page.getByTitle('恢复 100%').textContent()
  await page.mouse.move(700, 450)
  for (let step = 0; step < 10; step++) await page.mouse.wheel(0, 100)
  await expect.poll(zoom).toBe('37%')
  await page.getByRole('button', { name: '缩小画布' }).click()
  await expect.poll(() => card(1).locator('.afar b').isVisible()).toBe(true)
  await page.getByTitle('恢复 100%').click()
  await expect.poll(zoom).toBe('100%')

  const [before] = await middleOf(card(1))
  await page.locator('.stage').focus()
  await page.keyboard.down('Space')
  await drag(card(1), [600, 500])
  await page.keyboard.up('Space')
  expect((await middleOf(card(1)))[0]).not.toBe(before)
  expect((await stored(id)).nodes[0].x).toBe(100)

  await page.getByRole('button', { name: '画布背景' }).click()
  await page.getByRole('menuitemradio', { name: '网格' }).click()
  await page.getByRole('button', { name: '连线样式' }).click()
  await page.getByRole('menuitemradio', { name: '折线' }).click()
  await page.getByRole('button', { name: '适应全部对象' }).click()
  const fitted = await zoom()
  // The view is saved when it has rested.
  await page.waitForTimeout(700)
  expect((await stored(id)).wireStyle).toBe('rounded')
  await page.reload()
  await page.locator('.stage[data-background="grid"]').waitFor()
  await expect.poll(zoom).toBe(fitted)
  expect(page.problems).toEqual([])
})

test("a picture's address arrives by Firefox's own type", async () => {
  const id = await open({ nodes: [], links: [] })
  await page.locator('.stage').evaluate(
    (stage, address) => {
      const dataTransfer = new DataTransfer()
      dataTransfer.setData('text/x-moz-url', `${address}\n茶`)
      const options = { bubbles: true, cancelable: true, clientX: 200, clientY: 150, dataTransfer }
      stage.dispatchEvent(new DragEvent('drop', options))
    },
    `data:image/jpeg;base64,${picture.toString('base64')}`,
  )
  await page.locator('.face img').waitFor()
  expect((await stored(id)).nodes).toMatchObject([{ kind: 'image-display', x: 200, y: 150 }])
})

test('a small picture of the program arrives whole', async () => {
  const id = await open({ nodes: [], links: [] })
  const names = () => page.locator('.caption').allTextContents()
  const drop = (address: string) =>
    page.locator('.stage').evaluate((stage, source) => {
      const dataTransfer = new DataTransfer()
      dataTransfer.setData('text/html', `<img src="${source}">`)
      const options = { bubbles: true, cancelable: true, clientX: 200, clientY: 150, dataTransfer }
      stage.dispatchEvent(new DragEvent('drop', options))
    }, address)
  await drop(`data:image/jpeg;base64,${picture.toString('base64')}`)
  await expect.poll(names).toEqual(['拖入的图像720 × 900'])
  const [{ assetId }] = (await stored(id)).nodes
  await drop(`${program.origin}/api/ai-canvases/${id}/assets/${assetId}?thumb=1&w=128`)
  await expect.poll(names).toEqual(['拖入的图像720 × 900', '拖入的图像720 × 900'])
})

test('the keyboard alone reaches, shows and deletes what has the focus, and a held Enter presses nothing', async () => {
  const id = await open({
    nodes: [
      at(1, 'text-display', { height: 210, prompt: '一', x: -900, y: -700 }),
      at(2, 'text-display', { height: 210, prompt: '二', x: 300 }),
      at(3, 'text-display', { height: 210, prompt: '三', x: 700 }),
    ],
    links: [],
    notes: [{ id: uuid(4), x: 300, y: 500, width: 200, text: '标注' }],
    groups: [{ id: uuid(5), memberIds: [uuid(2), uuid(3)] }],
  })
  const hasFocus = (target: Locator) => target.evaluate(own => own === document.activeElement)
  const tabTo = async (target: Locator) => {
    for (let i = 0; i < 40 && !(await hasFocus(target)); i++) await page.keyboard.press('Tab')
    expect(await hasFocus(target)).toBe(true)
  }

  // The first card lies to the left of the stage and above it.
  await page.getByRole('application', { name: '画布' }).focus()
  await tabTo(card(1))
  await expect.poll(async () => (await card(1).boundingBox())?.x).toBeGreaterThan(60)
  expect((await card(1).boundingBox())?.y).toBeGreaterThan(60)

  await card(2).focus()
  await page.keyboard.press('Enter')
  await tabTo(card(3))
  await page.keyboard.press('Delete')
  await card(3).waitFor({ state: 'detached' })
  expect(await card(2).count()).toBe(1)

  const note = page.getByRole('note')
  await tabTo(note)
  await page.keyboard.press('Enter')
  await page.keyboard.press('Enter')
  await page.keyboard.type('明前')
  await page.keyboard.press('Control+Enter')
  const { nodes, notes } = await stored(id)
  expect(nodes.map(({ prompt }) => prompt)).toEqual(['一', '二'])
  expect(notes?.[0].text).toBe('标注明前')

  // Playwright tells a key that is pressed again before it was let go as held.
  const button = page.getByRole('button', { name: '缩小画布' })
  await button.focus()
  const zoom = () =>
    page.locator('.layer').evaluate(layer => (layer as HTMLElement).style.transform)
  await page.keyboard.down('Enter')
  await page.waitForTimeout(400)
  const once = await zoom()
  await page.keyboard.down('Enter')
  await page.keyboard.down('Enter')
  await page.waitForTimeout(400)
  await page.keyboard.up('Enter')
  expect(await zoom()).toBe(once)
})
