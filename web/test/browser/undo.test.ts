import { expect, test } from 'vitest'
import { graphOf, node } from '../../src/model/sample-graph'
import { openPage } from './chromium'
import { numbered, openGraph, readGraph, storeCanvases, waitForGraph } from './stored-canvas'

/** What undo, a second window and a reload leave of work that was paid for. */
const stored = storeCanvases()
const [makerId, otherId] = [1, 2].map(numbered)
const maker = node(makerId, 'ai-image-openai', { x: 100, y: 90 })
const other = node(otherId, 'image-display', { x: 100, y: 640 })

test('undo takes back words and moves, and never the picture that has arrived meanwhile', async () => {
  const { page } = stored
  await openGraph(stored, graphOf([maker, other]))
  const card = page.locator(`.card[data-id="${makerId}"]`)
  const prompt = card.getByRole('textbox', { name: '提示词' })
  const words = () => prompt.inputValue()
  const arrived = () =>
    waitForGraph(stored, ({ nodes }) => nodes.filter(({ assetId }) => assetId).length === 2)

  await prompt.fill('晨雾里的茶山')
  await card.getByRole('button', { name: '运行' }).click()
  await expect.poll(() => stored.orders).toBe(1)
  await prompt.fill('夜里的茶山')
  await page.locator('.stage').focus()
  await page.keyboard.press('Control+z')
  expect(await words()).toBe('晨雾里的茶山')
  await arrived()
  const picture = page.getByRole('img', { name: '生成结果' })
  await picture.waitFor()

  await page.keyboard.press('Control+Shift+z')
  expect(await words()).toBe('夜里的茶山')
  await page.keyboard.press('Control+z')
  await page.keyboard.press('Control+z')
  expect(await words()).toBe('')
  await page.keyboard.press('Control+z')
  expect(await picture.isVisible()).toBe(true)
  await page.keyboard.press('Control+Shift+z')
  expect(await words()).toBe('晨雾里的茶山')
  await arrived()
  expect(page.problems).toEqual([])
})

test('two windows that wait for the same picture both go on saving', async () => {
  const { page, program, canvasId } = stored
  await openGraph(stored, graphOf([{ ...maker, prompt: '晨雾里的茶山' }, other]))
  const second = await openPage()
  // The picture comes to neither window before both of them wait for it.
  const asked = second.waitForRequest('**/dataflow-results')
  await page.route('**/dataflow-results', async route => {
    await asked
    await route.continue()
  })
  await page.getByRole('button', { name: '运行' }).click()
  await expect.poll(() => stored.orders).toBe(1)
  await second.goto(program.startAddress)
  await second.goto(`${program.origin}/playground/ai-edit?id=${canvasId}`)
  await second.getByRole('button', { name: '查询已有任务' }).click()
  for (const window of [page, second]) {
    await window.getByRole('img', { name: '生成结果' }).waitFor()
  }
  const prompt = page.getByRole('textbox', { name: '提示词' })
  await prompt.fill('夜里的茶山')
  await prompt.blur()
  await waitForGraph(stored, ({ nodes }) => nodes[0].prompt === '夜里的茶山')
  const { nodes } = await readGraph(stored)
  expect(nodes.map(({ assetIds }) => assetIds?.length)).toEqual([1, undefined, 1])
  expect(await page.getByText('画布已有新版本').count()).toBe(0)
  expect(stored.orders).toBe(1)
})
