import { test } from 'vitest'
import { graphOf, node } from '../../src/model/sample-graph'
import { addPicture, numbered, openGraph, storeCanvases } from './stored-canvas'
const stored = storeCanvases()
test('see', async () => {
  const { page } = stored
  const assetId = await addPicture(stored, 'vase2')
  const graph = graphOf([
    node(numbered(1), 'image-display', { x: 100, y: 80, assetId, assetIds: [assetId] }),
    node(numbered(2), 'image-local-edit', { x: 700, y: 60 }),
    node(numbered(3), 'ai-video-minimax', { x: 1100, y: 90 }),
  ], [])
  await openGraph(stored, graph)
  await page.waitForTimeout(800)
  const more = page.getByText('参数与高级设置')
  if (await more.count()) await more.first().click()
  await page.waitForTimeout(500)
  await page.screenshot({ path: '/tmp/see1.png' })
  await page.locator('.face').first().click()
  await page.getByRole('button', { name: /更多/ }).first().click()
  await page.waitForTimeout(300)
  await page.screenshot({ path: '/tmp/see2.png' })
})
