import type { Page } from 'playwright-core'
import { beforeEach, expect, test } from 'vitest'
import { openPage } from './chromium'
import { startDevServer } from './dev-server'
import { type PlayedCanvas, playCanvas } from './played-canvas'

/** The page around the stage, and what it says about saves. */
const addressOf = startDevServer()
let page: Page & { problems: string[] }
let played: PlayedCanvas

beforeEach(async () => {
  page = await openPage()
  played = await playCanvas(page)
})

async function open(address: string) {
  await page.goto(addressOf(address))
  await page.getByRole('application', { name: '画布' }).waitFor()
  await page.getByText('正在恢复画布…').waitFor({ state: 'detached' })
}

async function addText() {
  await page.getByRole('button', { name: '展开侧栏' }).hover()
  await page.getByRole('button', { name: '文本', exact: true }).click()
  await page.locator('.card').waitFor()
}

test('the first edit of a new canvas puts its id into the address and keeps the editor', async () => {
  await open('/playground/ai-edit')
  await addText()
  await page.waitForURL(addressOf('/playground/ai-edit?id=c'))
  expect(played.created).toBe(1)
  await expect.poll(() => played.graph.nodes.length).toBe(1)
  await page.keyboard.press('Control+z')
  await page.locator('.card').waitFor({ state: 'detached' })
})

test('a failed save stays in sight until it is sent again, and leaving asks first', async () => {
  await open('/playground/ai-edit?id=c')
  played.refusals.push(500)
  await addText()
  await page.getByText('修改尚未保存').waitFor()

  const questions: string[] = []
  page.on('dialog', dialog => {
    questions.push(dialog.message())
    dialog.dismiss()
  })
  await page.getByRole('link', { name: '退出画布' }).click()
  expect(questions).toEqual(['画布仍有未保存内容或任务，确定离开？'])

  await page.getByRole('button', { name: '重试保存' }).click()
  await page.getByText('修改尚未保存').waitFor({ state: 'detached' })
  await page.getByRole('link', { name: '退出画布' }).click()
  await page.getByRole('heading', { name: '全部画布' }).waitFor()
  expect(questions).toHaveLength(1)
})

test('in a small window a failed save leaves the way out free, and can be put away', async () => {
  await page.setViewportSize({ width: 800, height: 600 })
  await open('/playground/ai-edit?id=c')
  played.refusals.push(404, 500)
  await addText()
  await page.getByText('画布已不存在，请复制需要保留的文字').waitFor()
  const alert = await page.locator('.save-alert').boundingBox()
  const bar = await page.getByRole('group', { name: '画布界面' }).boundingBox()
  expect((alert?.x ?? 0) + (alert?.width ?? 0)).toBeLessThan(bar?.x ?? 0)
  await page.getByRole('button', { name: '关闭提示' }).click()
  await page.locator('.save-alert').waitFor({ state: 'detached' })
  await page.keyboard.press('Control+z')
  await page.getByText('修改尚未保存').waitFor()
})

test('a save that fails says why', async () => {
  await open('/playground/ai-edit?id=c')
  played.refusals.push(404)
  await addText()
  await page.getByText('画布已不存在，请复制需要保留的文字').waitFor()
  await page.route('**/api/ai-canvases/c', route => route.abort())
  await page.getByRole('button', { name: '重试保存' }).click()
  await page.getByText('软件没有响应，请确认它仍在运行').waitFor()
})

test('a conflict offers no second try', async () => {
  await open('/playground/ai-edit?id=c')
  played.refusals.push(409)
  await addText()
  await page.getByText('画布已有新版本，请先复制需要保留的修改，再重新打开').waitFor()
  expect(await page.getByRole('button', { name: '重试保存' }).count()).toBe(0)
})
