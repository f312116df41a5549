import type { Page } from 'playwright-core'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { createCanvas, listCanvases, renameCanvas } from '../../src/api/canvases'
import { accessibilityFaults } from './accessibility'
import { openPage } from './chromium'
import { type Program, startProgram } from './program'

let program: Program
let page: Page & { problems: string[] }

beforeAll(async () => {
  program = await startProgram()
})
afterAll(() => program.stop())

beforeEach(async () => {
  page = await openPage()
  await page.goto(program.startAddress)
  await page.getByRole('heading', { name: '全部画布' }).waitFor()
})

const canvases = async () => (await listCanvases(program.request)).canvases
const titles = () => page.getByRole('listitem').getByRole('button').allTextContents()

test('a new user finds the tutorial with a preview, searches and renames it', async () => {
  const [title] = await titles()
  expect(title).toBeTruthy()
  await page.locator('.cover > *').waitFor()

  await page.getByRole('searchbox', { name: '搜索画布' }).fill('没有这个名字')
  await page.getByText('没有找到匹配的画布').waitFor()
  await page.getByRole('searchbox', { name: '搜索画布' }).fill(title.slice(0, 2).toUpperCase())
  await page.getByRole('button', { name: `重命名画布 ${title}` }).waitFor()
  await page.getByRole('searchbox', { name: '搜索画布' }).fill('')
  await page.getByRole('button', { name: `重命名画布 ${title}` }).click()
  const field = page.getByRole('textbox', { name: '画布名称' })
  await field.fill(' ')
  await page.keyboard.press('Enter')
  await page.getByText('请输入画布名称').waitFor()
  await field.fill('入门')
  await page.keyboard.press('Enter')
  await page.getByRole('button', { name: '重命名画布 入门' }).waitFor()
  expect(await page.evaluate(() => document.activeElement?.textContent)).toBe('入门')
  expect((await canvases())[0].title).toBe('入门')
})

test('in a narrow window one can search and begin a canvas', async () => {
  await page.setViewportSize({ width: 760, height: 720 }) // the smallest one, with larger text
  const { width = 0 } = (await page.getByRole('searchbox').boundingBox()) ?? {}
  expect(width).toBeGreaterThan(30)
  expect(await page.evaluate(() => document.documentElement.scrollWidth - innerWidth)).toBe(0)
})

test('a name changed elsewhere is shown before it is overwritten', async () => {
  const [canvas] = await canvases()
  await renameCanvas(program.request, canvas, '别处的名字')

  await page.getByRole('button', { name: `重命名画布 ${canvas.title}` }).click()
  const field = page.getByRole('textbox', { name: '画布名称' })
  await field.fill('我的名字')
  await page.keyboard.press('Enter')
  await page.getByText('画布已在别处更新，请确认名称后重新保存').waitFor()
  expect(await page.getByRole('link', { name: '打开画布 别处的名字' }).count()).toBe(1)
  await page.keyboard.press('Enter')
  await page.getByRole('button', { name: '重命名画布 我的名字' }).waitFor()
})

test('a canvas opens in the editor and leads back', async () => {
  const [canvas] = await canvases()
  await page.getByRole('link', { name: `打开画布 ${canvas.title}` }).click()
  await page.getByText('正在恢复画布…').waitFor({ state: 'detached' })
  expect(page.url()).toBe(`${program.origin}/playground/ai-edit?id=${canvas.id}`)
  await page.reload()
  await page.getByRole('link', { name: '退出画布' }).click()
  await page.getByRole('heading', { name: '全部画布' }).waitFor()

  await page.goto(`${program.origin}/playground/ai-edit?id=${canvas.id.replace(/^./, 'x')}`)
  await page.getByRole('link', { name: '返回我的画布' }).waitFor()
})

test('a canvas is deleted with the keyboard once nothing works on it', async () => {
  const doomed = await createCanvas(program.request)
  await renameCanvas(program.request, doomed, '旧稿')
  await page.evaluate(id => localStorage.setItem(`lumetra-message:${id}`, '没有发出'), doomed.id)
  await page.reload()
  let isWorking = true
  await page.route(`**/ai-canvases/${doomed.id}`, route => {
    const refusal = { status: 409, json: { error: '画布仍有未完成任务' } }
    return isWorking ? route.fulfill(refusal) : route.continue()
  })
  const pending = { urls: ['https://results.test/1.png'] }
  await page.route('**/pending-downloads', route => route.fulfill({ json: pending }))
  await page.getByRole('button', { name: '重命名画布 旧稿' }).focus()
  await page.keyboard.press('Tab')
  await page.keyboard.press('Enter')
  const dialog = page.getByRole('dialog', { name: '「旧稿」' })
  await dialog.getByText('还有结果没有取回，可能已经付费').waitFor()
  await dialog.getByRole('button', { name: '删除' }).click()
  await dialog.getByText('画布仍有未完成任务').waitFor()
  isWorking = false
  await dialog.getByRole('button', { name: '删除' }).click()
  await dialog.waitFor({ state: 'detached' })
  expect(await page.getByRole('link', { name: '打开画布 旧稿' }).count()).toBe(0)
  expect((await canvases()).map(({ id }) => id)).not.toContain(doomed.id)
  const kept = await page.evaluate(() => Object.keys(localStorage).join())
  expect(kept).not.toContain(doomed.id)
})

test('a wish that no model could answer waits for the way back from the settings', async () => {
  const canvas = await createCanvas(program.request)
  await page.goto(`${program.origin}/playground/ai-edit?id=${canvas.id}`)
  const field = page.getByRole('textbox', { name: '告诉 AI 要在画布上做什么' })
  await field.fill('画一条鱼')
  await page.keyboard.press('Enter')
  await page.getByRole('link', { name: '去连接' }).click()
  await page.waitForURL('**/settings?tab=providers')
  await page.goBack()
  await expect.poll(() => field.inputValue()).toBe('画一条鱼')
})

test.each(['亮色', '暗色'])('the library is readable and named in %s', async theme => {
  await page.getByRole('button', { name: theme }).click()
  await page.locator('.cover > *').first().waitFor()
  expect(await accessibilityFaults(page)).toEqual([])
  expect(page.problems).toEqual([])
})
