import { afterAll, beforeAll, expect, test } from 'vitest'
import { openPage } from './chromium'
import { type Program, startProgram } from './program'

/** The assistant of the real program, beside services that refuse what the real ones refuse. */
let program: Program

beforeAll(async () => {
  program = await startProgram({ withServices: true })
})
afterAll(() => program.stop())

test('one sentence makes a picture and a film of it', async () => {
  const page = await openPage()
  await page.goto(program.startAddress)
  await page.goto(`${program.origin}/playground/ai-edit`)
  const field = page.getByRole('textbox', { name: '告诉 AI 要在画布上做什么' })
  await field.fill('画一座雪山，再把它做成视频')
  await page.keyboard.press('Enter')
  await page.getByRole('button', { name: '执行计划' }).click()
  await page.getByText('已完成 2 个任务，结果已放入画布。').waitFor({ timeout: 180_000 })
  expect(await page.locator('.card video').count()).toBe(1)
}, 240_000)
