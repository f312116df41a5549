import type { Page } from 'playwright-core'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { accessibilityFaults } from './accessibility'
import { openPage } from './chromium'
import { type Program, startProgram } from './program'
import { createSampleHistory } from './sample-history'

/** Statistics and history of a month of work. */
let program: Program
let page: Page & { problems: string[] }

beforeAll(async () => {
  program = await startProgram()
  await createSampleHistory(program)
})
afterAll(() => program.stop())

beforeEach(async () => {
  page = await openPage()
  await page.goto(program.startAddress)
})

const open = (path: string) => page.goto(program.origin + path)
const query = () => new URL(page.url()).search

test('the address says which numbers are shown', async () => {
  await page.getByRole('link', { name: '调用统计' }).click()
  await page.getByText('有 1 条本机日志无法读取。').waitFor()
  expect(await page.getByRole('option').count()).toBe(7)
  await page.getByRole('combobox', { name: '调用统计时段' }).click()
  await page.getByRole('option', { name: '最近 30 天' }).click()
  await page.getByText('合计 470 次').waitFor()
  await page.getByRole('option', { name: /，共 38 次/ }).hover()
  await page.getByText(/^\d\d\/\d\d，共 38 次$/).waitFor()

  await page.getByRole('link', { name: '查看全部' }).click()
  await page.getByText('1 / 19').waitFor()
  await page.getByRole('button', { name: '下一页' }).click()
  expect(query()).toBe('?view=images&days=30&page=2')
  await page.reload()
  await page.getByText('2 / 19').waitFor()
  expect(await page.getByRole('row').count()).toBe(26)
  await open('/generation-stats?days=30&page=99')
  await page.getByText('19 / 19').waitFor()

  await page.getByRole('link', { name: 'Token 统计' }).click()
  await page.getByText('235 次对话调用').waitFor()
  await page.getByRole('link', { name: '金额统计' }).click()
  const signedOut = page.getByRole('alert').filter({ hasText: '托管账户的收支' })
  await signedOut.getByRole('link', { name: '生图统计' }).click()
  await page.getByText('合计 470 次').waitFor()
})

test('rare models that come to more than the first one make the page no wider', async () => {
  await page.route('**/api/desktop/stats?*', async route => {
    const stats = await (await route.fetch()).json()
    const [first, ...others] = stats.models
    others.at(-1).count = 3 * first.count
    return route.fulfill({ json: stats })
  })
  await open('/generation-stats?days=30')
  await page.getByText('不同提供方').waitFor()
  expect(await page.evaluate(() => document.documentElement.scrollWidth - innerWidth)).toBe(0)
})

test('works are read page by page, and a missing picture can be fetched', async () => {
  let urls = ['https://example.invalid/1', 'https://example.invalid/2']
  let isRefused = true
  await page.route('**/pending-downloads', route => {
    if (route.request().method() === 'GET') return route.fulfill({ json: { urls } })
    if (isRefused) return route.fulfill({ status: 502, json: { error: '链接已过期' } })
    urls = []
    return route.fulfill({ contentType: 'image/webp', body: 'picture' })
  })
  await open('/history')
  const works = page.locator('.works > li')
  await works.first().waitFor()
  expect(await works.count()).toBe(24)
  await page.getByRole('button', { name: '加载更多' }).click()
  await expect.poll(() => works.count()).toBe(48)

  await works.getByRole('button').first().click()
  await page.getByRole('button', { name: '重试下载图片 2' }).click()
  await page.getByText('链接已过期').waitFor()
  isRefused = false
  const saved = page.waitForEvent('download')
  await page.getByRole('button', { name: '重试下载图片 2' }).click()
  expect((await saved).suggestedFilename()).toBe('recovered-2.webp')
  await page.getByText('图片已加入这条记录，并下载到本机。').waitFor()
  const result = page.waitForEvent('download')
  await page.getByRole('link', { name: '下载结果' }).first().click()
  expect((await result).suggestedFilename()).toMatch(/^[\u4e00-\u9fff].*\.jpg$/)
  expect(await page.getByText('图片已生成，等待下载').count()).toBe(0)
  await page.getByRole('button', { name: '关闭记录预览' }).click()
  expect(await page.getByRole('dialog').count()).toBe(0)
})

test('a deleted work leaves the list, and the next page misses none', async () => {
  await page.getByRole('link', { name: '调用统计' }).click()
  await page.getByRole('link', { name: '历史记录' }).click()
  const works = page.locator('.works > li')
  await works.getByRole('button').first().click()
  await page.getByRole('button', { name: '删除记录' }).click()
  await page.getByRole('button', { name: '删除', exact: true }).click()
  await expect.poll(() => works.count()).toBe(23)
  expect(await page.getByRole('dialog').count()).toBe(0)
  await page.getByRole('button', { name: '加载更多' }).click()
  await expect.poll(() => works.count()).toBe(47)
})

test.each(['亮色', '暗色'])('the pages can be read by everybody: %s', async theme => {
  await page.getByRole('button', { name: theme }).click()
  for (const path of ['/generation-stats?days=30', '/generation-stats?view=tokens', '/history']) {
    await open(path)
    await page.locator('.chart, .work').first().waitFor()
    expect(await accessibilityFaults(page)).toEqual([])
  }
  await page.locator('button.work').first().click()
  await page.getByRole('dialog').waitFor()
  expect(await accessibilityFaults(page)).toEqual([])
  expect(page.problems).toEqual([])
})
