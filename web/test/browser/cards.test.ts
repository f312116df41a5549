import { execFileSync } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { beforeEach, expect, test } from 'vitest'
import { overlap } from '../../src/model/geometry/box'
import { newNode } from '../../src/model/nodes/kinds'
import type { Box, DataflowNode, NodeKind } from '../../src/model/types'
import { accessibilityFaults } from './accessibility'
import { addressOf, openPage } from './chromium'
import { type PlayedCanvas, playCanvas, smallPicture } from './played-canvas'

/** Work on the media of cards, against an API that is played here. */
let page: Page & { problems: string[] }
let played: PlayedCanvas
let mediaCalls: Record<string, unknown>[]

beforeEach(async () => {
  page = await openPage()
  mediaCalls = []
  played = await playCanvas(page, ({ path, request }) => {
    if (!path.endsWith('/media') || path.startsWith('/api/desktop')) return undefined
    const call = request.postDataJSON()
    if (call.action === 'frame') return { asset: null }
    mediaCalls.push(call)
    if (call.action === 'crop') {
      const side = (name: 'width' | 'height', whole: number) => Math.round(call.rect[name] * whole)
      return { asset: { id: 'cropped' }, width: side('width', 1200), height: side('height', 800) }
    }
    return { asset: { id: 'film' } }
  })
})

const picture = (name: string) => {
  const body = readFileSync(join(import.meta.dirname, `../pictures/${name}.jpg`))
  played.files.set(name, { body, contentType: 'image/jpeg' })
  return name
}

/** A second of a tone, twice as loud in its second half. */
function tone(): Buffer {
  const samples = Int16Array.from(
    { length: 8000 },
    (_, i) => (i < 4000 ? 8000 : 16000) * (i % 2 || -1),
  )
  return wavFile(samples, 8000, 1)
}

function wavFile(samples: Int16Array | Uint8Array, rate: number, channels: number): Buffer {
  const frame = samples.BYTES_PER_ELEMENT * channels
  const head = Buffer.alloc(44)
  head.write('RIFF')
  head.writeUInt32LE(36 + samples.byteLength, 4)
  head.write('WAVEfmt ', 8)
  head.writeUInt32LE(16, 16)
  head.writeUInt16LE(1, 20)
  head.writeUInt16LE(channels, 22)
  head.writeUInt32LE(rate, 24)
  head.writeUInt32LE(rate * frame, 28)
  head.writeUInt16LE(frame, 32)
  head.writeUInt16LE(8 * samples.BYTES_PER_ELEMENT, 34)
  head.write('data', 36)
  head.writeUInt32LE(samples.byteLength, 40)
  return Buffer.concat([head, Buffer.from(samples.buffer)])
}

/** Two seconds, the second one in another colour, or its first pictures. */
function film(pictures = 50): Buffer {
  const folder = mkdtempSync(join(tmpdir(), 'lumetra-film-'))
  const file = join(folder, 'film.webm')
  const second = (colour: string) => ['-f', 'lavfi', '-i', `color=${colour}:s=64x36:d=1`]
  const length = ['-frames:v', String(pictures)]
  const joined = ['-filter_complex', 'concat', ...length, '-c:v', 'libvpx', '-v', 'error', file]
  execFileSync('ffmpeg', [...second('red'), ...second('blue'), ...joined])
  const body = readFileSync(file)
  rmSync(folder, { recursive: true })
  return body
}

async function open(kind: NodeKind, fields: Partial<DataflowNode>): Promise<void> {
  played.graph = { nodes: [{ ...newNode(kind, 'n', { x: 200, y: 100 }), ...fields }], links: [] }
  await page.goto(addressOf('/playground/ai-edit?id=c'))
  await page.locator('.card').waitFor()
}

test('a crop keeps the shape that was picked while its picture was loading', async () => {
  const assetId = picture('tin1')
  const data = { sourceWidth: 960, sourceHeight: 720 }
  let load = () => {}
  const loading = new Promise<void>(resolve => {
    load = resolve
  })
  // The card itself shows a thumbnail.
  await page.route(/assets\/tin1$/, async route => {
    await loading
    await route.fallback()
  })
  await open('image-display', { assetId, assetIds: [assetId], data })
  await page.locator('.face').click()
  await page.getByRole('button', { name: '裁剪' }).click()
  await page.getByRole('combobox', { name: '裁剪比例' }).click()
  await page.getByRole('option', { name: '1:1', exact: true }).click()
  load()
  const size = await page.getByRole('group', { name: '原位裁剪图像' }).locator('output').innerText()
  const [width, height] = size.split(' × ')
  expect(width).toBe(height)
})

test('a crop becomes the next version of its picture, and all pictures can be looked at', async () => {
  const assetIds = ['tin1', 'mount1', 'sea1'].map(picture)
  const title = '茶罐 1.2.jpg'
  await open('image-display', { title, assetId: assetIds[0], assetIds, activeIndex: 1 })
  await page.getByTitle('单击展开图像牌堆').click()
  await page.locator('.spread').nth(2).waitFor()
  await page.keyboard.press('Escape')
  await page.locator('.spread').first().waitFor({ state: 'detached' })
  const face = page.locator('.face')
  await page.getByRole('button', { name: '裁剪' }).click()
  const crop = page.getByRole('group', { name: '原位裁剪图像' })
  await crop.locator('output').waitFor()
  await crop.press('Enter')
  await crop.waitFor({ state: 'detached' })
  expect(mediaCalls).toEqual([])

  await page.getByRole('button', { name: '裁剪' }).click()
  await page.getByRole('combobox', { name: '裁剪比例' }).click()
  await page.getByRole('option', { name: '1:1', exact: true }).click()
  const corner = await crop.locator('[data-handle="4"]').boundingBox()
  await page.mouse.move((corner?.x ?? 0) + 6, (corner?.y ?? 0) + 6)
  await page.mouse.down()
  const before = await face.boundingBox()
  await page.mouse.move((corner?.x ?? 0) - 54, (corner?.y ?? 0) - 54)
  expect(await face.boundingBox()).toEqual(before)
  await page.mouse.up()
  const frameSize = async () => (await crop.locator('output').innerText()).split(' × ').map(Number)
  const [width, height] = await frameSize()
  expect(width).toBe(height)
  await page.getByRole('combobox', { name: '裁剪比例' }).click()
  await page.getByRole('option', { name: '4:3', exact: true }).click()
  const size = await frameSize()
  await page.keyboard.press('Enter')
  await crop.waitFor({ state: 'detached' })
  const [cropped] = played.graph.nodes
  expect(cropped).toMatchObject({
    assetIds: ['tin1', 'cropped', 'sea1'],
    activeIndex: 1,
    imageVersions: [['mount1', 'cropped']],
    data: { sourceWidth: size[0], sourceHeight: size[1] },
  })
  const file = page.getByRole('link', { name: '下载文件' })
  expect(await file.getAttribute('download')).toBe('茶罐 1.2')

  // The whole picture lies there again, in the frame that it has.
  await page.getByRole('button', { name: '裁剪' }).click()
  await crop.locator('output').waitFor()
  expect(await frameSize()).toEqual(size)
  await page.getByRole('combobox', { name: '裁剪比例' }).getByText('4:3').waitFor()
  await page.getByRole('combobox', { name: '裁剪比例' }).click()
  await page.getByRole('option', { name: '自由', exact: true }).click()
  await page.keyboard.press('Enter')
  await crop.waitFor({ state: 'detached' })
  expect(played.graph.nodes[0].assetIds).toEqual(assetIds)
  expect(mediaCalls, 'nothing was cut for it').toHaveLength(1)

  await face.dblclick()
  const preview = page.getByRole('dialog', { name: '图像预览' })
  await preview.getByText('2 / 3').waitFor()
  await page.keyboard.press('ArrowRight')
  await preview.getByText('3 / 3').waitFor()
  await page.keyboard.press('Escape')
  await preview.waitFor({ state: 'detached' })
  await expect.poll(() => played.graph.nodes[0].activeIndex).toBe(2)
  expect(page.problems).toEqual([])
})

test('the file of an edited picture is named after the first one, and has an ending', async () => {
  const [x, y] = [200, 100]
  const assetId = picture('tin1')
  const edit = (id: string, title: string, editSourceId?: string): DataflowNode => ({
    ...newNode('image-display', id, { x, y: y + 5000 * Number(id) }),
    ...{ title, assetId, assetIds: [assetId], data: { editSourceId, followInput: false } },
  })
  // Each was made from the other, as cards may tell whose wires were changed.
  const last = edit('0', '擦除结果', '1')
  played.graph = {
    nodes: [last, edit('1', '去背景结果', '2'), edit('2', '茶罐/蓝 1.2.jpg', '1')],
    links: [],
  }
  await page.goto(addressOf('/playground/ai-edit?id=c'))
  await page.locator('.face').first().click()
  const saved = page.waitForEvent('download')
  await page.getByRole('link', { name: '下载文件' }).click()
  expect((await saved).suggestedFilename()).toBe('茶罐 蓝 1.2-擦除结果.jpg')
})

test('a sound is cut without touching its file, and is downloaded as it was edited', async () => {
  played.files.set('tone', { body: tone(), contentType: 'audio/wav' })
  await open('audio-display', { assetId: 'tone', assetIds: ['tone'], title: '旁白' })
  await page.getByText('00:00.00 / 00:01.00').waitFor()
  await page.getByRole('button', { name: '播放音频' }).click()
  await page.getByText('00:01.00 / 00:01.00').waitFor()
  await page.locator('.audio-player').click({ position: { x: 60, y: 20 } })
  await page.getByRole('button', { name: '编辑音频' }).click()

  const editor = page.getByRole('dialog', { name: '编辑音频：旁白' })
  const mayClose = () =>
    page.evaluate(() => window.dispatchEvent(new Event('beforeunload', { cancelable: true })))
  await editor.getByLabel('淡出').fill('0.4')
  expect(await mayClose(), 'while it is typed').toBe(false)
  await page.keyboard.press('Control+z')
  expect(await mayClose()).toBe(true)
  const track = editor.locator('.timeline-track')
  const { width = 0 } = (await track.boundingBox()) ?? {}
  await track.click({ position: { x: width / 2, y: 40 } })
  await page.getByRole('button', { name: '分割音频' }).click()
  await editor.getByRole('button', { name: /^片段 2/ }).waitFor()
  await editor.getByLabel('淡出').fill('0.3')
  await page.keyboard.press('Control+z')
  expect(await editor.getByLabel('淡出').inputValue()).toBe('0')
  await editor.getByRole('button', { name: /^片段 2/ }).waitFor()
  await page.keyboard.press('Control+Shift+z')
  expect(await editor.getByLabel('淡出').inputValue()).toBe('0.3')
  await editor.getByLabel('淡出').fill('0.2')
  await page.getByRole('slider', { name: '裁剪入点' }).press('ArrowRight')
  expect(await accessibilityFaults(page)).toEqual([])
  const question = page.getByRole('dialog', { name: '放弃未保存的音频编辑？' })
  await page.keyboard.press('Escape')
  await question.waitFor()
  await page.keyboard.press('Enter')
  await question.waitFor({ state: 'detached' })
  expect(await mayClose()).toBe(false)
  await page.getByRole('button', { name: '应用编辑' }).click()
  await editor.waitFor({ state: 'detached' })
  await expect.poll(mayClose).toBe(true)

  const [{ audioEdit, assetId }] = played.graph.nodes
  expect(assetId).toBe('tone')
  const [first, second] = audioEdit?.segments ?? []
  expect(first.inPoint).toBeCloseTo(0.1)
  expect(second.inPoint).toBeCloseTo(0.5, 1)
  expect(second).toMatchObject({ outPoint: 1, fadeOut: 0.2, fadeOutEnd: 1 })

  await page.getByText('00:00.00 / 00:00.90').waitFor()
  const link = page.getByRole('link', { name: '下载文件' })
  expect(await link.getAttribute('download')).toBe('edited-audio.wav')
  expect(await link.getAttribute('href')).toMatch(
    /tone\?audioNodeId=n&audioRevision=[0-9a-f]{1,8}$/,
  )

  await page.getByRole('button', { name: '播放音频' }).click()
  await page.getByRole('button', { name: '暂停音频' }).waitFor()
  await page.getByRole('button', { name: '播放音频' }).waitFor()
  expect(page.problems).toEqual([])

  const refusal = { status: 503, json: { error: '正在下载音视频工具' } }
  await page.route(/audioRevision/, route => route.fulfill(refusal), { times: 1 })
  await link.click()
  await page.getByText('正在下载音视频工具').waitFor()
  const saved = page.waitForEvent('download')
  await link.click()
  expect((await saved).suggestedFilename()).toBe('edited-audio.wav')
})

test('a podcast of an hour can be cut, and shows that it is written down', async () => {
  const silence = new Uint8Array(3600 * 3000 * 2).fill(128)
  played.files.set('podcast', { body: wavFile(silence, 3000, 2), contentType: 'audio/wav' })
  const sound = { assetId: 'podcast', assetIds: ['podcast'], transcript: '大家好' }
  await open('audio-display', sound)
  await page.locator('.audio-player').click({ position: { x: 60, y: 20 } })
  await page.getByRole('button', { name: '重新转写' }).waitFor()
  await page.getByRole('button', { name: '编辑音频' }).click()
  await page.getByRole('button', { name: '片段 1，60:00.00' }).waitFor()
})

/** Else the window keeps the whole file in memory, for as long as the program runs. */
test('a sound is let go of as soon as its waveform is drawn', async () => {
  await page.addInitScript(() => {
    const opened: HTMLAudioElement[] = []
    const construct = (Sound: typeof Audio) => {
      const sound = new Sound()
      opened.push(sound)
      return sound
    }
    Object.assign(window, { opened, Audio: new Proxy(Audio, { construct }) })
  })
  played.files.set('tone', { body: tone(), contentType: 'audio/wav' })
  await open('audio-display', { assetId: 'tone', assetIds: ['tone'] })
  await page.getByText('00:00.00 / 00:01.00').waitFor()
  const states = await page.evaluate(() =>
    (window as unknown as { opened: HTMLAudioElement[] }).opened.map(sound => sound.networkState),
  )
  expect(states).toEqual([0]) // NETWORK_EMPTY
})

test('a broken file is named, and the others arrive', async () => {
  await open('text-display', {})
  const refuse = { status: 400, json: { error: '图片无法读取' } }
  await page.route('**/assets', route => route.fulfill(refuse), { times: 1 })
  const drop = (...names: string[]) =>
    page.locator('.stage').evaluate((stage, dropped) => {
      const dataTransfer = new DataTransfer()
      const png = Uint8Array.from(`\x89PNG${'\0'.repeat(20)}`, letter => letter.charCodeAt(0))
      for (const name of dropped) {
        dataTransfer.items.add(new File([png], name, { type: 'image/png' }))
      }
      const place = { bubbles: true, cancelable: true, clientX: 700, clientY: 300 }
      stage.dispatchEvent(new DragEvent('drop', { ...place, dataTransfer }))
    }, names)
  await Promise.all([drop('坏.png', '好.png'), drop('后来.png')])
  const titles = () => played.graph.nodes.slice(1).map(({ title }) => title)
  await expect.poll(titles).toEqual(['好.png', '后来.png'])
  await page.getByText('“坏.png”未导入：图片无法读取', { exact: true }).waitFor()
})

test('a film that cannot be played here shows its poster and says so', async () => {
  const body = readFileSync(join(import.meta.dirname, '../pictures/tin1.jpg'))
  played.files.set('film', { body, contentType: 'video/mp4' })
  await open('video-display', { assetId: 'film', assetIds: ['film'] })
  await page.locator('.caption').click()
  await page.getByText('这里无法播放此视频').waitFor()
  const shape = () =>
    page.locator('.face').evaluate(({ clientWidth, clientHeight }) => clientWidth / clientHeight)
  const { naturalWidth, naturalHeight } = await page
    .locator('.face img')
    .evaluate(({ naturalWidth, naturalHeight }: HTMLImageElement) => ({
      naturalWidth,
      naturalHeight,
    }))
  await expect.poll(shape).toBeCloseTo(naturalWidth / naturalHeight, 1)
})

test('a picture that was turned away while one cut it out is not paid for unseen', async () => {
  const providerProtocol = 'openai-v1-images-generations'
  const model = { id: 'gpt-image-2', providerProtocol, series: 'openai', resolutions: ['1K'] }
  const json = { models: [model], series: [], assistantModels: {}, modelDefaults: {} }
  await page.route('**/dataflow-models', route => route.fulfill({ json }))
  const assetIds = ['sea1', 'mount1', 'tin1'].map(picture)
  await open('image-display', { assetIds })
  await page.locator('.face').click()
  await page.getByRole('button', { name: '更多图片操作' }).click()
  await page.getByRole('menuitem', { name: '抠图' }).click()
  await page.getByRole('button', { name: '下一张' }).click()
  await page.getByRole('button', { name: '开始抠图' }).click()
  await page.getByText('图片已切换，请重新选择要抠的图').waitFor()
  expect(played.graph.nodes).toHaveLength(1)
  await page.getByRole('button', { name: '上一张' }).click()
  await page.getByText('图片已切换').waitFor({ state: 'detached' })
  await page.getByRole('button', { name: '开始抠图' }).click()
  await expect.poll(() => played.graph.nodes.length).toBe(2)
})

test('a result is saved under the name of the photo that it was made from', async () => {
  const shown = (id: string, x: number, title: string) => ({
    ...newNode('image-display', id, { x, y: 100 }),
    ...{ title, assetIds: [picture('tin1')] },
  })
  const wire = (id: string, [from, output]: string[], [to, input]: string[]) => ({
    ...{ id, from: { nodeId: from, portId: output }, to: { nodeId: to, portId: input } },
  })
  played.graph = {
    nodes: [
      shown('photo', 100, '茶罐 12.jpg'),
      newNode('ai-image-openai', 'maker', { x: 700, y: 100 }),
      shown('result', 1000, '生成结果'),
    ],
    links: [
      wire('a', ['photo', 'output'], ['maker', 'source']),
      wire('b', ['maker', 'images'], ['result', 'images']),
    ],
  }
  await page.goto(addressOf('/playground/ai-edit?id=c'))
  await page.locator('.card[data-id="result"] .face').click()
  const file = page.getByRole('link', { name: '下载文件' })
  expect(await file.getAttribute('download')).toBe('茶罐 12-生成结果')

  played.graph.nodes[2].title = '夜景'
  const data = { editSourceId: 'result' }
  played.graph.nodes.push({ ...shown('cut', 1700, '去背景结果'), data })
  await page.reload()
  await page.locator('.card[data-id="cut"] .face').click()
  expect(await file.getAttribute('download')).toBe('茶罐 12-夜景-去背景结果')
})

test('a film card offers the shapes that its model makes', async () => {
  const openWith = async (shapes: string[]) => {
    const model = { id: 'm', mediaKind: 'video', series: 'minimax', resolutions: ['5s'], shapes }
    const json = { models: [model], series: [], assistantModels: {}, modelDefaults: {} }
    await page.route('**/dataflow-models', route => route.fulfill({ json }))
    await open('ai-video-minimax', { width: 320, data: { aspectRatio: '9:16' } })
    const settings = page.getByRole('button', { name: '参数与高级设置' })
    await settings.getByText('5s').waitFor()
    const folded = await settings.innerText()
    await settings.click()
    await page.getByText('时长/分辨率').waitFor()
    return folded
  }
  expect(await openWith([])).not.toContain('自动')
  const choice = page.getByRole('combobox', { name: '视频比例' })
  expect(await choice.count()).toBe(0)
  expect(await openWith(['16:9', '9:16'])).toContain('16:9 竖版')
  await choice.click()
  await page.getByRole('option', { name: '16:9 · 横版', exact: true }).click()
  await expect.poll(() => played.graph.nodes[0].data?.aspectRatio).toBe('16:9')
})

test('the arrow keys move a slider on that the mouse has let go, and Ctrl+Z moves it back', async () => {
  await open('ai-tts', { prompt: '从前有一只小猫。' })
  await page.getByRole('button', { name: /^参数与高级设置/ }).click()
  const speed = page.getByRole('slider', { name: '语速' })
  await speed.click()
  const clicked = Number(await speed.inputValue())
  await page.waitForTimeout(100)
  await page.keyboard.press('ArrowRight')
  expect(Number(await speed.inputValue())).toBeCloseTo(clicked + 0.1)
  await page.keyboard.press('Control+z')
  await expect.poll(async () => Number(await speed.inputValue())).toBeCloseTo(clicked)
})

test('a stack opens by a double click, and the arrow keys move the line between two pictures', async () => {
  const assetIds = ['sea1', 'tin1'].map(picture)
  await open('image-display', { assetIds, data: { followInput: false } })
  await page.locator('.face').dblclick()
  await page.getByRole('dialog', { name: '图像预览' }).waitFor()
  await page.keyboard.press('Escape')

  await page.getByRole('button', { name: '划像对比' }).click()
  const line = page.getByRole('slider', { name: '划像对比位置' })
  await page.waitForTimeout(100)
  await page.keyboard.press('ArrowRight')
  expect(await line.inputValue()).toBe('51')
  await page.keyboard.press('Control+c')
  await page.keyboard.press('Control+v')
  await expect.poll(() => played.graph.nodes.length).toBe(2)
})

test('a second click in a group means one card: its actions, its pictures, the wish to the assistant', async () => {
  const assetIds = ['sea1', 'mount1', 'tin1'].map(picture)
  const stack = { ...newNode('image-display', 'a', { x: 200, y: 100 }), assetIds }
  const other = {
    ...newNode('image-display', 'b', { x: 900, y: 100 }),
    assetIds: [picture('sea1')],
  }
  played.graph = { nodes: [stack, other], links: [], groups: [{ id: 'g', memberIds: ['a', 'b'] }] }
  await page.goto(addressOf('/playground/ai-edit?id=c'))
  const face = page.locator('.card[data-id="a"] .face')
  const references = page.getByRole('button', { name: /^移除引用/ })
  await page.getByRole('textbox', { name: '告诉 AI 要在画布上做什么' }).fill('改成蓝色')
  await face.click()
  await expect.poll(() => references.count()).toBe(2)
  await page.waitForTimeout(500) // else it would be a double click
  await face.click()
  await expect.poll(() => references.count()).toBe(1)
  await page.getByRole('button', { name: '裁剪' }).waitFor()
  await page.waitForTimeout(500)
  await face.click()
  const last = page.locator('.spread').nth(2)
  await last.waitFor()
  await page.waitForTimeout(600) // until it lies still
  const { x = 0, y = 0, width = 0, height = 0 } = (await last.boundingBox()) ?? {}
  await page.mouse.click(x + width - 40, y + height / 2)
  await expect.poll(() => played.graph.nodes[0].activeIndex).toBe(2)
})

test('several cards of a group can be selected, and only these are aligned, or one is deleted', async () => {
  const nodes = ['a', 'b', 'c', 'd'].map((id, index) => ({
    ...newNode('image-display', id, { x: 100 + index * 600, y: 100 + index * 50 }),
    assetIds: [picture('sea1')],
  }))
  played.graph = { nodes, links: [], groups: [{ id: 'g', memberIds: ['a', 'b', 'c', 'd'] }] }
  await page.goto(addressOf('/playground/ai-edit?id=c'))
  const face = (id: string) => page.locator(`.card[data-id="${id}"] .face`)
  await face('a').click()
  await page.waitForTimeout(500) // else it would be a double click
  await face('a').click()
  await face('b').click({ modifiers: ['Shift'] })
  await page.getByRole('button', { name: '向上对齐' }).click()
  await expect.poll(() => played.graph.nodes.map(({ y }) => y)).toEqual([100, 100, 200, 250])
  await face('b').click()
  await page.keyboard.press('Delete')
  await expect.poll(() => played.graph.nodes.map(({ id }) => id)).toEqual(['a', 'c', 'd'])
})

test('whoever opens the stack of one of several selected cards means that one', async () => {
  const assetIds = ['sea1', 'mount1', 'tin1'].map(picture)
  const stack = { ...newNode('image-display', 'a', { x: 200, y: 100 }), assetIds }
  played.graph = {
    nodes: [stack, newNode('text-display', 'b', { x: 900, y: 100 })],
    links: [],
  }
  await page.goto(addressOf('/playground/ai-edit?id=c'))
  await page.locator('.card[data-id="b"]').click()
  await page.locator('.card[data-id="a"] .face').click({ modifiers: ['Shift'] })
  await page.getByTitle('单击展开图像牌堆').click()
  await page.locator('.spread').first().waitFor()
  await page.keyboard.press('Delete')
  await expect.poll(() => played.graph.nodes.map(({ id }) => id)).toEqual(['b'])
})

test.each([
  ['', []],
  [' of a group', [{ id: 'g', memberIds: ['a', 'b'] }]],
])('pictures are taken off an open stack%s one after the other', async (_, groups) => {
  const stack = newNode('image-display', 'a', { x: 200, y: 100 })
  const assetIds = ['sea1', 'mount1', 'tin1'].map(picture)
  const beside = { ...newNode('text-display', 'b', { x: 800, y: 100 }), height: 500 }
  played.graph = { nodes: [{ ...stack, assetIds }, beside], links: [], groups }
  await page.goto(addressOf('/playground/ai-edit?id=c'))
  await page.getByTitle('单击展开图像牌堆').click()
  for (let i = 0; i < 4; i++) await page.getByRole('button', { name: '缩小画布' }).click()
  for (const y of [200, 600]) {
    await page.waitForTimeout(600)
    const last = await page.locator('.spread').last().boundingBox()
    if (!last) throw new Error('the stack has closed')
    await page.mouse.move(last.x + last.width - 15, last.y + last.height / 2)
    await page.mouse.down()
    await page.mouse.move(1300, y, { steps: 4 })
    await page.mouse.up()
  }
  const shown = () => played.graph.nodes.flatMap(node => node.assetIds ?? [])
  await expect.poll(shown).toEqual(['sea1', 'tin1', 'mount1'])
})

test('a film whose size is told late is played all the same', async () => {
  played.files.set('film', { body: film(), contentType: 'video/webm' })
  await page.addInitScript(() => {
    const { get } = Object.getOwnPropertyDescriptor(HTMLVideoElement.prototype, 'videoWidth') ?? {}
    const isTold = new WeakSet<object>()
    Object.defineProperty(HTMLVideoElement.prototype, 'videoWidth', {
      get(this: HTMLVideoElement) {
        return isTold.has(this) ? get?.call(this) : 0
      },
    })
    const tell = ({ target }: Event) => {
      isTold.add(target as Element)
      target?.dispatchEvent(new Event('resize'))
    }
    window.addEventListener('loadedmetadata', event => setTimeout(tell, 500, event), true)
  })
  await open('video-display', { assetId: 'film', assetIds: ['film'] })
  await page.getByRole('button', { name: '播放视频' }).click()
  await page.getByText(/00:0[12] \/ 00:02/).waitFor()
  const { width, height } = (await page.locator('.face').boundingBox()) ?? { width: 0, height: 1 }
  expect(width / height).toBeCloseTo(64 / 36, 1)
  await page.locator('.face').dblclick()
  await page.getByRole('dialog', { name: '视频预览' }).waitFor()
})

test('a double click plays a film only in its preview, and one click where it lies', async () => {
  played.files.set('film', { body: film(), contentType: 'video/webm' })
  await open('video-display', { assetId: 'film', assetIds: ['film'] })
  const card = page.locator('.card video')
  await card.evaluate(video =>
    video.addEventListener('play', () => video.setAttribute('title', 'started')),
  )
  // As a hand does it: the second press lasts beyond the moment in which one click would start the film.
  await page.locator('.face').click({ delay: 90 })
  await page.waitForTimeout(130)
  await page.mouse.down({ clickCount: 2 })
  await page.waitForTimeout(90)
  await page.mouse.up({ clickCount: 2 })
  const preview = page.getByRole('dialog', { name: '视频预览' })
  await preview.waitFor()
  await page.waitForTimeout(300)
  expect(await card.getAttribute('title')).toBeNull()
  await page.keyboard.press('Escape')
  await preview.waitFor({ state: 'detached' })
  await page.locator('.face').click()
  await page.getByRole('button', { name: '暂停视频' }).waitFor()
  expect(await card.getAttribute('title')).toBe('started')
})

test('a frame and a clip of a film get cards of their own', async () => {
  played.files.set('film', { body: film(), contentType: 'video/webm' })
  await open('video-display', { assetId: 'film', assetIds: ['film'] })
  await page.getByText('00:00 / 00:02').waitFor()
  await page.getByRole('slider', { name: '视频时间进度条' }).fill('1.5')
  await page.locator('.caption').click()
  await page.getByRole('button', { name: '提取当前帧' }).click()
  await page.getByText('当前帧已保存，并已连接图像展示节点').waitFor()
  expect(played.graph.nodes[1]).toMatchObject({ kind: 'image-display', assetIds: ['new1'] })
  expect(played.graph.nodes[0].frameAssetId).toBe('new1')
  const colour = await page.evaluate(async address => {
    const image = new Image()
    image.src = address
    await image.decode()
    const context = new OffscreenCanvas(64, 36).getContext('2d')
    context?.drawImage(image, 0, 0)
    return [...(context?.getImageData(32, 18, 1, 1).data ?? [])]
  }, '/api/ai-canvases/c/assets/new1')
  expect(colour[2]).toBeGreaterThan(200)
  expect(colour[0]).toBeLessThan(50)

  await page.getByRole('button', { name: '截取片段' }).click()
  await page.getByRole('slider', { name: '片段开始' }).press('Home')
  await page.getByRole('slider', { name: '片段结束' }).press('Shift+ArrowLeft')
  expect(await accessibilityFaults(page)).toEqual([])
  await page.getByRole('button', { name: '保存片段' }).click()
  await page.getByText('片段已保存，并已连接视频展示节点').waitFor()
  expect(mediaCalls).toEqual([{ action: 'trim', assetId: 'film', start: 0, end: 1 }])
  expect(played.graph.links.map(({ from }) => from.portId)).toEqual(['frame', 'output'])

  await page.locator('.caption').first().click()
  await page.getByRole('button', { name: '提取当前帧' }).click()
  await expect.poll(() => played.graph.nodes.length).toBe(4)
  const [source, first, , second] = await page.locator('.card').evaluateAll(cards =>
    cards.map(card => {
      const { x, y, width, height } = card.getBoundingClientRect()
      return { x, y, width, height }
    }),
  )
  expect(overlap(first, second)).toBe(false)
  expect([source.x > 0, source.y > 0]).toEqual([true, true])
  expect(page.problems).toEqual([])
})

test('a frame that arrives after another film was put on top is not given on as one of that film', async () => {
  const contentType = 'video/webm'
  for (const id of ['one', 'two']) played.files.set(id, { body: film(), contentType })
  await open('video-display', { assetIds: ['one', 'two'] })
  await page.getByText('00:00 / 00:02').waitFor()
  await page.locator('.caption').click()
  await page.route('**/c/assets', async route => {
    await page.getByRole('button', { name: '下一个' }).click()
    await route.fallback()
  })
  await page.getByRole('button', { name: '提取当前帧' }).click()
  await page.getByText('当前帧已保存，并已连接图像展示节点').waitFor()
  await expect.poll(() => played.graph.nodes.length).toBe(2)
  expect(played.graph.nodes[0].activeIndex).toBe(1)
  expect(played.graph.nodes[0].frameAssetId).toBeUndefined()
})

test('a long cut can be called off, which ends its work', async () => {
  played.files.set('film', { body: film(), contentType: 'video/webm' })
  await open('video-display', { assetId: 'film', assetIds: ['film'] })
  await page.getByText('00:00 / 00:02').waitFor()
  const place = '/api/desktop/answers/cut'
  const headers = { location: place, 'preference-applied': 'respond-async' }
  await page.route('**/c/media', route => route.fulfill({ status: 202, headers, json: {} }))
  const asked: string[] = []
  await page.route(`**${place}`, route => {
    asked.push(route.request().method())
    return route.fulfill({ status: 202, headers, json: {} })
  })
  await page.locator('.caption').click()
  await page.getByRole('button', { name: '截取片段' }).click()
  await page.getByRole('button', { name: '保存片段' }).click()
  await expect.poll(() => asked).toContain('GET')
  await page.getByRole('button', { name: '取消' }).click()
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  await expect.poll(() => asked.at(-1)).toBe('DELETE')
})

test('a film with a poster loads when it is sought', async () => {
  played.files.set('film', { body: film(), contentType: 'video/webm' })
  await page.route(/cover=1/, route => route.fulfill(smallPicture))
  await open('video-display', { assetId: 'film', assetIds: ['film'] })
  await page.locator('.face > img').waitFor()
  const video = page.locator('.face > video')
  const stateOf = () => video.evaluate((element: HTMLVideoElement) => element.readyState)
  expect(await stateOf()).toBe(0)
  await page.getByRole('slider', { name: '视频时间进度条' }).fill('0.5')
  await page.getByText('00:01 / 00:02').waitFor()
  expect(await video.isVisible()).toBe(true)

  const { x, y, width, height } = (await video.boundingBox()) as Box
  await page.mouse.move(x + width / 2, y + height - 20)
  await page.mouse.down()
  await page.mouse.move(x + width / 2 + 40, y + height - 20, { steps: 4 })
  await page.mouse.up()
  expect((await video.boundingBox())?.x, 'it can be moved by every part').toBeCloseTo(x + 40)
})

test('a film whose end was sought shows its last picture, and is cut and played from its start', async () => {
  played.files.set('film', { body: film(), contentType: 'video/webm' })
  await open('video-display', { assetId: 'film', assetIds: ['film'] })
  await page.getByText('00:00 / 00:02').waitFor()
  const time = page.getByRole('slider', { name: '视频时间进度条' })
  await time.fill('2')
  await expect.poll(() => time.inputValue()).toBe('1.98')
  await page.locator('.caption .detail').click()
  await page.getByRole('button', { name: '截取片段' }).click()
  await page.getByText('开始 0:00.0').waitFor()
  await page.getByRole('button', { name: '取消' }).click()
  await page.getByRole('button', { name: '播放视频' }).click()
  await expect.poll(async () => Number(await time.inputValue())).toBeLessThan(1.5)
})

test('a film of a single picture rests when it is sought', async () => {
  played.files.set('film', { body: film(1), contentType: 'video/webm' })
  await open('video-display', { assetId: 'film', assetIds: ['film'] })
  const video = page.locator('video')
  const state = () => video.evaluate((element: HTMLVideoElement) => element.readyState)
  await expect.poll(state).toBe(4)
  const sought = video.evaluate(async (element: HTMLVideoElement) => {
    let count = 0
    element.addEventListener('seeking', () => {
      count += 1
    })
    element.currentTime = element.duration / 2
    await new Promise(resolve => setTimeout(resolve, 300))
    return count
  })
  expect(await sought).toBe(1)
})

test('beside the right edge everything that can be done with a picture is in reach', async () => {
  await open('image-display', { assetId: 'a', assetIds: ['a'], x: 1300 })
  await page.locator('.card').click()
  const last = await page.getByRole('button', { name: '更多图片操作' }).boundingBox()
  expect((last?.x ?? 2000) + (last?.width ?? 0)).toBeLessThanOrEqual(1440)
})

test('a long message about an order stays on its card, above the buttons', async () => {
  const error = '应用已重启，原请求连接已结束。未收到图片，请到中转后台核对原请求。'.repeat(3)
  await page.route('**/api/generate/recover', route =>
    route.fulfill({ status: 409, json: { error } }),
  )
  const task = {
    ...{
      requestId: '55555555-0000-4000-8000-000000000000',
      canvasId: 'c',
      assetId: picture('vase2'),
      description: '',
      startedAt: 1,
    },
    ...{ targetWidth: 2400, targetHeight: 600, featherPercent: 5 },
    model: { id: 'm', label: 'M', providerId: 'p', defaultResolution: '1K' },
    layout: { x: 0, y: 0, margins: { left: 0, right: 1600, top: 0, bottom: 0 } },
  }
  const at = { x: 200, y: 100 }
  const source = { ...newNode('image-display', 's', at), assetId: 'vase2', assetIds: ['vase2'] }
  const data = { expandTask: JSON.stringify(task) }
  played.graph = {
    nodes: [source, { ...newNode('image-expand', 'n', { ...at, x: 800 }), data }],
    links: [
      { id: 'l', from: { nodeId: 's', portId: 'output' }, to: { nodeId: 'n', portId: 'source' } },
    ],
  }
  await page.goto(addressOf('/playground/ai-edit?id=c'))
  const message = await page.locator('.waiting').getByText(error).boundingBox()
  const button = await page.getByRole('button', { name: '调整范围' }).boundingBox()
  const card = await page.locator('[data-id="n"] .face').boundingBox()
  if (!message || !button || !card) throw new Error('nothing there')
  expect(message.y).toBeGreaterThan(card.y)
  expect(message.x + message.width).toBeLessThanOrEqual(card.x + card.width)
  expect(message.y + message.height).toBeLessThanOrEqual(button.y)
})

test('what a field has no room for is told of, also once the rest is stored', async () => {
  await open('ai-image-openai', {})
  await page.getByRole('textbox', { name: '提示词' }).fill('茶'.repeat(100_001))
  await expect.poll(() => played.graph.nodes[0].prompt?.length).toBe(100_000)
  expect(await page.getByText('超出的部分没有放入').isVisible()).toBe(true)
})
