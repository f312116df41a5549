import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { addressOf, openPage } from './chromium'
import { type Call, playCanvas, smallPicture } from './played-canvas'

/** The older board: what stands for a canvas that did not open, and the pictures that are stored on it. */

test('a canvas that does not open says why, and a picture put there begins a new one', async () => {
  const page = await openPage()
  const played = await playCanvas(page)
  const refused = { status: 404, json: { error: '画布不存在' } }
  await page.route('**/api/ai-canvases/lost', route => route.fulfill(refused))
  await page.goto(addressOf('/playground/ai-edit?id=lost'))
  await page.getByRole('alert').filter({ hasText: '画布不存在' }).waitFor()
  await page.getByRole('button', { name: '画布管理' }).click()
  const entries = await page.getByRole('menuitem').allTextContents()
  expect(entries).toEqual(['画布库', '新建画布', '恢复任务'])
  await page.keyboard.press('Escape')
  expect(played.created).toBe(0)

  const chooser = page.waitForEvent('filechooser')
  await page.getByRole('button', { name: '上传图片' }).click()
  await (await chooser).setFiles({
    name: '花瓶.png',
    mimeType: smallPicture.contentType,
    buffer: smallPicture.body,
  })
  await page.locator('.card').waitFor()
  expect(page.url()).toBe(addressOf('/playground/ai-edit?id=c'))
  expect(played.created).toBe(1)
  const [item] = played.canvas.state.items
  const same = { id: item.id, assetId: item.assetId }
  expect(played.graph.nodes).toMatchObject([{ ...same, title: '花瓶.png', status: 'ready' }])
  // What is over is not said again.
  expect(await page.getByText('画布不存在').count()).toBe(0)
})

const item = (id: string, fields = {}) => ({
  ...{ id, assetId: id, kind: 'result', visible: true, operation: '精准编辑' },
  ...{ x: 0, y: 0, width: 400, height: 300, sourceWidth: 400, sourceHeight: 300 },
  ...fields,
})

async function openBoard(
  items: object[],
  answer?: (call: Call) => object | undefined | Promise<object>,
) {
  const page: Page = await openPage()
  const played = await playCanvas(page, answer)
  played.canvas.state.items = items as Record<string, unknown>[]
  await page.goto(addressOf('/src/board/board.html?id=c'))
  await page.getByRole('button', { name: '图片 1' }).click()
  return { page, played }
}

test('an edited picture shows what its model got and gave, and never that of another one', async () => {
  let answerFirst = () => {}
  const held = new Promise<void>(resolve => (answerFirst = resolve))
  const { page } = await openBoard([item('one'), item('two')], ({ path }) => {
    if (path.endsWith('/one/diagnostics')) return held.then(() => ({ sent: false, returned: true }))
    return path.endsWith('/two/diagnostics') ? { sent: true, returned: false } : undefined
  })
  const shown = page.getByRole('region', { name: '精准编辑诊断图' })
  await shown.getByText('正在读取诊断图…').waitFor()
  await page.getByRole('button', { name: '图片 2' }).click()
  await shown.getByRole('img', { name: '精准编辑实际发送图' }).waitFor()
  answerFirst()
  // Comes after the late answer.
  await page.evaluate(() => fetch('/api/ai-canvases'))
  expect(await shown.getByText('模型回图（本站收到，拼回前）：不可用').count()).toBe(1)
  expect(await shown.getByRole('link').getAttribute('href')).toBe(
    '/api/ai-canvases/c/jobs/two/diagnostics/sent',
  )
})

test('an edit is stored before it is ordered, and a broken answer orders nothing again', async () => {
  const calls: string[] = []
  const model = {
    id: 'gpt-image-2',
    label: 'GPT',
    localEditEnabled: true,
    resolutions: ['1K', '4K'],
  }
  let order = ''
  const { page, played } = await openBoard([item('one', { operation: undefined })], call => {
    const { method, path, request } = call
    if (path.endsWith('/models')) return { models: [model] }
    if (method === 'POST') calls.push(path.replace(/[\da-f-]{36}/, 'ID'))
    if (path.endsWith('/jobs') && method === 'POST') return { job: request.postDataJSON() }
    if (path === '/api/generate') order = request.postDataBuffer()?.toString() ?? ''
    if (path === '/api/generate/recover') return { state: 'completed', generation: { id: 'g' } }
    return undefined
  })
  await page.route('**/api/generate', async route => {
    calls.push('/api/generate')
    order = route.request().postDataBuffer()?.toString() ?? ''
    await route.abort()
  })

  const box = await page.locator('.board-picture').boundingBox()
  if (!box) throw new Error('the picture is not drawn')
  await page.keyboard.press('m')
  await page.mouse.move(box.x + box.width / 4, box.y + box.height / 4)
  await page.mouse.down()
  await page.mouse.move(box.x + box.width / 2, box.y + box.height / 2, { steps: 3 })
  await page.mouse.up()
  await page.keyboard.press('Enter')
  await page.getByRole('textbox', { name: '整体修改要求' }).fill('暖光')
  await page.getByRole('button', { name: '开始编辑' }).click()
  await expect.poll(() => calls.length, { timeout: 15_000 }).toBe(5)
  const job = '/api/ai-canvases/c/jobs'
  expect(calls).toEqual([job, `${job}/ID`, '/api/generate', '/api/generate/recover', `${job}/ID`])
  const { x, width } = played.canvas.state.items[0].selection as { x: number; width: number }
  // The picture is not drawn on whole pixels.
  expect([x, width].map(side => Math.round(side / 10))).toEqual([10, 10])
  expect(order).toMatch(/name="resolution"\s+4K/)
  expect(order).toMatch(/name="prompt"\s+暖光/)
})
