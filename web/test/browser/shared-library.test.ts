import { createHash, randomUUID } from 'node:crypto'
import { renameSync, rmSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { listCanvases, readCanvas } from '../../src/api/canvases'
import { importAsCanvas, type ListAnswer, libraryRequest, publish } from '../../src/api/library'
import type { Id } from '../../src/model/types'
import { accessibilityFaults } from './accessibility'
import { openPage } from './chromium'
import { type Program, startProgram } from './program'
import { createSampleCanvases } from './sample-canvases'
import { connectLibrary, sharedFolder } from './sample-library'

/** Two machines with one shared folder. */
let ours: Program
let theirs: Program
let folder: string
let page: Page & { problems: string[] }

beforeAll(async () => {
  ours = await startProgram()
  theirs = await startProgram()
  folder = sharedFolder(ours)
  await createSampleCanvases(ours)
})
afterAll(() => Promise.all([ours.stop(), theirs.stop()]))

beforeEach(async () => {
  page = await openPage()
  await page.goto(ours.startAddress)
})

const dialog = () => page.getByRole('dialog')
const openLibrary = () => page.getByRole('button', { name: '共享资源库' }).click()
const openCanvas = async (title: string) => {
  await page.getByRole('link', { name: `打开画布 ${title}` }).click()
  await page.locator('.card').first().waitFor()
  await page.getByRole('button', { name: '适应全部对象' }).click()
}
const titlesIn = async ({ request }: Program, query = '') => {
  const { items } = await libraryRequest<ListAnswer>(request, `items?${query}`)
  return items.map(({ title }) => title)
}
const prompt = ({ request }: Program, title: string) =>
  publish(request, { kind: 'prompt', title, prompt: `${title}，留白三分之一` })
const graphOf = async ({ request }: Program, id: Id) =>
  (await readCanvas(request, id)).canvas.state.dataflow ?? { nodes: [], links: [] }

test('what is published from a canvas is seen by the other machine', async () => {
  await openLibrary()
  await page.getByRole('textbox', { name: '共享目录' }).fill(folder)
  await page.getByRole('textbox', { name: '发布人昵称' }).fill('林夏')
  await page.getByRole('button', { name: '测试并保存' }).click()
  await page.getByText('已连接共享资源库').waitFor()
  await page.getByText('共享资源库暂无内容').waitFor()
  await connectLibrary(theirs, folder, '苏禾')
  const other = await openPage()
  await other.goto(theirs.startAddress)
  await other.getByRole('button', { name: '共享资源库' }).click()
  await other.getByText('共享资源库暂无内容').waitFor()

  await page.getByRole('button', { name: '发布', exact: true }).click()
  await page.getByRole('textbox', { name: '提示词' }).fill('晨雾远山。左侧来光。不加文字。')
  await page.getByRole('button', { name: '确认发布' }).click()
  await page.getByText('已发布「晨雾远山。左侧来光。」').waitFor()
  await page.getByRole('button', { name: '关闭共享资源库' }).click()

  await openCanvas('岭上白茶春季主视觉')
  await page.getByText('实拍与参考').click()
  await page.getByRole('button', { name: '分享此组' }).click()
  await page.getByText('2 个节点 · 0 条标注 · 0 条连线').waitFor()
  await page.getByRole('button', { name: '确认发布' }).click()
  await page.getByText('已发布「实拍与参考」').waitFor()
  await page.getByRole('button', { name: '关闭共享资源库' }).click()
  await page.getByRole('button', { name: '画布分享菜单' }).click()
  await page.getByRole('menuitem', { name: '发布整张画布' }).click()
  await page.getByRole('button', { name: '确认发布' }).click()
  await page.getByText('已发布「岭上白茶春季主视觉」').waitFor()
  await page.getByRole('button', { name: '关闭共享资源库' }).click()
  await page.getByRole('link', { name: '退出画布' }).click()
  await openCanvas('陶器上新详情页')
  await page.locator('.face').click()
  await page.getByRole('button', { name: '分享素材' }).click()
  await page.getByRole('button', { name: '已分享到共享资源库' }).waitFor()
  await page.getByText('可在那里删除').waitFor()

  for (const name of ['图片', '岭上白茶春季主视觉', '实拍与参考', '晨雾远山。左侧来光。']) {
    await other
      .getByRole('button', { name: new RegExp(`^${name}|${name} `) })
      .first()
      .waitFor({ timeout: 4000 })
  }
  expect(await titlesIn(theirs)).toHaveLength(4)
  expect([...page.problems, ...other.problems]).toEqual([])
})

test('a template is looked at, begins a new canvas, or goes into an open one', async () => {
  page = await openPage()
  await page.goto(theirs.startAddress)
  const { canvases: before } = await listCanvases(theirs.request)
  const calls: string[] = []
  page.on('request', request => {
    const { pathname } = new URL(request.url())
    if (pathname.startsWith('/api/')) calls.push(`${request.method()} ${pathname}`)
  })
  await openLibrary()
  await page.getByRole('button', { name: /岭上白茶春季主视觉/ }).click()
  await page.locator('.library-stage .card').first().waitFor()
  calls.length = 0
  // Nothing that is pressed or typed there reaches a canvas or the server.
  await page.locator('.library-stage .card').first().click()
  await page.keyboard.press('Delete')
  await page.getByRole('button', { name: '放大画布' }).click()
  await page.waitForTimeout(700)
  expect(await page.locator('.library-stage .card').count()).toBe(4)
  expect(calls.filter(call => !call.startsWith('GET /api/shared-library/asset/'))).toEqual([])

  await page.getByRole('button', { name: '用模板新建画布' }).click()
  await page.waitForURL(/id=/)
  await page.locator('.ai-editor .card').nth(3).waitFor()
  const [made] = (await listCanvases(theirs.request)).canvases
  expect(made).toMatchObject({ title: '岭上白茶春季主视觉' })
  expect((await listCanvases(theirs.request)).canvases).toHaveLength(before.length + 1)

  await openLibrary()
  await page.getByRole('button', { name: '工作流' }).click()
  await page.getByRole('button', { name: /^实拍与参考/ }).click()
  await page.getByRole('button', { name: '插入当前画布' }).click()
  await dialog().waitFor({ state: 'detached' })
  const { nodes, groups } = await graphOf(theirs, made.id)
  expect([nodes.length, groups?.length]).toEqual([6, 2])
  // It is in sight, though there was no room for it in the middle.
  const isInSight = () =>
    page.locator('.group.is-selected').evaluate(group => {
      const { left, top, right, bottom } = group.getBoundingClientRect()
      return left >= 0 && top >= 0 && right <= innerWidth && bottom <= innerHeight
    })
  await expect.poll(isInSight).toBe(true)
  // Its pictures are this canvas's own.
  const picture = page.locator('.card.is-media img').last()
  await expect
    .poll(() => picture.evaluate(image => (image as HTMLImageElement).naturalWidth))
    .toBeGreaterThan(0)
  expect(page.problems).toEqual([])
})

test('a damaged template is neither shown nor taken, and the page works on', async () => {
  const path = join(folder, 'items', `${randomUUID()}.json`)
  const graph = JSON.stringify({ nodes: [{ id: randomUUID(), x: 0, y: 0 }] })
  const file = `${createHash('sha256').update(graph).digest('hex')}.json`
  writeFileSync(join(folder, 'assets', file), graph)
  const record = {
    id: basename(path, '.json'),
    title: '缺了种类',
    author: '周砚',
    kind: 'template',
  }
  const rest = { updatedAt: new Date().toISOString(), tags: [], nodeCount: 1, file }
  writeFileSync(path, JSON.stringify({ ...record, ...rest }))

  await openLibrary()
  await page.getByRole('button', { name: /缺了种类/ }).click()
  await page.getByText('共享模板的节点或连线无效').waitFor()
  expect(await page.getByRole('button', { name: '用模板新建画布' }).count()).toBe(0)
  await expect(importAsCanvas(ours.request, record.id)).rejects.toThrow('共享模板的节点或连线无效')
  await page.getByRole('button', { name: '返回资源库' }).click()
  await page.getByText('实拍与参考').waitFor()
  expect(page.problems).toEqual([])
  rmSync(path)
})

test('several items are tagged, deleted and restored; what could not be changed says why', async () => {
  await connectLibrary(ours, folder, '林夏')
  const [first] = [await prompt(ours, '雾山'), await prompt(ours, '雾海')]
  await prompt(theirs, '雾岛')
  await openLibrary()
  await page.getByRole('searchbox', { name: '搜索资源' }).fill('雾')
  await page.getByRole('button', { name: '管理' }).click()
  await page.getByText('非本机发布').waitFor()
  await page.getByRole('checkbox', { name: '选择本页' }).check()
  await page.getByRole('button', { name: '添加标签' }).click()
  await page.getByRole('textbox', { name: '标签' }).fill('山水，雾')
  await page
    .getByRole('dialog', { name: '添加标签' })
    .getByRole('button', { name: '添加标签' })
    .click()
  await page.getByText(/^已处理 \d 项$/).waitFor()
  expect((await titlesIn(ours, `tag=${encodeURIComponent('山水')}`)).sort()).toContain('雾山')

  // Meanwhile another window gives one of them a new name; this one has not seen it yet.
  await page.getByRole('checkbox', { name: '选择 雾山' }).check()
  await page.getByRole('checkbox', { name: '选择 雾海' }).check()
  await page.getByRole('button', { name: '从共享库删除' }).click()
  const { items } = await libraryRequest<ListAnswer>(ours.request, 'items?q=')
  const { updatedAt } = items.find(({ id }) => id === first.id) ?? first
  const change = { title: '雾山二', tags: [], updatedAt }
  await libraryRequest(ours.request, `items/${first.id}/metadata`, change)
  await page.getByRole('button', { name: '确认删除' }).click()
  await page.getByText('已将 1 项移入「最近删除」，1 项未完成').waitFor()
  await page.getByText(/^雾山：/).waitFor()
  await page.getByText('已选 0 项').waitFor()

  await page.getByRole('button', { name: '最近删除' }).click()
  await page.getByRole('checkbox', { name: '选择 雾海' }).check()
  await page.getByRole('button', { name: '恢复到共享库' }).click()
  await page.getByRole('button', { name: '确认恢复' }).click()
  await page.getByText('已恢复 1 项').waitFor()
  await page.getByText('没有匹配的资源').waitFor()
  expect(await titlesIn(ours)).toEqual(expect.arrayContaining(['雾海', '雾山二', '雾岛']))
})

test('an equal answer changes nothing, and a late one is dropped', async () => {
  const thumbnails: string[] = []
  let reads = 0
  await page.route('**/api/shared-library/items?*', async route => {
    reads += 1
    const query = new URL(route.request().url()).searchParams.get('q')
    if (query === '雾') await new Promise(resolve => setTimeout(resolve, 1500))
    await route.continue().catch(() => {})
  })
  page.on('request', request => {
    if (request.url().includes('thumb=1')) thumbnails.push(request.url())
  })
  await page.setViewportSize({ width: 900, height: 420 })
  await openLibrary()
  await page.getByRole('button', { name: '管理' }).click()
  const box = page.getByRole('checkbox', { name: '选择 图片' })
  await box.check()
  const shelf = page.locator('.library-body')
  const scrolled = await shelf.evaluate(element => element.scrollTop)
  expect(scrolled).toBeGreaterThan(0)
  const [seen, loaded] = [reads, thumbnails.length]
  await expect.poll(() => reads, { timeout: 9000 }).toBeGreaterThan(seen + 1)
  expect(await box.isChecked()).toBe(true)
  expect(await shelf.evaluate(element => element.scrollTop)).toBe(scrolled)
  expect(thumbnails).toHaveLength(loaded)

  const search = page.getByRole('searchbox', { name: '搜索资源' })
  await search.fill('雾')
  await page.waitForTimeout(400)
  await search.fill('实拍')
  await page.getByText('实拍与参考').waitFor()
  await page.waitForTimeout(1500)
  expect(await page.locator('.shelf > li').count()).toBe(1)
})

test('a folder that cannot be reached says so, and the page works on', async () => {
  renameSync(folder, `${folder}-away`)
  await openLibrary()
  await page.getByText('无法访问共享资源库，请检查网络、目录和读写权限').waitFor()
  renameSync(`${folder}-away`, folder)
  await page.getByText('实拍与参考').waitFor()
  await page.keyboard.press('Escape')
  await openCanvas('陶器上新详情页')
})

test.each(['light', 'dark'] as const)(
  'the library is readable and named in %s',
  async colorScheme => {
    page = await openPage({ colorScheme })
    await page.goto(ours.startAddress)
    await openLibrary()
    await page.getByText('实拍与参考').waitFor()
    expect(await accessibilityFaults(page)).toEqual([])
    await page.getByRole('button', { name: '管理' }).click()
    expect(await accessibilityFaults(page)).toEqual([])
    await page.getByRole('button', { name: '完成' }).click()
    await page.getByRole('button', { name: '发布', exact: true }).click()
    expect(await accessibilityFaults(page)).toEqual([])
  },
)
