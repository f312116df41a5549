import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { beforeEach, expect, test } from 'vitest'
import type { AssistantMessage, DataflowNode } from '../../src/model/types'
import { accessibilityFaults } from './accessibility'
import { addressOf, openPage } from './chromium'
import { type Call, type PlayedCanvas, playCanvas } from './played-canvas'

/** The assistant on the real canvas. The API is played here, so that every answer comes when the test wants it. */
let page: Page & { problems: string[] }
let played: PlayedCanvas
/** What the assistant was asked, and the generations that were ordered. */
let turns: Turn[]
let orders: number
/** What it answers next; the last one again and again. */
let replies: (string | object)[]
let generation: object

interface Turn {
  clientRequestId: string
  messages: { role: string; content: string }[]
  imageAssetIds?: string[]
  workflow?: {
    selectedNodeIds: string[]
    namedNodeIds: string[]
    resultNodeIds: string[]
    selectedSince: boolean
  }
}

const service = (id: string) => ({
  modelIds: [id],
  defaultModelId: id,
  models: [{ id, label: id }],
})
const prices = { '1K': 0.2 }
const models = {
  models: [
    {
      id: 'gpt-image-2',
      label: 'GPT Image 2',
      series: 'openai',
      providerProtocol: 'openai-v1-images-generations',
      resolutions: ['1K'],
      imagePricesYuan: prices,
    },
  ],
  assistantModels: { chat: service('chat'), mark: service('mark') },
  modelDefaults: { image: 'gpt-image-2' },
}

function answerTo({ path, request }: Call): object | undefined {
  if (path.endsWith('/dataflow-models')) return models
  if (path.endsWith('/progress')) return { phase: 'generating' }
  if (path.endsWith('/dataflow-mark-label')) return { label: '白瓷碗' }
  if (path === '/api/generate') orders += 1
  if (path.startsWith('/api/generate')) return generation
  if (path.endsWith('/dataflow-results')) return { assets: [{ id: `result${orders}` }] }
  if (!path.endsWith('/assistant')) return undefined
  const turn: Turn = request.postDataJSON()
  turns.push(turn)
  const [reply] = replies.length > 1 ? replies.splice(0, 1) : replies
  if (typeof reply !== 'string') return { reply: JSON.stringify(reply) }
  // The server makes a reply of plain words.
  return { reply: turn.workflow ? JSON.stringify({ reply }) : reply }
}

const node = (id: string, kind: string, x: number, fields = {}) =>
  ({ id, kind, x, y: 80, width: 320, height: 200, collapsed: false, ...fields }) as DataflowNode
const picture = (at: number) => {
  const id = `11111111-1111-4111-8111-${String(at).padStart(12, '0')}`
  const shown = { assetId: `p${at}`, assetIds: [`p${at}`], title: `照片 ${at}`, status: 'ready' }
  return node(id, 'image-display', at * 400, shown)
}

/** A picture, drawn by a node that the assistant makes. */
const drawing = {
  reply: '好的，画一只猫。',
  nodes: [{ id: 'cat', kind: 'ai-image-openai', title: '猫', prompt: '一只小猫' }],
  run: ['cat'],
}

beforeEach(async () => {
  page = await openPage()
  turns = []
  orders = 0
  replies = ['清茶一盏']
  generation = { state: 'completed', generation: { id: 'g' } }
  played = await playCanvas(page, answerTo)
})

async function open(nodes: DataflowNode[] = [], messages: AssistantMessage[] = []) {
  played.graph = { nodes, links: [], ...(messages.length > 0 && { assistant: { messages } }) }
  await page.goto(addressOf('/playground/ai-edit?id=c'))
  await field().waitFor()
}
const field = () => page.getByRole('textbox', { name: '告诉 AI 要在画布上做什么' })
const button = (name: string) => page.getByRole('button', { name, exact: true })
async function say(text: string) {
  await button('发送给画布 AI').waitFor() // an answer is there a moment before its turn ends
  await field().fill(text)
  await page.keyboard.press('Enter')
}
async function choose(name: string, option: string) {
  await page.getByRole('combobox', { name }).click()
  await page.getByRole('option', { name: option }).click()
}
const stored = () => played.graph.assistant?.messages ?? []
const kinds = () => played.graph.nodes.map(({ kind }) => kind)

test('a wish that costs money waits for the user, then leads to its results', async () => {
  replies = [drawing]
  await open()
  await say('画一只猫')
  await page.getByText('¥0.20').first().waitFor()
  expect([orders, kinds()]).toEqual([0, []])
  await button('确认生成').click()
  await page.getByText('已完成 1 个任务，结果已放入画布。').waitFor()
  expect(orders).toBe(1)
  expect(kinds()).toEqual(['ai-image-openai', 'image-display'])
  expect(stored()[1].plan?.steps.map(({ status }) => status)).toEqual(['done', 'done'])
  await button('查看结果').click()
  await expect.poll(() => page.locator('.card.is-selected').count()).toBe(1)

  await button('展开长对话').click()
  expect(await accessibilityFaults(page)).toEqual([])
  expect(page.problems).toEqual([])
})

test('what can be done with a result is in sight above the answer, in a small window too', async () => {
  replies = [drawing]
  const body = Buffer.from('<svg xmlns="http://www.w3.org/2000/svg" width="1024" height="1024"/>')
  played.files.set('result1', { body, contentType: 'image/svg+xml' })
  // It gets its shape when it has loaded.
  await page.route(/assets\/result1/, async route => {
    await page.getByText('已完成 1 个任务').waitFor()
    await route.fallback()
  })
  await page.setViewportSize({ width: 1366, height: 768 })
  await open()
  await say('画一只猫')
  await button('确认生成').click()
  await page.getByText('1024 × 1024').click()
  await button('裁剪').click({ timeout: 5000 })
})

test('the view rests when one of several results is moved at once', async () => {
  const cat = drawing.nodes[0]
  replies = [
    { ...drawing, nodes: [cat, { ...cat, id: 'dog', prompt: '一只小狗' }], run: ['cat', 'dog'] },
  ]
  await open()
  await say('画一只猫和一只狗')
  await button('执行计划').click()
  await page.getByText('已完成 2 个任务').waitFor()
  await page.waitForTimeout(300) // it glides to them
  const box = await page.locator('.card[data-kind="image-display"]').first().boundingBox()
  const at = { x: (box?.x ?? 0) + 60, y: (box?.y ?? 0) + 60 }
  await page.mouse.move(at.x, at.y)
  await page.mouse.down()
  await page.mouse.move(at.x - 80, at.y + 40, { steps: 2 })
  const layer = page.locator('.layer')
  const view = await layer.getAttribute('style')
  await page.mouse.up()
  await page.waitForTimeout(300)
  expect(await layer.getAttribute('style')).toBe(view)
})

test('a result that was put on another picture is found there', async () => {
  const stack = node('s', 'image-display', 100, { assetId: 'old', assetIds: ['old', 'made'] })
  const references = { selectedNodeIds: ['r'], activeOnly: false, assetIds: ['made'] }
  await open(
    [stack],
    [{ id: 'm', role: 'assistant', content: '已完成 1 个任务。', nodeIds: ['r'], references }],
  )
  await button('展开长对话').click()
  await button('查看结果').click()
  await page.locator('.card.is-selected').waitFor({ timeout: 5000 })
})

test('each way to talk goes just as far as it says', async () => {
  const question = {
    reply: '先选风格。',
    questions: [
      {
        id: 'style',
        prompt: '想要哪种风格？',
        options: [{ label: '水彩：轻' }, { label: '线稿' }],
      },
    ],
  }
  const old = picture(1)
  const removal = { reply: '删掉照片。', deleteNodes: [old.id] }
  replies = ['先想想光线。', question, drawing, drawing, question, drawing, removal]
  await open([old])

  await choose('对话模式', '只讨论')
  await say('画一只猫')
  await page.getByText('先想想光线。').waitFor()
  expect(turns[0].workflow).toBeUndefined()

  await choose('对话模式', '先看计划')
  await say('画一只猫')
  await page.getByText('想要哪种风格？').waitFor()
  await page.keyboard.press('1')
  await page.keyboard.press('Enter')
  await button('执行计划').waitFor()
  expect(turns[2].messages.at(-1)?.content).toContain('想要哪种风格？：水彩：轻')
  await button('取消').click()
  expect([orders, kinds()]).toEqual([0, ['image-display']])

  await choose('对话模式', '直接执行')
  await say('画一只猫')
  await page.getByText('已完成 1 个任务').waitFor()
  expect(orders).toBe(1)
  await say('先别动手，你会怎么画？')
  await page.locator('.questions button:focus').waitFor()
  await page.keyboard.press('1')
  await page.keyboard.press('Enter')
  await button('执行计划').waitFor()
  expect(orders).toBe(1)
  await button('取消').click()
  await say('删掉这个节点')
  await button('执行计划').waitFor()
  expect(played.graph.nodes.some(({ id }) => id === old.id)).toBe(true)
  await button('执行计划').click()
  await expect.poll(() => played.graph.nodes.some(({ id }) => id === old.id)).toBe(false)
})

test('pictures and nodes are named, pasted and taken back, eight at most', async () => {
  await open([...Array.from({ length: 8 }, (_, at) => picture(at)), node('t', 'text-display', 0)])
  const references = page.getByRole('list', { name: '本次引用' })
  const pictures = () => references.getByRole('button', { name: /^定位参考图/ })
  for (let at = 0; at < 7; at++) {
    await field().fill(`@照片 ${at}`)
    await page.keyboard.press('Enter')
    await expect.poll(() => pictures().count()).toBe(at + 1)
  }
  expect(await field().inputValue()).toBe('')
  await field().evaluate(element => {
    const data = new DataTransfer()
    const pixel = Uint8Array.from(
      atob(
        'iVBORw0KGgoAAAANSUhEUgAAAAIAAAABCAIAAAB7QOjdAAAADElEQVR4nGP4z8AAAAMBAQDJ/pLvAAAAAElFTkSuQmCC',
      ),
      letter => letter.charCodeAt(0),
    )
    const paste = () =>
      element.dispatchEvent(new ClipboardEvent('paste', { clipboardData: data, bubbles: true }))
    data.items.add(new File([pixel], '猫.png', { type: 'image/png' }))
    // A picture beside other words is one of them.
    data.setData('text/plain', '第三季度')
    paste()
    data.setData('text/plain', '/home/me/猫.png')
    paste()
  })
  await expect.poll(() => pictures().count()).toBe(8)
  expect(played.files.size).toBe(1)
  await field().fill('@照片 7')
  await page.keyboard.press('Enter')
  await page.getByText('一次最多引用 8 张图片').waitFor()
  await references.getByRole('button', { name: '移除引用 1' }).click()
  await expect.poll(() => pictures().count()).toBe(7)

  await field().fill('')
  await say('讨论一下这些画面')
  await page.getByText('清茶一盏').waitFor()
  expect(turns[0].imageAssetIds).toEqual(['p1', 'p2', 'p3', 'p4', 'p5', 'p6', 'new0'])
})

test('who takes one picture out of a wish keeps the others', async () => {
  const photos = [1, 2, 3, 4].map(picture)
  await open(photos)
  const attached = () =>
    page.getByTitle(/^图 \d · /).evaluateAll(items => items.map(item => item.getAttribute('title')))
  await field().fill('比较画布上这些图')
  await button('移除引用 2').click()
  await expect.poll(attached).toEqual(['图 1 · 照片 1', '图 2 · 照片 3', '图 3 · 照片 4'])
  await field().press('Enter')
  await page.getByText('清茶一盏').waitFor()

  await page.getByRole('button', { name: '适应全部对象' }).click()
  await page.locator(`[data-id="${photos[0].id}"]`).click({ position: { x: 20, y: 20 } })
  for (const name of ['@照片 3', '@照片 4']) {
    await field().fill(name)
    await page.keyboard.press('Enter')
  }
  await button('移除引用 1').click()
  await field().fill('放进房间里')
  await expect.poll(attached).toEqual(['图 1 · 照片 1', '图 2 · 照片 4'])
})

test('who takes a text out before he writes keeps the picture that he has selected with it', async () => {
  const photo = picture(1)
  await open([photo, node('t', 'text-display', 800, { title: '文案', prompt: '晨雾' })])
  await page.locator(`[data-id="${photo.id}"]`).click({ position: { x: 20, y: 20 } })
  const text = page.locator('[data-id="t"]')
  await text.click({ position: { x: 20, y: 10 }, modifiers: ['Shift'] })
  await button('移除引用 文案').click()
  await say('窗帘拉上')
  await page.getByText('清茶一盏').waitFor()
  expect([turns[0].imageAssetIds, turns[0].workflow?.selectedNodeIds]).toEqual([['p1'], [photo.id]])

  // Also out of a group.
  played.graph.groups = [{ id: 'g', memberIds: [photo.id, 't'] }]
  await page.reload()
  await page.locator(`[data-id="${photo.id}"]`).click({ position: { x: 20, y: 20 } })
  await button('移除引用 文案').click()
  await say('窗帘拉上')
  await expect.poll(() => turns.length).toBe(2)
  expect([turns[1].imageAssetIds, turns[1].workflow?.selectedNodeIds]).toEqual([['p1'], [photo.id]])
})

test('a canvas that was changed meanwhile refuses the plan and stays as it is', async () => {
  replies = [drawing]
  await open([node('t', 'text-display', 120, { prompt: '旧' })])
  await say('画一只猫')
  await button('确认生成').waitFor()
  await page.locator('[data-id="t"]').dblclick()
  await page.keyboard.type('新')
  await page.keyboard.press('Control+Enter')
  await button('确认生成').click()
  await page.getByText('画布已有变化，请重新规划。').waitFor()
  expect([orders, kinds()]).toEqual([0, ['text-display']])
})

/** From what was made of the second picture, which lay on top by then. */
async function expectToGoOn() {
  await page.getByText('已完成 1 个任务').waitFor()
  await say('再亮一点')
  await expect.poll(() => turns.length).toBe(3)
  expect(turns.map(({ imageAssetIds }) => imageAssetIds)).toEqual([
    ['p1'],
    ['p2'],
    ['p2', 'result1'],
  ])
}

test('a picture that was turned over while the assistant thought is not changed in place of the one it has seen', async () => {
  replies = [{ ...drawing, reply: '换成夜晚。' }]
  const stack = { ...picture(1), assetIds: ['p1', 'p2', 'p3'] }
  await open([stack])
  let answer = () => {}
  const isAnswered = new Promise<void>(resolve => {
    answer = resolve
  })
  await page.route('**/assistant', async route => {
    await isAnswered
    await route.fallback()
  })
  await page.locator(`[data-id="${stack.id}"]`).click({ position: { x: 20, y: 20 } })
  await say('换成夜晚')
  await button('停止等待').waitFor()
  await button('下一张').click()
  answer()
  await page.getByText('思考期间节点内容或连线有变化，请重新发送要求').waitFor()
  // Tried again it changes the one on top, and the next wish goes on from there.
  await button('重试').click()
  await button('确认生成').click()
  await expectToGoOn()
})

test('a plan whose last step was lost while it waited pays for none of its steps', async () => {
  const spoken = { id: 'voice', kind: 'ai-tts', prompt: '从前有一只小猫。' }
  replies = [{ reply: '好的。', nodes: [...drawing.nodes, spoken], run: ['cat', 'voice'] }]
  let assistantModels: object = { ...models.assistantModels, speech: service('speech') }
  await page.route('**/dataflow-models', route =>
    route.fulfill({ json: { ...models, assistantModels } }),
  )
  await open()
  await say('画一只猫，再读一段故事')
  await button('执行计划').waitFor()
  assistantModels = models.assistantModels
  const loaded = page.waitForResponse('**/dataflow-models')
  await page.evaluate(() => window.dispatchEvent(new Event('focus')))
  await (await loaded).finished()
  await button('执行计划').click()
  await page.getByText('请在“模型与服务”中启用语音模型').first().waitFor()
  expect([orders, kinds()]).toEqual([0, []])
})

test('marked places are edited without a call that plans', async () => {
  const photo = picture(1)
  const body = readFileSync(join(import.meta.dirname, '../pictures/vase2.jpg'))
  for (const id of ['p1', 'result1']) played.files.set(id, { body, contentType: 'image/jpeg' })
  await open([photo])
  await page.locator(`[data-id="${photo.id}"] .face`).click()
  await button('局部修改').click()
  await page.locator('.picture-points').click({ position: { x: 60, y: 40 } })
  await page.getByRole('button', { name: '编辑标记 1：白瓷碗' }).waitFor()
  await page.keyboard.type('换成青瓷')
  await page.keyboard.press('Enter')
  await button('确认生成').click()
  await page.getByText('已完成 1 个任务').waitFor()
  expect([turns.length, orders]).toEqual([0, 1])
  const edit = played.graph.nodes.find(({ title }) => title === '标记改图')
  expect(edit?.prompt).toMatch(/只修改第 1 张图.*\n标记 1：白瓷碗（\d+,\d+）换成青瓷$/s)
  const [link] = played.graph.links
  expect([link.from.nodeId, link.to]).toEqual([photo.id, { nodeId: edit?.id, portId: 'reference' }])

  // A plan that was made for marks is out of date when they change, even if it leaves their picture alone.
  replies = [{ reply: '写好了。', nodes: [{ id: 't', kind: 'text-display', prompt: '青瓷' }] }]
  const result = played.graph.nodes.find(({ kind, id }) => kind === photo.kind && id !== photo.id)
  await page.locator(`[data-id="${result?.id}"] .face`).click()
  await button('局部修改').click()
  await page.locator('.picture-points[data-control]').click({ position: { x: 60, y: 40 } })
  await page.getByRole('button', { name: '编辑标记 1：白瓷碗' }).waitFor()
  await page.keyboard.type('这是什么？')
  await page.keyboard.press('Enter')
  await expect.poll(() => button('执行计划').isEnabled()).toBe(true)
  await page.getByRole('textbox', { name: '标记 1 修改要求' }).fill('写一首诗')
  await expect.poll(() => button('执行计划').isEnabled()).toBe(false)
  expect(await button('发送给画布 AI').isEnabled()).toBe(true)
})

test('the selected picture goes along with all that is said', async () => {
  const photos = [1, 2, 3].map(picture)
  const options = [{ label: '一点点' }, { label: '很多' }]
  const question = { reply: '好的。', questions: [{ id: 'q', prompt: '亮多少？', options }] }
  const answer = { reply: '清茶一盏' }
  replies = [answer, answer, question, answer]
  await open(photos)
  await page.getByRole('button', { name: '适应全部对象' }).click()
  const card = page.locator(`[data-id="${photos[2].id}"]`)
  await card.click({ position: { x: 20, y: 20 } })
  await say('把这张图换成夜晚')
  await page.getByText('清茶一盏').waitFor()
  expect(turns[0].imageAssetIds).toEqual(['p3'])
  expect(turns[0].workflow?.selectedNodeIds).toEqual([photos[2].id])

  // A click into the answer takes the keys away from the card.
  await page.getByText('清茶一盏').click()
  await page.keyboard.press('Delete')
  expect(await card.count()).toBe(1)
  // Who taps Space has written nothing yet.
  await field().fill(' ')
  expect(await button('移除引用 1').count()).toBe(0)
  // Nothing in these words tells that a picture is meant.
  await say('窗帘拉上')
  await expect.poll(() => turns.length).toBe(2)
  expect(turns[1].imageAssetIds).toEqual(['p3'])

  // Who takes it out and selects another one means that, and not what he has clicked on the way.
  await field().fill('窗帘')
  await button('移除引用 1').click()
  for (const { id } of photos.slice(0, 2)) {
    await page.locator(`[data-id="${id}"]`).click({ position: { x: 20, y: 20 } })
  }
  await page.getByTitle('图 1 · 照片 2').waitFor({ timeout: 5000 })

  await field().fill('@照片 1')
  await page.keyboard.press('Enter')
  await say('再亮一点')
  await expect.poll(() => turns.length).toBe(3)
  await page.locator('.questions button:focus').waitFor()
  await page.keyboard.press('1')
  await page.keyboard.press('Enter')
  await expect.poll(() => turns.length).toBe(4)
  for (const { messages } of turns.slice(2)) {
    expect(messages.at(-1)?.content, 'which of both is meant').toContain(photos[0].id)
  }
})

test('the assistant looks at the pictures that it has to see, and asks nobody which is which', async () => {
  const dog = { ...picture(1), assetIds: ['p1', 'p2'] }
  const cat = picture(2)
  replies = [{ reply: '我看看。', look: [dog.id, 'unknown'] }, drawing]
  await open([dog, cat])
  await say('给小狗戴顶帽子')
  await button('确认生成').waitFor()
  expect(turns.map(({ imageAssetIds }) => imageAssetIds)).toEqual([undefined, ['p1', 'p2']])
  expect(stored().map(({ content }) => content)).toEqual(['给小狗戴顶帽子', drawing.reply])
})

test('a result is compared with the picture that it was made from, not with the one that lay on top', async () => {
  const stack = { ...picture(1), assetIds: ['p1', 'p2'] }
  const rect = { x: 0, y: 0, width: 1, height: 1 }
  const second = {
    from: { nodeId: 'b', portId: 'output' },
    to: { nodeId: 'cat', portId: 'reference' },
  }
  const crops = [{ id: 'b', sourceNodeId: stack.id, assetIndex: 1, rect }]
  replies = [{ ...drawing, crops, links: [second] }]
  const json = { asset: { id: 'cropped' }, width: 640, height: 480 }
  await page.route('**/c/media', route => route.fulfill({ json }))
  await open([stack])
  await page.locator(`[data-id="${stack.id}"]`).click({ position: { x: 20, y: 20 } })
  await say('用第二张，换成夜晚')
  await button('确认生成').click()
  await button('结果 1').click()
  await page.getByRole('menuitem', { name: '与原图对比' }).click()
  const compared = page.getByRole('dialog').locator('img')
  await expect.poll(() => compared.count()).toBe(2)
  const addresses = await compared.evaluateAll(all => all.map(image => image.getAttribute('src')))
  expect(addresses.join()).toContain('cropped')
})

test('a plan that is made anew is made by a model that still sees what it had to see', async () => {
  const dog = picture(1)
  const lost = [
    { from: { nodeId: 'gone', portId: 'output' }, to: { nodeId: 'cat', portId: 'reference' } },
  ]
  replies = [{ reply: '我看看。', look: [dog.id] }, { ...drawing, links: lost }, drawing]
  await open([dog])
  await say('给小狗戴顶帽子')
  await button('重试').click()
  await button('确认生成').waitFor()
  expect(turns.map(({ imageAssetIds }) => imageAssetIds)).toEqual([undefined, ['p1'], ['p1']])
})

test('a model that wants to see more gets it where the whole canvas went along, and never ends with “let me see”', async () => {
  const pictures = Array.from({ length: 10 }, (_, at) => picture(at))
  replies = [
    { reply: '我看看。', look: [pictures[0].id] },
    drawing,
    { reply: '我看看。', look: ['gone'] },
  ]
  await open(pictures)
  await say('把画布上小狗那张图换成夜晚')
  await button('确认生成').waitFor()
  const [first, second] = turns.map(({ imageAssetIds = [] }) => imageAssetIds)
  expect([first.length, first.includes('p0')]).toEqual([8, false])
  expect([second.length, second[0]]).toEqual([8, 'p0'])

  replies.push({ reply: '画布上没有小狗。' })
  await say('给小狗戴顶帽子')
  await page.getByText('画布上没有小狗。').waitFor()

  replies = [{ reply: '我看看。', look: ['gone'] }]
  await say('给小猫戴顶帽子')
  await page.getByText('AI 没有认出要用的图片').waitFor()
})

test('the last words of a long plan stay in sight when it is done, and so does the canvas', async () => {
  const lines = Array.from(
    { length: 12 },
    (_, at) => `${at + 1}. 小狐狸走过清晨的竹林，晨雾里露出茶亭。`,
  )
  const notes = { id: 'text', kind: 'text-display', title: '分镜', prompt: '清晨' }
  replies = [{ reply: [...lines, '', '回复“继续”，我再接着写。'].join('\n'), nodes: [notes] }]
  await page.setViewportSize({ width: 1100, height: 700 })
  await open()
  await say('写十二个镜头')
  await page.getByText('画布已更新。').waitFor()
  const panel = await page.locator('.assistant').boundingBox()
  expect(panel?.height).toBeLessThan(350)
  const inSight = (text: string) =>
    page.getByText(text).evaluate(element => {
      const { x, y, width, height } = element.getBoundingClientRect()
      return element.contains(document.elementFromPoint(x + width / 2, y + height / 2))
    })
  expect([await inSight('回复“继续”'), await inSight('画布已更新。')]).toEqual([true, true])
  await page.locator('.stage').focus()
  await button('收起回复').click()
  await page.locator('.stage:focus').waitFor() // Space moves the view
  await button('展开').click()
})

test('each wish goes on from the last result, and from the plan that still waits', async () => {
  const photo = picture(1)
  const from = { nodeId: photo.id, portId: 'output' }
  const night = {
    reply: '换成夜晚。',
    nodes: [{ id: 'n', kind: 'ai-image-openai', title: '夜晚', prompt: '换成夜晚' }],
    links: [{ from, to: { nodeId: 'n', portId: 'reference' } }],
    run: ['n'],
  }
  const renamed = { reply: '好的。', nodes: [{ id: photo.id, kind: photo.kind, title: '原图' }] }
  replies = [night, { reply: '亮了。' }, drawing, { reply: '橘色。' }, renamed, { reply: '亮了。' }]
  await open([photo])
  await page.locator(`[data-id="${photo.id}"]`).click({ position: { x: 20, y: 20 } })
  await say('把这张图换成夜晚')
  await page.getByText('参考“照片 1”').waitFor()
  await button('确认生成').click()
  await page.getByText('已完成 1 个任务').waitFor()

  // Who takes the result out of a wish means the photo.
  await button('发送给画布 AI').waitFor()
  await field().fill('再亮一点')
  await button('移除引用 2').click()
  await say('再亮一点')
  await page.getByText('亮了。').waitFor()
  expect(turns[1].workflow?.selectedSince).toBe(true)

  await say('再亮一点')
  await expect.poll(() => turns.length).toBe(3)
  const result = played.graph.nodes.find(({ kind, id }) => kind === photo.kind && id !== photo.id)
  expect(turns[2].imageAssetIds).toEqual(['p1', 'result1'])
  const { selectedNodeIds, resultNodeIds } = turns[2].workflow ?? {}
  expect([selectedNodeIds, resultNodeIds]).toEqual([[photo.id], [result?.id]])

  await button('确认生成').waitFor()
  expect(await field().getAttribute('placeholder')).toBe('补充修改要求，或点击上方按钮确认…')
  // Who begins to write and thinks better of it can still agree.
  for (const at of [2, 1]) {
    await field().fill('要橘色的')
    await button(`移除引用 ${at}`).click()
    await field().fill('')
    await expect.poll(() => button('确认生成').isEnabled()).toBe(true)
  }
  await say('要橘色的')
  await page.getByText('橘色。').waitFor()
  expect(turns[3].messages.at(-1)?.content).toContain('"prompt":"一只小猫"')
  expect(orders).toBe(1)

  // Who does not like the result selects the photo again.
  await page.getByRole('button', { name: '适应全部对象' }).click()
  for (const id of [result?.id, photo.id]) {
    await page.locator(`[data-id="${id}"]`).click({ position: { x: 20, y: 20 } })
  }
  await say('给它改名')
  await page.getByText('画布已更新。').waitFor()
  await say('再亮一点')
  await expect.poll(() => turns.length).toBe(6)
  expect(turns[5].imageAssetIds).toEqual(['p1'])
  expect(turns[5].workflow?.selectedSince).toBe(true)
})

test('the same wish for one picture of a card after the other changes the one that lies on top', async () => {
  const stack = { ...picture(1), assetIds: ['p1', 'p2', 'p3'] }
  const from = { nodeId: stack.id, portId: 'output' }
  replies = [{ ...drawing, links: [{ from, to: { nodeId: 'cat', portId: 'reference' } }] }]
  await open([stack])
  await page.locator(`[data-id="${stack.id}"]`).click({ position: { x: 20, y: 20 } })
  await say('去掉水印')
  await button('确认生成').click()
  await page.getByText('已完成 1 个任务').waitFor()
  await page.getByRole('button', { name: '适应全部对象' }).click()
  await button('下一张').click()
  await say('去掉水印')
  await expect.poll(() => turns.length).toBe(2)
  expect(turns[1].imageAssetIds).toEqual(['p2'])
  expect(turns[1].workflow?.selectedSince).toBe(true)
  // Who has only looked at it goes on from the result.
  await button('放弃方案').or(button('取消')).first().click()
  await button('上一张').click()
  await say('再亮一点')
  await expect.poll(() => turns.length).toBe(3)
  expect(turns[2].imageAssetIds).toEqual(['p1', 'result1'])
})

const planEnds = [
  ['已完成 2 个任务', '适应全部对象'],
  ['余额不足', '定位'],
]
test.each(planEnds)('a plan keeps to the picture that was on top until “%s”', async (end, way) => {
  const stack = { ...picture(1), assetIds: ['p1', 'p2', 'p3'] }
  const from = { nodeId: stack.id, portId: 'output' }
  const banners = ['横幅', '竖幅'].map(title => ({ ...drawing.nodes[0], id: title, title }))
  const run = banners.map(({ id }) => id)
  const links = run.map(id => ({ from, to: { nodeId: id, portId: 'reference' } }))
  replies = [{ reply: '两张横幅。', nodes: banners, links, run }]
  const ordered: unknown[] = []
  let go = () => {}
  const mayGoOn = new Promise<void>(resolve => {
    go = resolve
  })
  await page.route('**/api/generate', async route => {
    ordered.push(/filename="(\w+)/.exec(route.request().postData() ?? '')?.[1])
    await mayGoOn
    const isRefused = end === '余额不足' && ordered.length === 2
    await (isRefused ? route.fulfill({ status: 422, json: { error: end } }) : route.fallback())
  })
  await page.route('**/api/generate/recover', route => route.fulfill({ status: 404, json: {} }))
  await open([stack])
  await page.locator(`[data-id="${stack.id}"]`).click({ position: { x: 20, y: 20 } })
  await say('用这张做一条横幅和一条竖幅')
  await button('执行计划').click()
  await expect.poll(() => ordered.length).toBe(1)
  await page.locator('.stage').focus()
  await page.keyboard.press('ArrowRight')
  await expect.poll(() => played.graph.nodes[0].activeIndex).toBe(1)
  go()
  await page.locator('.assistant').getByText(end).first().waitFor()
  expect(ordered).toEqual(['p1', 'p1'])

  // Run by hand the card takes what lies on top, as it would have without the plan.
  await button(way).click()
  await button('运行').last().click()
  await expect.poll(() => ordered.length).toBe(3)
  expect(ordered[2]).toBe('p2')
})

test('an answer belongs to the wish that it was asked for, wherever one has clicked meanwhile', async () => {
  const photo = { ...picture(1), assetIds: ['p1', 'p2'] }
  const options = [{ label: '少一点' }, { label: '多一点' }]
  const question = {
    reply: '好的。',
    questions: [{ id: 'q', prompt: '这张图留白多少？', options }],
  }
  const from = { nodeId: photo.id, portId: 'outputs' }
  const poster = {
    ...drawing,
    nodes: [{ ...drawing.nodes[0], prompt: '把两张图片拼成海报' }],
    links: [{ from, to: { nodeId: 'cat', portId: 'reference' } }],
  }
  replies = [question, poster, question, { reply: '亮了。' }]
  await open([photo])
  await page.locator(`[data-id="${photo.id}"]`).click({ position: { x: 20, y: 20 } })
  const answer = async () => {
    await page.getByRole('button', { name: '少一点' }).click()
    await button('提交回答').click()
  }
  await say('把这两张拼成一张海报')
  await answer()
  await button('确认生成').click()
  await page.getByText('已完成 1 个任务').waitFor()
  expect(played.graph.links[0].from).toEqual(from)

  await say('再亮一点')
  await page.locator('.questions button:focus').waitFor()
  await page.locator('.stage').click({ position: { x: 300, y: 60 } })
  await expect.poll(() => page.locator('.card.is-selected').count()).toBe(0)
  await answer()
  await page.getByText('亮了。').waitFor()
  const { selectedNodeIds, selectedSince } = turns[3].workflow ?? {}
  expect([selectedNodeIds, selectedSince]).toEqual([[photo.id], false])
})

test('who turns over the card before he answers goes on from what is made of it then', async () => {
  const stack = { ...picture(1), assetIds: ['p1', 'p2', 'p3'] }
  const options = [{ label: '清晨' }, { label: '傍晚' }]
  const from = { nodeId: stack.id, portId: 'output' }
  replies = [
    { reply: '好的。', questions: [{ id: 'q', prompt: '什么时候？', options }] },
    { ...drawing, links: [{ from, to: { nodeId: 'cat', portId: 'reference' } }] },
  ]
  await open([stack])
  await choose('对话模式', '直接执行')
  await page.locator(`[data-id="${stack.id}"]`).click({ position: { x: 20, y: 20 } })
  await say('光线换一换')
  await page.getByRole('button', { name: '傍晚' }).waitFor()
  await button('下一张').click()
  await page.getByRole('button', { name: '傍晚' }).click()
  await button('提交回答').click()
  await expectToGoOn()
})

test('who has deleted the selected picture meanwhile is asked before another one is paid', async () => {
  const photo = picture(1)
  const options = [{ label: '清晨' }, { label: '傍晚' }]
  replies = [{ reply: '好的。', questions: [{ id: 'q', prompt: '什么时候？', options }] }, drawing]
  await open([photo])
  await choose('对话模式', '直接执行')
  await page.locator(`[data-id="${photo.id}"]`).click({ position: { x: 20, y: 20 } })
  await say('背景换成海边')
  await page.getByRole('button', { name: '傍晚' }).waitFor()
  await page.locator('.stage').focus()
  await page.keyboard.press('Delete')
  await expect.poll(kinds).toEqual([])
  await page.getByRole('button', { name: '傍晚' }).click()
  await button('提交回答').click()
  await button('确认生成').waitFor({ timeout: 10_000 })
  expect(orders).toBe(0)
})

test('a wish goes on from what a plan has made before it ended early', async () => {
  const dog = { id: 'dog', kind: 'ai-image-openai', title: '狗', prompt: '一只小狗' }
  replies = [
    { reply: '好的。', nodes: [...drawing.nodes, dog], run: ['cat', 'dog'] },
    { reply: '亮了。' },
  ]
  const made = { state: 'completed', generation: { id: 'g' } }
  generation = { toJSON: () => (orders === 1 ? made : { state: 'pending', outcomeUnknown: true }) }
  await open()
  await say('画一只猫和一只狗')
  await button('执行计划').click()
  await page.getByText('可能已经扣费').first().waitFor()
  await button('发送给画布 AI').waitFor()
  await say('再亮一点')
  await expect.poll(() => turns.length).toBe(2)
  const cat = played.graph.nodes.find(({ assetId, kind }) => assetId && kind === 'image-display')
  expect(turns[1].workflow?.resultNodeIds).toEqual([cat?.id])
})

test('a wish goes on from a picture that came after the program had ended', async () => {
  replies = [drawing]
  generation = { state: 'pending' }
  const older = picture(1)
  const made = { nodeIds: [older.id], references: { selectedNodeIds: [older.id] } }
  await open([older], [{ id: 'a', role: 'assistant', content: '已完成 1 个任务', ...made }])
  await choose('对话模式', '直接执行')
  await say('画一只猫')
  await expect.poll(() => orders).toBe(1)
  await expect.poll(() => played.graph.nodes[1].data?.requestId).toBeTruthy()
  await page.goto('about:blank')
  generation = { state: 'completed', generation: { id: 'g' } }
  await page.goto(addressOf('/playground/ai-edit?id=c'))
  await button('查询已有任务').click()
  const arrived = () =>
    played.graph.nodes.findLast(({ kind, assetId }) => kind === 'image-display' && assetId)?.id
  await expect.poll(arrived).not.toBe(older.id)
  await say('再亮一点')
  await expect.poll(() => turns.length).toBe(2)
  expect(turns[1].workflow?.resultNodeIds).toEqual([arrived()])
})

test('who has no model is led to the settings; a refusal is an answer', async () => {
  const failures = [
    { status: 503, json: { error: '声音或对话服务未启用' } },
    { status: 502, json: { error: '这个我不能画。', code: 'MODEL_REFUSED' } },
  ]
  await page.route('**/assistant', route => route.fulfill(failures.shift()))
  await open()
  await say('画一只猫')
  const way = page.getByRole('link', { name: '前往“模型与服务”' })
  expect(await way.getAttribute('href')).toBe('/settings?tab=models')
  await button('重试').click()
  await page.getByText('这个我不能画。').waitFor()
  await expect.poll(() => stored().at(-1)?.content).toBe('这个我不能画。')
  expect(await button('重试').count()).toBe(0)
})

test('who has models for pictures alone is led to add one that talks', async () => {
  await page.route('**/dataflow-models', route =>
    route.fulfill({ json: { ...models, assistantModels: {} } }),
  )
  await page.route('**/assistant', route => route.fulfill({ status: 503, json: {} }))
  await open()
  await say('画一只猫')
  // Whoever has switched his off would be told in the list of models that it is there already.
  await page.getByText(/^还缺一个对话模型.*已经添加的，请在「模型」里启用。$/).waitFor()
  const way = page.getByRole('link', { name: '去添加' })
  expect(await way.getAttribute('href')).toBe('/settings?tab=providers')
})

test('stopping keeps the request of the node that was ordered', async () => {
  replies = [drawing]
  generation = { state: 'pending' }
  await open()
  await choose('对话模式', '直接执行')
  await say('画一只猫')
  await page.getByText('正在执行 1/1').waitFor()
  await expect.poll(() => orders).toBe(1)
  await page.getByRole('complementary').getByRole('button', { name: '停止等待' }).click()
  await page.getByText('已停止等待。已提交的任务可在节点中查询，后续步骤未执行。').waitFor()
  // From afar the way back leads to the node.
  const width = async () => (await page.locator('.card').first().boundingBox())?.width ?? 0
  const near = await width()
  await page.mouse.move(700, 200)
  for (let step = 0; step < 10; step++) await page.mouse.wheel(0, 100)
  await expect.poll(width).toBeLessThan(near / 2)
  await button('定位').click()
  await expect.poll(width).toBeGreaterThan(near * 0.9)
  await expect.poll(() => played.graph.nodes[0].status).toBe('queued')
  expect(played.graph.nodes[0].data?.requestId).toBeTruthy()
  await expect.poll(() => stored()[1].plan?.steps.at(-1)?.status).toBe('stopped')
  // What comes later is what the next wish goes on from.
  generation = { state: 'completed', generation: { id: 'g' } }
  await page.getByRole('button', { name: '查询已有任务' }).click()
  const arrived = () =>
    played.graph.nodes.find(({ kind, assetId }) => kind === 'image-display' && assetId)
  await expect.poll(arrived).toBeTruthy()
  await say('再亮一点')
  await expect.poll(() => turns.length).toBe(2)
  expect(turns[1].workflow?.resultNodeIds).toEqual([arrived()?.id])
})

test('a reply that breaks the contract changes nothing, and can be asked for again', async () => {
  const half = { ...drawing, nodes: [...drawing.nodes, { id: 'x', kind: 'teapot' }] }
  const mute = { ...drawing, nodes: [{ id: 'cat', kind: 'ai-image-openai' }] }
  replies = [half, mute, { reply: '清茶' }]
  await open()
  await choose('对话模式', '直接执行')
  await say('画一只猫')
  await page.getByText('AI 返回的工作流无效，请重新发送').waitFor()
  expect(kinds()).toEqual([])
  await button('重试').click()
  const fault = '工作流缺少提示词，请补充具体要求'
  await page.getByText(fault).waitFor()
  expect([orders, kinds()]).toEqual([0, []])
  expect(turns[1].clientRequestId).toBe(turns[0].clientRequestId)
  expect(turns[1].messages.at(-1)?.content).toContain('内容不是约定的 JSON')
  await button('重试').click()
  await page.getByText('清茶', { exact: true }).waitFor()
  expect(turns[2].messages.at(-1)?.content).toContain(`上一次返回的计划无法执行：${fault}`)
  expect(stored().filter(({ role }) => role === 'user')).toHaveLength(1)
})

test('after a failed save nothing is said twice, and no answer is paid twice', async () => {
  await open()
  played.refusals.push(500, 500)
  await say('你好')
  await page.getByText('对话尚未保存，请重试').waitFor()
  expect(await field().inputValue()).toBe('你好')
  await page.keyboard.press('Enter')
  await page.getByText('清茶一盏').waitFor()
  expect(stored().map(({ content }) => content)).toEqual(['你好', '清茶一盏'])

  // The second save of this turn is that of the answer.
  played.refusals.push(200, 500)
  replies = ['再来一盏']
  await say('还有吗')
  await page.getByText('再来一盏').waitFor()
  await button('重试保存').click()
  await expect.poll(() => stored().at(-1)?.content).toBe('再来一盏')
  expect([turns.length, stored().length]).toEqual([2, 4])
})

test('a wish on a canvas that was not made yet outlives a reload, and goes along to the new canvas', async () => {
  await page.goto(addressOf('/playground/ai-edit'))
  await field().fill('画一只猫')
  await page.reload()
  await expect.poll(() => field().inputValue()).toBe('画一只猫')
  expect(played.created).toBe(0)
  await button('展开侧栏').hover()
  await button('文本').click()
  await page.waitForURL(addressOf('/playground/ai-edit?id=c'))
  await page.reload()
  await expect.poll(() => field().inputValue()).toBe('画一只猫')
  await page.goto(addressOf('/playground/ai-edit'))
  await field().waitFor()
  expect(await field().inputValue()).toBe('')
})

test('a wish stays with the canvas that it was written for', async () => {
  await open()
  await field().fill('这张画布的')
  await page.goto(addressOf('/playground/ai-edit'))
  await field().fill('新画布的')
  await open()
  await expect.poll(() => field().inputValue()).toBe('这张画布的')
  await page.goto(addressOf('/playground/ai-edit'))
  await expect.poll(() => field().inputValue()).toBe('新画布的')
})

test('the conversation outlives a reload, is searched, and ends with a new topic', async () => {
  await open()
  await say('什么茶配晨雾？')
  await page.getByText('清茶一盏').waitFor()
  await field().fill('还没写完')
  await page.reload()
  await expect.poll(() => field().inputValue()).toBe('还没写完')
  await button('展开长对话').click()
  await page.getByText('清茶一盏').waitFor()
  await button('查找对话').click()
  await page.getByRole('textbox', { name: '查找对话' }).fill('晨雾')
  await page.keyboard.press('Enter')
  await page.getByText('什么茶配晨雾？').waitFor()

  await button('新话题').first().click()
  await say('什么酒配月亮？')
  await expect.poll(() => turns.length).toBe(2)
  expect(turns[1].messages.map(({ content }) => content)).toEqual(['什么酒配月亮？'])
})

test('an answer shows lists, tables and code, and none of their marks', async () => {
  const content = `# 方案
    春天来了。
| 方案 | 费用 |
| --- | --- |
| **水墨** | ¥0.20<br>一张 |
---
1. 主图
   - 左侧来光
   - 留白
2. 细节
选哪个？

正文[1]
---
- [ ] 校色

[1]: https://example.com

\`\`\`
没有结束 | 的代码`
  await open([], [{ id: 'm', role: 'assistant', content }])
  await button('展开长对话').click()
  const answer = page.locator('.reply').last()
  expect(await answer.innerText()).not.toMatch(/#|\*|---|<br>|- /)
  const counts = ['th', 'tbody td', 'ol > li', 'ol ul li', 'pre', 'b'].map(what =>
    answer.locator(what).count(),
  )
  expect(await Promise.all(counts)).toEqual([2, 2, 2, 2, 1, 2])
  expect(await answer.locator('li', { hasText: '选哪个' }).count()).toBe(0)
})

test('a wide table breaks no names and prices, and the words beside it stay in sight', async () => {
  const row = (cell: string) => `|${`${cell}|`.repeat(14)}\n`
  const content = `${row('镜号')}${row('-')}${row('¥0.20')}\n${'以上共五秒。'.repeat(20)}`
  await open([], [{ id: 'm', role: 'assistant', content }])
  await button('展开长对话').click()
  const widthOf = (what: string) =>
    page.locator(what).evaluate(element => element.getBoundingClientRect().width)
  expect(await widthOf('.reply > p')).toBeLessThan(await widthOf('.history'))
  const cell = page.locator('.reply td').first()
  expect(await cell.evaluate(element => element.clientHeight)).toBeLessThan(40)
})

test('a plan that was left in the middle does not look as if it went on, and one that failed tells why', async () => {
  const plan = (step: { status: 'running' | 'failed'; reason?: string }) => ({
    title: '画布操作',
    steps: [{ id: 'run-0', label: '生成 · 猫', ...step }],
  })
  const failed = plan({ status: 'failed', reason: '余额不足' })
  await open(
    [],
    [
      { id: 'f', role: 'assistant', content: '好的', plan: failed },
      { id: 'm', role: 'assistant', content: '好的', plan: plan({ status: 'running' }) },
    ],
  )
  await button('展开长对话').click()
  await page.getByText('执行已中断').waitFor()
  expect(await page.locator('.plan .spin').count()).toBe(0)
  expect(await page.getByText('余额不足').count()).toBe(1)
})

test('of a long conversation only the end is drawn, and typing draws none of it again', async () => {
  const long = '- **茶** 山间晨雾里的一盏清茶\n'.repeat(400)
  const messages = Array.from({ length: 500 }, (_, at) => ({
    id: `m${at}`,
    role: at % 2 ? ('assistant' as const) : ('user' as const),
    content: long,
  }))
  await open([], messages)
  await button('展开长对话').click()
  const history = page.getByRole('log', { name: '对话记录' })
  await expect.poll(() => history.getByRole('article').count()).toBeGreaterThan(0)
  expect(await history.getByRole('article').count()).toBeLessThan(100)
  const changes = await history.evaluateHandle(element => {
    const seen: MutationRecord[] = []
    const watched = { subtree: true, childList: true, characterData: true, attributes: true }
    new MutationObserver(records => seen.push(...records)).observe(element, watched)
    return seen
  })
  await field().pressSequentially('晨雾')
  expect(await changes.evaluate(seen => seen.length)).toBe(0)

  await history.evaluate(element => element.scrollTo({ top: 0 }))
  await page.locator('[data-message="m450"]').waitFor()
})

test('a wish that nothing could answer yet waits with its pictures until something is connected', async () => {
  await page.route('**/assistant', route => route.fulfill({ status: 503, json: {} }), { times: 1 })
  const [photo, logo] = [1, 2].map(picture)
  await open([photo, logo])
  await page.locator(`[data-id="${photo.id}"]`).click({ position: { x: 20, y: 20 } })
  await say('@照片 2')
  await say('印在杯子上')
  const link = page.getByRole('link', { name: '前往“模型与服务”' })
  await link.waitFor()
  await page.locator('.stage').click({ position: { x: 300, y: 60 } })
  await link.click()
  await page.waitForURL('**/settings**')
  await page.goto(addressOf('/playground/ai-edit?id=c'))
  await expect.poll(() => field().inputValue()).toBe('印在杯子上')
  await page.getByTitle('图 1 · 照片 1').waitFor()
  // Nobody has selected a card yet that this key could mean.
  await choose('对话模式', '直接执行')
  await page.keyboard.press('Backspace')
  await button('发送给画布 AI').click()
  await page.getByText('清茶一盏').waitFor()
  expect([turns[0].imageAssetIds, turns[0].workflow?.selectedNodeIds]).toEqual([
    ['p1', 'p2'],
    [photo.id, logo.id],
  ])
  // He may still speak of it.
  expect(await page.locator('.card.is-selected').count()).toBe(1)
})

test.each([
  ['the card that was selected for it last', '换成夜晚', ['p2']],
  ['no card of the words before, when an older version has kept others since', '画一只猫', []],
])('a wish that was cut off comes back with %s', async (_, kept, pictures) => {
  const [first, second] = [1, 2].map(picture)
  const select = (id: string) =>
    page.locator(`[data-id="${id}"]`).click({ position: { x: 20, y: 20 } })
  const stored = (key: string) => page.evaluate(name => localStorage.getItem(name), key)
  await open([first, second])
  await select(first.id)
  await field().fill('换成夜晚')
  await expect.poll(() => stored('lumetra-pointed:c')).toContain(first.id)
  await select(second.id)
  await expect.poll(() => stored('lumetra-pointed:c')).toContain(second.id)
  await page.evaluate(text => localStorage.setItem('lumetra-message:c', text), kept)

  // A window that is closed properly would store once more.
  page = Object.assign(await page.context().newPage(), { problems: [] })
  played = await playCanvas(page, answerTo)
  await open([first, second])
  await expect.poll(() => field().inputValue()).toBe(kept)
  await field().press('Enter')
  await expect.poll(() => turns.length).toBe(1)
  expect(turns[0].imageAssetIds ?? []).toEqual(pictures)
})

test('who selects the picture again before he answers a question of an older version means that one', async () => {
  const [photo, made] = [1, 2].map(picture)
  const references = { selectedNodeIds: [photo.id], assetIds: ['p1'], activeOnly: true }
  const result = { selectedNodeIds: [made.id], assetIds: ['p2'] }
  const options = [{ label: '少一点' }, { label: '多一点' }]
  const questions = [{ id: 'q', prompt: '留白多少？', multiple: false, options }]
  await open(
    [photo, made],
    [
      { id: '1', role: 'user', content: '换成夜晚', references },
      { id: '2', role: 'assistant', content: '已完成', nodeIds: [made.id], references: result },
      { id: '3', role: 'user', content: '加一行字', references },
      { id: '4', role: 'assistant', content: '好的。', questions, references },
    ],
  )
  await page.locator(`[data-id="${photo.id}"]`).click({ position: { x: 20, y: 20 } })
  await page.getByRole('button', { name: '多一点' }).click()
  await button('提交回答').click()
  await expect.poll(() => turns[0]?.workflow?.selectedSince).toBe(true)
})
