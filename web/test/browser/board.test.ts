import { join } from 'node:path'
import { expect, test } from 'vitest'
import { openPage } from './chromium'
import { startDevServer } from './dev-server'
import { playCanvas } from './played-canvas'

/** The older board: what stands for a canvas that did not open, and what can be done with stored pictures. */
const addressOf = startDevServer()
const picture = join(import.meta.dirname, '../pictures/vase2.jpg')

test('a canvas that does not open says why, and a picture uploaded there begins a new one', async () => {
  const page = await openPage()
  const played = await playCanvas(page)
  await page.route('**/api/ai-canvases/lost', route =>
    route.fulfill({ status: 404, json: { error: '画布不存在' } }),
  )
  await page.goto(addressOf('/playground/ai-edit?id=lost'))
  await page.getByRole('alert').filter({ hasText: '画布不存在' }).waitFor()
  await page.getByRole('button', { name: '画布管理' }).click()
  expect(await page.getByRole('menuitem').allTextContents()).toEqual([
    '画布库',
    '新建画布',
    '恢复任务',
  ])
  await page.screenshot({ path: '/tmp/board-empty.png' })
  await page.keyboard.press('Escape')
  expect(played.created).toBe(0)

  const chooser = page.waitForEvent('filechooser')
  await page.getByRole('button', { name: '上传图片' }).click()
  await (await chooser).setFiles(picture)
  await page.getByRole('application', { name: '画布', exact: true }).waitFor()
  await page.locator('.card').waitFor()
  expect(page.url()).toBe(addressOf('/playground/ai-edit?id=c'))
  expect(played.created).toBe(1)
  const [item] = played.canvas.state.items
  const [node] = played.graph.nodes
  expect(played.graph.nodes).toHaveLength(1)
  expect(node).toMatchObject({
    id: item.id,
    assetId: item.assetId,
    title: 'vase2.jpg',
    status: 'ready',
  })
})
