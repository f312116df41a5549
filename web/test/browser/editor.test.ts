import type { Page } from 'playwright-core'
import { beforeEach, expect, test } from 'vitest'
import { newNode } from '../../src/model/nodes/kinds'
import { link } from '../../src/model/sample-graph'
import type { Dataflow, DataflowNode, NodeKind } from '../../src/model/types'
import { addressOf, openPage } from './chromium'
import { type PlayedCanvas, playCanvas } from './played-canvas'

/** The page around the stage, and what it says about saves. */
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
  await page.locator('.card').first().waitFor()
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

test('damaged parts of a canvas leave the rest of it to work with', async () => {
  const [text, mask] = ['text-display', 'mask-editor'].map(
    (kind, i) =>
      ({
        ...newNode(kind as NodeKind, `n${i}`, { x: 100 + i * 500, y: 120 }),
        prompt: '山',
      }) as DataflowNode,
  )
  const shown = { ...newNode('image-display', 'p', { x: 100, y: 400 }), assetId: 'p' }
  const source = link('p.output', 'n1.source')
  played.graph = {
    nodes: [text, mask, shown],
    links: [source, { id: 'l' }, { id: 'm', from: {}, to: {} }],
    groups: [{ id: 'g' }, { id: 'h', memberIds: [] }],
    assistant: {
      messages: [
        { id: 'a', role: 'user' },
        { id: 'b', role: 'assistant', plan: {} },
      ],
    },
  } as unknown as Dataflow
  await open('/playground/ai-edit?id=c')
  await page.getByText('山').first().waitFor()
  await page.getByRole('textbox', { name: '告诉 AI 要在画布上做什么' }).waitFor()
  await addText()
  await expect.poll(() => played.graph.nodes.length).toBe(4)
  expect(played.graph.assistant?.messages).toHaveLength(2)
})

test('canvases that were left are forgotten', async () => {
  const nodes = Array.from({ length: 50 }, (_, i) => ({
    ...newNode('text-display', `n${i}`, { x: (i % 10) * 300, y: Math.floor(i / 10) * 200 }),
    prompt: '山',
  }))
  played.graph = { nodes, links: [] }
  const canvases = [1, 2, 3, 4, 5, 6, 7].map(i => ({
    ...played.canvas,
    id: `c${i}`,
    title: `茶 ${i}`,
  }))
  await page.route(/ai-canvases(\/c\d)?$/, route => {
    const id = route.request().url().split('/').at(-1)
    const canvas = canvases.find(item => item.id === id)
    return route.fulfill({ json: { canvas, canvases, unreadable: [], editable: true } })
  })
  const browser = await page.context().newCDPSession(page)
  await browser.send('Performance.enable')
  const lastCover = page.locator('.diagram').nth(canvases.length - 1)
  const count = async () => {
    await lastCover.waitFor() // the covers are drawn after the heading
    await browser.send('HeapProfiler.collectGarbage')
    const { metrics } = await browser.send('Performance.getMetrics')
    return metrics.find(({ name }) => name === 'Nodes')?.value ?? 0
  }
  await page.goto(addressOf('/'))
  const before = await count()
  for (const { title } of canvases) {
    await page.getByRole('link', { name: title }).first().click()
    await page.locator('.card').first().waitFor()
    await page.getByRole('link', { name: '退出画布' }).click()
    await page.getByRole('heading', { name: '全部画布' }).waitFor()
  }
  // React may hold on to the last one, and a busy browser lets go of the others later.
  await expect.poll(count, { timeout: 20_000 }).toBeLessThan(before + 1000)
})
