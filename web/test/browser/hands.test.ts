import type { Locator, Page } from 'playwright-core'
import { beforeEach, expect, test } from 'vitest'
import { type EditTask, nothingSelected, taskModel } from '../../src/model/edits/tasks'
import { CanvasLimits } from '../../src/model/limits'
import { newId } from '../../src/model/new-id'
import { newNode } from '../../src/model/nodes/kinds'
import type { DataflowNode, NodeKind } from '../../src/model/types'
import { addressOf, openPage } from './chromium'
import { type PlayedCanvas, playCanvas } from './played-canvas'

/** What a hand does beside what is meant: one key or click too many pays for nothing and loses nothing. */
let page: Page & { problems: string[] }
let played: PlayedCanvas
/** How many pictures, films and answers were ordered. */
let orders: number
let generation: object
/** What a model says, once the test lets it. */
let reply: object | Promise<object>

const service = { modelIds: ['c'], defaultModelId: 'c', models: [{ id: 'c', label: '对话' }] }
const models = {
  models: [{ id: 'gpt-image-2', label: 'GPT Image 2', series: 'openai', resolutions: ['1K'] }],
  assistantModels: { chat: service },
}

beforeEach(async () => {
  page = await openPage()
  orders = 0
  generation = { state: 'completed', generation: { id: 'g' } }
  reply = { reply: '清茶一盏' }
  played = await playCanvas(page, ({ path }) => {
    if (path.endsWith('/dataflow-models')) return models
    if (path.endsWith('/progress')) return { phase: 'generating' }
    if (path === '/api/generate' || path.endsWith('/assistant')) orders += 1
    if (path.endsWith('/assistant')) return reply
    if (path.startsWith('/api/generate')) return generation
    if (path.endsWith('/dataflow-results')) return { assets: [{ id: `result${orders}` }] }
    return undefined
  })
})

const card = (kind: NodeKind, id: string, x: number, fields: Partial<DataflowNode> = {}) => ({
  ...newNode(kind, id, { x, y: 80 }),
  ...fields,
})
async function open(...nodes: DataflowNode[]) {
  played.graph = { nodes, links: [] }
  await page.goto(addressOf('/playground/ai-edit?id=c'))
  await page.locator('.card').first().waitFor()
}
const button = (name: string) => page.getByRole('button', { name, exact: true })

const middleOf = async (name: string) => {
  const box = await button(name).boundingBox()
  if (!box) throw new Error(`${name} is not shown`)
  return [box.x + box.width / 2, box.y + box.height / 2] as const
}
const count = () => page.getByRole('combobox', { name: '生成数量' })

test('what was pressed leaves the keys to the stage', async () => {
  await open(card('ai-image-openai', 'n', 200, { prompt: '山' }))
  await page.getByRole('button', { name: '参数与高级设置' }).click()
  await button('运行').click()
  await page.getByRole('img', { name: '生成结果' }).waitFor()
  for (const key of ['Space', 'Space']) await page.keyboard.press(key)

  const left = async () => (await page.locator('.card').first().boundingBox())?.x
  const before = await left()
  const [x, y] = await middleOf('运行')
  await page.mouse.move(x, y)
  // No hand is so quick: it would be the second half of the click on the same button.
  await page.waitForTimeout(600)
  await page.keyboard.down('Space')
  await page.mouse.down()
  await page.mouse.move(x + 100, y, { steps: 4 })
  await page.mouse.up()
  await page.keyboard.up('Space')
  await expect.poll(left).toBe((before ?? 0) + 100)

  // The key comes too late to move the view.
  await page.mouse.move(x + 100, y)
  await page.mouse.down()
  await page.keyboard.down('Space')
  await page.mouse.move(x + 300, y, { steps: 4 })
  await page.keyboard.up('Space')
  await page.mouse.up()

  await count().click()
  await page.getByRole('option', { name: '2 张' }).click()
  await page.keyboard.press('Control+z')
  await expect.poll(() => count().textContent()).toBe('1 张')

  await count().click()
  await page.getByRole('option', { name: '3 张' }).click()
  await page.keyboard.press('Tab')
  const isOnCard = () => page.evaluate(() => document.activeElement?.matches('.card *'))
  await expect.poll(isOnCard, { message: 'Tab goes on from there' }).toBe(true)
  expect(orders).toBe(1)
})

test('Delete spares the picture on which a frame is set, and no other card', async () => {
  await open(
    card('image-display', 'p', 200, { assetId: 'a', assetIds: ['a'] }),
    card('ai-image-openai', 'n', 700, { prompt: '山' }),
  )
  await page.locator('.card').first().click()
  await button('裁剪').click()
  await page.locator('.stage').focus()
  await page.keyboard.press('Delete')
  await page.locator('.ticket-run p').click()
  await page.keyboard.press('Delete')
  await expect.poll(() => played.graph.nodes.map(({ id }) => id)).toEqual(['p'])
})

test('who leaves a field by Tab and takes that back does not delete the card', async () => {
  await open(
    card('ai-image-openai', 'n', 200, { prompt: '山' }),
    card('text-display', 't', 700, { prompt: '山' }),
  )
  for (const id of ['n', 't']) {
    const written = page.locator(`[data-id="${id}"]`)
    await written.getByText('山').dblclick()
    await written.getByRole('textbox').pressSequentially('上的雪')
    await page.keyboard.press('Tab')
    await page.keyboard.press('Backspace')
  }
  await page.waitForTimeout(100)
  expect(await page.locator('.card').count()).toBe(2)
  await page.locator('[data-id="t"]').focus()
  await page.keyboard.press('Delete')
  await page.locator('[data-id="t"]').waitFor({ state: 'detached' })
})

test('who chooses or opens something while writing goes on writing', async () => {
  await open(
    card('image-display', 'p', 200, { assetId: 'a', assetIds: ['a'] }),
    card('ai-image-openai', 'n', 600, { prompt: '' }),
  )
  const choice = (name: string | RegExp) => page.getByRole('combobox', { name })
  const option = (name: string | RegExp) => page.getByRole('option', { name })
  const hasKeys = (field: Locator) =>
    expect.poll(() => field.evaluate(it => it === document.activeElement)).toBe(true)
  /** Corrects a letter after each of these. */
  async function writesOn(field: Locator, ...acts: (() => Promise<unknown>)[]) {
    await field.fill(`把这张图${'晚'.repeat(acts.length)}`)
    for (const [at, act] of acts.entries()) {
      await act()
      // No hand presses a key before the field has the focus again.
      await hasKeys(field)
      await page.keyboard.press('Backspace')
      expect(await field.inputValue()).toBe(`把这张图${'晚'.repeat(acts.length - at - 1)}`)
    }
  }

  await page.locator('.card').first().click()
  const wish = page.getByRole('textbox', { name: '告诉 AI 要在画布上做什么' })
  await wish.fill('长'.repeat(CanvasLimits.textLength + 1))
  await button('关闭提示').click()
  await hasKeys(wish)
  await writesOn(
    wish,
    async () => {
      await choice('对话模式').click()
      await option(/先看计划/).click()
    },
    // Lists open as soon as the mouse rests on them.
    async () => {
      await choice('生成类型').hover()
      await option('视频生成').click()
    },
    async () => {
      await page.getByRole('button', { name: /^选择模型/ }).click()
      await option('自动选模').waitFor()
      await page.keyboard.press('Escape')
    },
    async () => {
      await page.getByRole('button', { name: /^选择模型/ }).click()
      await button('设置默认模型').click()
      await button('关闭编辑面板').click()
    },
    () => button('展开长对话').click(),
    () => button('收起对话历史').click(),
    () => page.getByRole('button', { name: /^移除引用/ }).click(),
  )
  await writesOn(
    page.locator('.card textarea'),
    () => page.getByRole('button', { name: '参数与高级设置' }).click(),
    async () => {
      await count().hover()
      await option('2 张').click()
    },
  )
  expect(await page.locator('.card').count()).toBe(2)

  await page.getByRole('button', { name: '简化节点' }).last().click()
  // Nothing is left there to write in.
  await page.locator('.stage:focus').waitFor()
})

test('who chooses a font for a note writes on where the letters were', async () => {
  const note = { id: 'o', x: 200, y: 100, width: 240, text: '茶山晚晨' }
  played.graph = { nodes: [], links: [], notes: [note] }
  await page.goto(addressOf('/playground/ai-edit?id=c'))
  await page.locator('.note').dblclick()
  const field = page.getByRole('textbox', { name: '标注', exact: true })
  await page.keyboard.press('ArrowLeft')
  await page.getByRole('combobox', { name: '标注字体' }).click()
  await page.getByRole('option').nth(1).click()
  await expect.poll(() => field.evaluate(it => it === document.activeElement)).toBe(true)
  await page.keyboard.press('Backspace')
  expect(await field.inputValue()).toBe('茶山晨')
})

test('the second half of a double click reaches only what the first one hit', async () => {
  generation = { state: 'pending', outcomeUnknown: true }
  await open(card('ai-image-openai', 'n', 200, { prompt: '山' }))
  await page.getByRole('button', { name: '参数与高级设置' }).click()
  const [x, y] = await middleOf('运行')
  await count().click()
  await page.getByRole('option').first().waitFor()
  await page.mouse.dblclick(x, y)
  await expect.poll(() => count().textContent()).toBe('2 张')
  expect(orders).toBe(0)

  await button('运行').click()
  await button('重新生成').dblclick()
  const question = page.getByRole('dialog', { name: /可能再次付费/ })
  await question.waitFor()
  await page.waitForTimeout(300)
  await question.getByRole('button', { name: '取消' }).click()
  expect(orders).toBe(1)
})

test('references go one after the other as they are clicked, and one by a double click', async () => {
  const ids = ['a', 'b', 'c', 'd']
  await open(
    ...ids.map((id, at) => card('image-display', id, 300 * at, { assetId: id, assetIds: [id] })),
  )
  await page.keyboard.press('Control+a')
  for (const one of await page.locator('.card').all()) await one.click({ modifiers: ['Shift'] })
  await page.getByRole('textbox', { name: '告诉 AI 要在画布上做什么' }).fill('把这几张图拼在一起')
  const remove = page.getByRole('button', { name: /^移除引用/ })
  await expect.poll(() => remove.count()).toBe(4)
  const box = await remove.first().boundingBox()
  if (!box) throw new Error('no reference is shown')
  await page.mouse.move(box.x + box.width / 2, box.y + box.height / 2)
  for (const [at, rest] of [100, 300, 300].entries()) {
    await page.mouse.down({ clickCount: at + 1 })
    await page.mouse.up({ clickCount: at + 1 })
    await page.waitForTimeout(rest)
  }
  expect(await remove.count()).toBe(2)
})

test('a double click on an edit to be made once more orders one', async () => {
  generation = { state: 'pending' }
  const task: EditTask = {
    ...{ requestId: newId(), canvasId: 'c', assetId: 'a', maskAssetId: '', startedAt: 1 },
    ...{ mode: 'annotate', description: '调亮', model: taskModel(models.models[0]), width: 2 },
    ...{ height: 1, annotations: [], selection: nothingSelected, featherPercent: 0 },
  }
  const job = { editOriginalId: 'a', editModeName: 'annotate', editSourceId: 'p' }
  const data = { imageEditJob: JSON.stringify(task), ...job }
  const picture = card('image-display', 'p', 100, { assetId: 'a', assetIds: ['a'] })
  await open(picture, card('image-display', 'e', 500, { status: 'error', data }))
  await button('重新生成').dblclick()
  await expect.poll(() => orders).toBe(1)
  await page.waitForTimeout(300)
  expect([orders, played.graph.nodes.length]).toEqual([1, 3])
})

test('a slow press on 停止等待 orders nothing when the result arrives meanwhile', async () => {
  generation = { state: 'pending' }
  await open(card('ai-image-openai', 'n', 200, { prompt: '山上的雪' }))
  await button('运行').click()
  const stop = page.locator('.ticket-run button')
  await expect.poll(() => stop.textContent()).toBe('停止等待')
  await stop.hover()
  await page.mouse.down()
  generation = { state: 'completed', generation: { id: 'g' } }
  await expect.poll(() => stop.textContent()).toBe('运行')
  // Longer than the button holds still for a double click.
  await page.waitForTimeout(900)
  await page.mouse.up()
  await page.waitForTimeout(300)
  expect(orders).toBe(1)
})

test('a held Enter sends a text that comes by wire once', async () => {
  await open(card('text-display', 't', 200, { prompt: '写一句' }), card('ai-chat', 'c', 700))
  const link = { from: { nodeId: 't', portId: 'output' }, to: { nodeId: 'c', portId: 'prompt' } }
  played.graph = { ...played.graph, links: [{ id: 'l', ...link }] }
  await page.reload()
  await page.getByRole('textbox', { name: '发送给 AI 的消息' }).click()
  for (const rest of [300, 300, 300, 300]) {
    // Playwright tells a key that is pressed again before it was let go as held.
    await page.keyboard.down('Enter')
    await page.waitForTimeout(rest)
  }
  await page.keyboard.up('Enter')
  await page.getByText('清茶一盏').waitFor()
  expect(orders).toBe(1)
})

test('Ctrl+Z at a question or a list takes back no words behind it', async () => {
  await open(card('text-display', 't', 200, { prompt: '写一句' }), card('ai-chat', 'c', 700))
  const link = { from: { nodeId: 't', portId: 'output' }, to: { nodeId: 'c', portId: 'prompt' } }
  played.graph = { ...played.graph, links: [{ id: 'l', ...link }] }
  await page.reload()
  const message = page.getByRole('textbox', { name: '发送给 AI 的消息' })
  await message.pressSequentially('清茶')
  await button('画布背景').click()
  await page.getByRole('menu').waitFor()
  await page.keyboard.press('Control+z')
  expect(await message.inputValue()).toBe('清茶')
  await page.keyboard.press('Escape')

  const wish = page.getByRole('textbox', { name: '告诉 AI 要在画布上做什么' })
  await wish.pressSequentially('清茶')
  const type = page.getByRole('combobox', { name: '生成类型' })
  await type.click()
  await page.keyboard.press('Control+z')
  expect(await wish.inputValue()).toBe('清茶')
  await page.getByRole('option', { name: '视频生成' }).click()
  // Who was writing writes on.
  await expect.poll(() => wish.evaluate(field => field === document.activeElement)).toBe(true)
  await page.keyboard.press('Control+z')
  expect(await wish.inputValue()).not.toBe('清茶')

  await page.locator('[data-id="t"]').click()
  await page.keyboard.press('Delete')
  await page.getByRole('dialog').waitFor()
  for (const key of ['Control+z', 'Enter']) await page.keyboard.press(key)
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  expect(await message.inputValue()).toBe('清茶')
  expect(orders).toBe(0)
})

test('Ctrl+Z takes back what was chosen by keys, and no words elsewhere', async () => {
  await open(card('ai-image-openai', 'n', 200, { prompt: '山' }))
  const wish = page.getByRole('textbox', { name: '告诉 AI 要在画布上做什么' })
  await wish.pressSequentially('清茶')
  await page.getByRole('button', { name: '参数与高级设置' }).click()
  await count().focus()
  for (const key of ['Enter', 'ArrowDown', 'Enter']) await page.keyboard.press(key)
  await expect.poll(() => count().textContent()).toBe('2 张')
  await page.keyboard.press('Control+z')
  await expect.poll(() => count().textContent()).toBe('1 张')
  expect(await wish.inputValue()).toBe('清茶')
})

test('what Escape throws away comes back with undo', async () => {
  await open(card('text-display', 't', 200))
  await page.getByTitle('双击输入文本').dblclick()
  await page.keyboard.type('晨雾里的茶山')
  await page.keyboard.press('Escape')
  await page.getByText('等待文本输入').waitFor()
  await page.keyboard.press('Control+z')
  await page.getByText('晨雾里的茶山').waitFor()
})

test('a finished comparison does not open over who writes on a card', async () => {
  const [source, result] = [
    '11111111-1111-4111-8111-111111111111',
    '22222222-2222-4222-8222-222222222222',
  ]
  const comparison = { sourceNodeId: source, resultNodeId: result }
  const answer = { reply: JSON.stringify({ reply: '好的。', comparisons: [comparison] }) }
  const picture = (id: string, x: number) =>
    card('image-display', id, x, { assetId: id, assetIds: [id], status: 'ready' })
  await open(card('text-display', 't', 100), picture(source, 500), picture(result, 900))
  const wish = page.getByRole('textbox', { name: '告诉 AI 要在画布上做什么' })
  const viewer = page.getByRole('dialog')
  let say = () => {}
  for (const isWriting of [true, false]) {
    reply = new Promise(resolve => {
      say = () => resolve(answer)
    })
    await wish.fill('比较这两张图')
    await page.keyboard.press('Enter')
    if (isWriting) await page.getByTitle('双击输入文本').dblclick()
    say()
    if (!isWriting) await viewer.waitFor()
    else {
      await page.getByText('你正在编辑，图像对比没有打开。').waitFor()
      expect(await viewer.count()).toBe(0)
      await page.keyboard.type('茶')
      expect(await page.getByRole('textbox', { name: '文本' }).inputValue()).toBe('茶')
    }
  }
})

test('a question of the assistant leaves the keys to who writes on a card', async () => {
  const options = [{ label: '水彩' }, { label: '线稿' }]
  const question = { reply: '先选风格。', questions: [{ id: 's', prompt: '哪种风格？', options }] }
  const ask = { reply: JSON.stringify(question) }
  const wish = page.getByRole('textbox', { name: '告诉 AI 要在画布上做什么' })
  let answer = () => {}
  reply = new Promise(resolve => {
    answer = () => resolve(ask)
  })
  await open(card('text-display', 't', 200))
  await wish.fill('画一只猫')
  await page.keyboard.press('Enter')
  await page.getByTitle('双击输入文本').dblclick()
  await page.keyboard.type('1')
  answer()
  await page.getByText('哪种风格？').waitFor()
  await page.keyboard.type('2')
  await page.keyboard.press('Enter')
  expect(await page.getByRole('textbox', { name: '文本' }).inputValue()).toBe('12\n')

  reply = ask
  await wish.fill('画一只狗')
  await page.keyboard.press('Enter')
  await page.locator('.questions button:focus').waitFor()
  await page.keyboard.press('2')
  await page.getByRole('button', { name: '线稿', pressed: true }).waitFor()
  expect(orders).toBe(2)
})
