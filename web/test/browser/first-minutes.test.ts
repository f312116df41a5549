import type { Locator, Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { addressOf, openPage } from './chromium'
import { type Call, playCanvas } from './played-canvas'

/** What somebody does who opens the first canvas, with mouse and keys. */

const model = {
  id: 'gpt-image-2',
  label: 'GPT Image 2',
  series: 'openai',
  resolutions: ['1K'],
  imagePricesYuan: { '1K': 0.2 },
}

function answerTo({ path }: Call): object | undefined {
  if (path.endsWith('/dataflow-models')) return { models: [model], assistantModels: {} }
  if (path.endsWith('/progress')) return { phase: 'generating' }
  if (path === '/api/desktop/media') return { ready: true, status: 'ready' }
  if (path.startsWith('/api/generate')) return { state: 'completed', generation: { id: 'g' } }
  if (path.endsWith('/dataflow-results')) return { assets: [{ id: 'result' }] }
  return undefined
}

async function boxOf(target: Locator) {
  const box = await target.boundingBox()
  if (!box) throw new Error('nothing there')
  return { ...box, middle: [box.x + box.width / 2, box.y + box.height / 2] as const }
}

async function drag(page: Page, from: Locator, to: Locator): Promise<void> {
  // Waits until the view rests.
  await from.hover()
  await page.mouse.down()
  await page.mouse.move(...(await boxOf(to)).middle, { steps: 4 })
  await page.mouse.up()
}

const dropPictures = (page: Page, count: number) =>
  page.locator('.stage').evaluate((stage, files) => {
    const png =
      'iVBORw0KGgoAAAANSUhEUgAAAAIAAAABCAIAAAB7QOjdAAAADElEQVR4nGP4z8AAAAMBAQDJ/pLvAAAAAElFTkSuQmCC'
    const bytes = Uint8Array.from(atob(png), letter => letter.charCodeAt(0))
    const dataTransfer = new DataTransfer()
    for (let i = 0; i < files; i += 1) {
      dataTransfer.items.add(new File([bytes], `茶 ${i}.png`, { type: 'image/png' }))
    }
    const place = { bubbles: true, cancelable: true, clientX: 300, clientY: 200 }
    for (const name of ['dragover', 'drop']) {
      stage.dispatchEvent(new DragEvent(name, { ...place, dataTransfer }))
    }
  }, count)

test('the first canvas: add, type, wire, run, drop pictures, undo once', async () => {
  const page = await openPage()
  const played = await playCanvas(page, answerTo)
  await page.goto(addressOf('/playground/ai-edit'))
  const cards = page.locator('.card')

  const bar = page.getByRole('navigation', { name: '添加到画布' })
  const plus = await boxOf(bar.getByRole('button', { name: '展开侧栏' }))
  await page.mouse.move(...plus.middle)
  await bar.getByRole('button', { name: '文本' }).waitFor()
  await page.mouse.down()
  await page.mouse.up()
  expect(await cards.count()).toBe(0)
  await bar.getByRole('button', { name: '文本' }).click()
  // It stays in the middle while the canvas is made for it.
  await expect.poll(() => played.graph.nodes.length).toBe(1)
  expect((await boxOf(cards)).middle[0]).toBeCloseTo(720)
  await bar.getByRole('button', { name: 'AI 生图' }).click()
  const text = cards.nth(0)
  const maker = cards.nth(1)

  await text.getByTitle('双击输入文本').dblclick()
  await page.keyboard.type('晨雾里的茶山')
  await page.keyboard.press('Control+Enter')
  await page.getByRole('button', { name: '适应全部对象' }).click()
  await drag(page, text.locator('[data-port="output"]'), maker.locator('[data-port="prompt"]'))
  await expect.poll(() => played.graph.links.length).toBe(1)

  let deliver = () => {}
  const delivery = new Promise<void>(resolve => {
    deliver = resolve
  })
  await page.route(/assets\/result\?.*thumb/, async route => {
    await delivery
    await route.fallback()
  })
  await maker.getByRole('button', { name: '运行' }).click()
  const sheet = page.getByText('正在保存图像')
  await sheet.waitFor()
  deliver()
  const result = page.getByRole('img', { name: '生成结果' })
  await result.waitFor()
  await sheet.waitFor({ state: 'detached' })
  const seen = await boxOf(result)
  expect(seen.x).toBeGreaterThanOrEqual(0)
  expect(seen.x + seen.width).toBeLessThanOrEqual(1440)
  const own = await boxOf(maker)
  expect(seen.x).toBeGreaterThan(own.x + own.width)

  await bar.getByRole('button', { name: 'AI 视频' }).click()
  await page.getByRole('button', { name: '适应全部对象' }).click()
  await drag(
    page,
    cards.nth(2).locator('[data-port="output"]'),
    cards.nth(3).locator('[data-port="image"]'),
  )
  await expect.poll(() => played.graph.links.length).toBe(3)

  await dropPictures(page, 10)
  await expect.poll(() => cards.count()).toBe(14)
  const rows = () => new Set(played.graph.nodes.slice(4).map(({ y }) => y)).size
  await expect.poll(rows).toBe(3)
  await page.getByRole('button', { name: '撤销' }).click()
  await expect.poll(() => cards.count()).toBe(4)
  await page.keyboard.press('Space')
  expect(await cards.count()).toBe(4)
  expect(page.problems).toEqual([])
})

test('a canvas that nobody has moved yet opens clear of the bars', async () => {
  const page = await openPage()
  const played = await playCanvas(page, answerTo)
  const text = Array(30).fill('按顺序阅读').join('\n')
  played.canvas.revision = 0
  played.graph = { nodes: [], links: [], notes: [{ id: 'n', x: 500, y: 400, width: 400, text }] }
  await page.goto(addressOf('/playground/ai-edit?id=c'))
  const below = await boxOf(page.getByRole('complementary', { name: '画布助手' }))
  const lowest = async () => {
    const { y, height } = await boxOf(page.locator('.note'))
    return y + height
  }
  await expect.poll(lowest).toBeLessThan(below.y)
})
