import type { Page } from 'playwright-core'
import { beforeEach, expect, test } from 'vitest'
import type { DataflowNode } from '../../src/model/types'
import { accessibilityFaults } from './accessibility'
import { addressOf, openPage } from './chromium'
import { type Call, type PlayedCanvas, playCanvas } from './played-canvas'

/** AI nodes on the real canvas. The API is played here, so that every answer comes when the test wants it. */
let page: Page & { problems: string[] }
let played: PlayedCanvas
/** Whatever costs money or changes the canvas, in order. */
let calls: string[]
let generation: object
let progress: object
/** What the assistant says, once the test lets it. */
let reply: Promise<object>

const node = (id: string, kind: string, x: number, fields = {}) =>
  ({ id, kind, x, y: 80, width: 320, height: 148, collapsed: false, ...fields }) as DataflowNode

const service = (id: string) => ({
  modelIds: [id],
  defaultModelId: id,
  models: [{ id, label: id }],
})
const models = {
  models: [
    { id: 'gpt-image-2', label: 'GPT Image 2', series: 'openai', resolutions: ['1K'] },
    { id: 'gpt-image-3', label: 'GPT Image 3', series: 'openai', resolutions: ['1K', '4K'] },
    { id: 'film', label: '影片', series: 'minimax-h3', mediaKind: 'video', resolutions: ['4s'] },
    { id: 'veo', label: 'Veo 3.1', series: 'video-veo', mediaKind: 'video', resolutions: ['8s'] },
  ],
  series: [
    { id: 'video-veo', label: 'Google Veo', canvasFeatured: false, available: true },
    { id: 'video-wan', label: '万相视频', canvasFeatured: false, available: false },
    { id: 'minimax-h3', label: 'MiniMax H3', canvasFeatured: true, available: true },
  ].map(entry => ({ ...entry, kind: 'video' })),
  assistantModels: { chat: service('chat'), speech: service('speech') },
}

function answerTo({ method, path, request }: Call): object | Promise<object> | undefined {
  if (path.endsWith('/dataflow-models')) return models
  if (path.endsWith('/progress')) return progress
  if (path === '/api/desktop/media') {
    const isStarted = method === 'POST' || calls.includes('POST media')
    if (method === 'POST') calls.push('POST media')
    return { ready: false, status: isStarted ? 'downloading' : 'missing', progress: 0.424 }
  }
  if (method === 'PATCH') {
    const { nodes } = request.postDataJSON().state.dataflow
    calls.push(nodes[0].data?.requestId ? 'save request' : 'save')
  }
  if (path.startsWith('/api/generate')) {
    calls.push(method === 'DELETE' ? 'stop' : path)
    return generation
  }
  if (path.endsWith('/dataflow-results')) return { assets: [{ id: 'result' }] }
  if (path.endsWith('/assistant')) return reply
  return undefined
}

beforeEach(async () => {
  page = await openPage()
  calls = []
  generation = { state: 'completed', generation: { id: 'g' } }
  progress = { phase: 'generating' }
  reply = Promise.resolve({ reply: '**一盏**清茶' })
  played = await playCanvas(page, answerTo)
})

async function open(...nodes: DataflowNode[]) {
  played.graph = { nodes, links: [] }
  await page.goto(addressOf('/playground/ai-edit?id=c'))
}
const card = (id: string) => page.locator(`[data-id="${id}"]`)

test('the words just typed and the request are stored before the order goes out', async () => {
  await open(node('n', 'ai-image-openai', 120))
  await card('n').getByRole('textbox', { name: '提示词' }).fill('晨雾里的茶山')
  await card('n').getByRole('button', { name: '运行' }).click()
  await page.getByRole('img', { name: '生成结果' }).waitFor()
  expect(calls).toEqual(['save', 'save request', '/api/generate', 'save'])
  expect(played.graph.nodes[0].prompt).toBe('晨雾里的茶山')

  await page.reload()
  await page.getByRole('img', { name: '生成结果' }).waitFor()
  await card('n').getByText('结果已保存').waitFor()
  expect(page.problems).toEqual([])
})

test('the model and the size that are chosen on a card are ordered', async () => {
  await open(node('n', 'ai-image-openai', 120, { prompt: '晨雾里的茶山' }))
  const choose = async (list: string, option: string) => {
    await card('n').getByRole('combobox', { name: list }).click()
    await page.getByRole('option', { name: option }).click()
  }
  await choose('选择模型', 'GPT Image 3')
  await card('n').getByRole('button', { name: '参数与高级设置' }).click()
  await choose('输出分辨率', '4K')
  const order = page.waitForRequest('**/api/generate')
  await card('n').getByRole('button', { name: '运行' }).click()
  const form = (await order).postData() ?? ''
  expect(form).toMatch(/name="modelId"\s+gpt-image-3\s/)
  expect(form).toMatch(/name="resolution"\s+4K\s/)
})

test('every series with a model that is switched on can be chosen, the featured ones first', async () => {
  await open(node('v', 'ai-video-minimax', 120))
  await card('v').getByRole('combobox', { name: '视频模型系列' }).click()
  expect(await page.getByRole('option').allTextContents()).toEqual(['MiniMax H3', 'Google Veo'])
  await page.getByRole('option', { name: 'Google Veo' }).click()
  await card('v').getByText('Veo 3.1').waitFor()
  await expect.poll(() => played.graph.nodes[0]).toMatchObject({ modelId: 'veo' })
})

test('a run that was reloaded or stopped is asked for, never ordered again', async () => {
  generation = { state: 'pending' }
  await open(node('n', 'ai-image-openai', 120, { prompt: '山' }))
  await card('n').getByRole('button', { name: '运行' }).click()
  await card('n').getByRole('button', { name: '停止等待' }).waitFor()
  await expect.poll(() => calls.at(-1)).toBe('/api/generate')
  await page.reload()
  await card('n').getByRole('button', { name: '查询已有任务' }).click()
  await expect.poll(() => calls.at(-1)).toBe('/api/generate/recover')
  expect(calls).not.toContain('stop')
  await card('n').getByRole('button', { name: '停止等待' }).click()
  await expect.poll(() => calls).toContain('stop')
  generation = { state: 'completed', generation: { id: 'g' } }
  await card('n').getByRole('button', { name: '查询已有任务' }).click()
  await page.getByRole('img', { name: '生成结果' }).waitFor()
  expect(calls.filter(call => call === '/api/generate')).toHaveLength(1)
})

test('a card that waits long says why, within its own width', async () => {
  generation = { state: 'pending' }
  const message = 'AI 接口 HTTP 401：无效的令牌，请检查连接的密钥是否仍然有效；任务编号已保留'
  progress = { phase: 'generating', message }
  await open(
    node('n', 'ai-image-openai', 120, { prompt: '山' }),
    node('v', 'ai-video-minimax', 900, { prompt: '海浪拍打礁石' }),
  )
  for (const id of ['n', 'v']) {
    await card(id).getByRole('button', { name: '运行' }).click()
    const words = card(id).getByText(message).last()
    await words.waitFor()
    const [outer, inner] = [await card(id).boundingBox(), await words.boundingBox()]
    expect(inner?.width).toBeLessThan(outer?.width ?? 0)
  }
})

test('a double click on any state of the button means its first half only', async () => {
  generation = { state: 'pending' }
  await open(node('n', 'ai-image-openai', 120, { prompt: '山' }))
  const press = (name: string) => card('n').getByRole('button', { name }).dblclick()
  const isAt = (name: string) => card('n').getByRole('button', { name }).waitFor()
  await press('运行')
  await expect.poll(() => calls.at(-1)).toBe('/api/generate')
  await isAt('停止等待')
  await press('停止等待')
  await isAt('查询已有任务')
  expect(calls.filter(call => call.startsWith('/api/generate'))).toHaveLength(1)
  await press('查询已有任务')
  await expect.poll(() => calls.at(-1)).toBe('/api/generate/recover')
  await isAt('停止等待')
})

test('a button that took the place of another works soon, though timers may come early', async () => {
  await page.addInitScript(() => {
    const wait = window.setTimeout
    const early = (run: () => void, time = 0) => wait(run, time - 5)
    window.setTimeout = early as typeof wait
  })
  generation = { state: 'pending' }
  await open(node('n', 'ai-image-openai', 120, { prompt: '山' }))
  await card('n').getByRole('button', { name: '运行' }).click()
  await card('n').getByRole('button', { name: '停止等待' }).click()
  await card('n').getByRole('button', { name: '查询已有任务' }).click()
})

test('an order of which nobody knows the outcome is placed anew only after a warning', async () => {
  generation = { state: 'pending', outcomeUnknown: true, serviceWords: '余额不足' }
  await open(node('n', 'ai-image-openai', 120, { prompt: '山' }))
  const orders = () => calls.filter(call => call === '/api/generate').length
  const answerWith = async (answer: string) => {
    await card('n').getByRole('button', { name: '重新生成' }).click()
    const question = page.getByRole('dialog', { name: /可能再次付费/ })
    await question.getByRole('button', { name: answer }).click()
  }
  await card('n').getByRole('button', { name: '运行' }).click()
  await card('n').getByText('余额不足').waitFor()
  await card('n').getByRole('button', { name: '查询已有任务' }).waitFor()
  await answerWith('取消')
  expect(orders()).toBe(1)

  generation = { state: 'completed', generation: { id: 'g' } }
  await answerWith('继续')
  await page.getByRole('img', { name: '生成结果' }).waitFor()
  expect(orders()).toBe(2)
})

test('a folded chat keeps what is typed and takes its answer', async () => {
  let answer = () => {}
  reply = new Promise(resolve => {
    answer = () => resolve({ reply: '清茶' })
  })
  await open(node('n', 'ai-chat', 120))
  const field = card('n').getByRole('textbox', { name: '发送给 AI 的消息' })
  await field.fill('写一句')
  await page.keyboard.press('Enter')
  await field.fill('再来')
  await card('n').getByRole('button', { name: '简化节点' }).click()
  await field.waitFor({ state: 'hidden' })
  answer()
  await expect.poll(() => played.graph.nodes[0].messages?.length).toBe(2)
  await card('n').getByRole('button', { name: '展开节点' }).click()
  await card('n').getByText('清茶').waitFor()
  expect(await field.inputValue()).toBe('再来')
})

test('words that are being typed are there again after a reload and after going back', async () => {
  await open(node('n', 'ai-chat', 120), node('t', 'text-display', 500, { height: 210 }))
  played.graph = { ...played.graph, notes: [{ id: 'note', x: 900, y: 80, width: 200, text: '旧' }] }
  await page.reload()
  const message = card('n').getByRole('textbox', { name: '发送给 AI 的消息' })
  await message.fill('还没发')
  await card('t').locator('.text-sheet').dblclick()
  await card('t').getByRole('textbox', { name: '文本' }).fill('春茶')
  page.on('dialog', dialog => dialog.accept())
  await page.reload()
  await card('t').getByText('春茶').waitFor()
  expect(await message.inputValue()).toBe('还没发')

  await card('note').dblclick()
  await page.getByRole('textbox', { name: '标注', exact: true }).fill('新')
  await page.getByRole('link', { name: '退出画布' }).click()
  await page.getByRole('heading', { name: '全部画布' }).waitFor()
  await page.goBack()
  await card('note').getByText('新').waitFor()

  await card('note').dblclick()
  await page.getByRole('textbox', { name: '标注', exact: true }).fill('不要')
  // Long enough to be stored.
  await page.waitForTimeout(1000)
  await page.keyboard.press('Escape')
  await card('note').getByText('新').waitFor()
})

test('a node of another version and a note without text open and are saved as they were', async () => {
  const unknown = node('u', 'hologram', 600, { data: { angle: 30 } })
  await open(node('n', 'ai-chat', 120), unknown)
  played.graph = { ...played.graph, notes: [{ id: 'note', x: 0, y: 600, width: 200 }] }
  await page.reload()
  await card('u').getByText('此节点来自其他版本').waitFor()
  await card('n').getByRole('button', { name: '简化节点' }).click()
  await expect.poll(() => calls).toContain('save')
  expect(played.graph.nodes[1]).toEqual(unknown)
  expect(page.problems).toEqual([])
})

test('a field that is reached below the edge moves the view, not the stage', async () => {
  await open(node('n', 'ai-image-openai', 120), node('far', 'ai-tts', 120, { y: 1400 }))
  await card('far').getByRole('textbox').focus()
  const stage = page.getByRole('application')
  await expect.poll(() => stage.evaluate(element => element.scrollTop)).toBe(0)
  const box = await card('far').getByRole('textbox').boundingBox()
  expect(box?.y).toBeGreaterThan(0)
  expect(box?.y).toBeLessThan(900)
  await expect.poll(() => played.canvas.state.view.y).toBeLessThan(-500)
})

test('a chat sends by Enter, again after a failure, and gives its answer on', async () => {
  const pictures = node('p', 'image-display', 600, { assetIds: [...'abcdefghij'] })
  await open(node('n', 'ai-chat', 120), pictures)
  const [from, to] = ['p.outputs', 'n.images'].map(port => {
    const [nodeId, portId] = port.split('.')
    return { nodeId, portId }
  })
  played.graph = { ...played.graph, links: [{ id: 'l', from, to }] }
  await page.reload()
  await card('n').getByText('最多发送 8 张图片，以下 2 张不会发送').waitFor()
  const field = card('n').getByRole('textbox', { name: '发送给 AI 的消息' })
  await field.fill('写一句')
  await page.keyboard.press('Shift+Enter')
  await page.keyboard.type('文案')
  const answer = reply
  reply = Promise.resolve({ reply: ' ' })
  await page.keyboard.press('Enter')
  await card('n').getByText('AI 未返回内容，请重试').waitFor()
  reply = answer
  await card('n').getByRole('button', { name: '重新发送' }).click()
  await card('n').getByText('一盏清茶').waitFor()
  expect(await field.inputValue()).toBe('')
  const said = () => played.graph.nodes[0].messages?.map(({ content }) => content)
  await expect.poll(said).toEqual(['写一句\n文案', '**一盏**清茶'])
})

test('missing media tools are downloaded from a dialog that may be left', async () => {
  await open()
  const need = () => page.evaluate(() => window.dispatchEvent(new Event('lumetra:media-required')))
  await need()
  const dialog = page.getByRole('dialog', { name: '音视频工具' })
  await dialog.getByText('音视频处理需要下载本机工具。').waitFor()
  await dialog.getByRole('button', { name: '重试下载' }).click()
  await dialog.getByText('首次使用正在下载… 42%').waitFor()
  await need()
  expect(await dialog.count()).toBe(1)
  await dialog.getByRole('button', { name: '后台下载' }).click()
  await dialog.waitFor({ state: 'detached' })
})

test.each(['light', 'dark'] as const)('tickets are readable and named (%s)', async colorScheme => {
  await page.emulateMedia({ colorScheme })
  const error = '提示词不合规'
  await open(
    node('a', 'ai-image-openai', 120, { status: 'error', error, referenceAssetIds: ['r'] }),
    node('b', 'ai-tts', 480, { status: 'ready' }),
    node('c', 'ai-chat', 840, { messages: [{ id: 'm', role: 'user', content: '你好' }] }),
    node('d', 'image-prompt-extract', 1200),
  )
  for (const id of ['a', 'b']) {
    await card(id).getByRole('button', { name: '参数与高级设置' }).click()
  }
  expect(await accessibilityFaults(page)).toEqual([])
})
