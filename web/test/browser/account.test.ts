import type { Page } from 'playwright-core'
import { beforeEach, expect, test } from 'vitest'
import { accessibilityFaults } from './accessibility'
import { addressOf, openPage } from './chromium'
import { type BillingCall, playAccount, signedIn } from './played-account'

/** The hosted account with a played gateway. */
let page: Page & { problems: string[] }
let answers: Record<string, object>
let sent: BillingCall[]

beforeEach(async () => {
  page = await openPage()
  answers = { ...signedIn }
  sent = await playAccount(page, answers)
})

const open = () => page.goto(addressOf('/settings?tab=wallet'))
const button = (name: string) => page.getByRole('button', { name })
const orders = () => sent.filter(({ call }) => call === 'POST topup-orders')

test('without a gateway there is only a notice, and the way back to own keys', async () => {
  answers.session = { configured: false, account: null, hosted: true }
  await open()
  await page.getByText('此版本尚未接入计费网关，可继续使用自带 API。').waitFor()
  expect(await page.getByLabel('密码').count()).toBe(0)
  await button('切回自带 API').click()
  await expect.poll(() => sent.at(-1)?.call).toBe('GET session')
  expect(sent.at(-2)).toEqual({ call: 'POST mode', body: { hosted: false } })
})

test('a refused sign-in leaves the form as it was typed', async () => {
  answers.session = { configured: true, account: null, hosted: false }
  answers.login = { error: '账户或密码有误' }
  await open()
  await page.getByLabel('托管账户').fill('lan')
  await page.getByLabel('密码').fill('geheim')
  await page.keyboard.press('Enter')
  await page.getByText('账户或密码有误').waitFor()
  expect(await page.getByLabel('密码').inputValue()).toBe('geheim')

  answers.login = {}
  answers.session = signedIn.session
  await button('登录').click()
  await page.getByText('1,284 点').waitFor()
  expect(await page.getByText('lan@yunjian.example').count()).toBe(1)
})

test('a purchase that failed is tried again under the same number', async () => {
  answers['topup-orders'] = { error: '暂时无法连接计费网关' }
  await open()
  const buy = async (expected: number) => {
    await button('支付宝扫码购买').click()
    await expect.poll(() => orders().length).toBe(expected)
    await page.getByText('暂时无法连接计费网关').waitFor()
  }
  await buy(1)
  await buy(2)
  await button('1,200 点').click()
  await buy(3)
  const [first, second, other] = orders().map(({ body }) => body)
  expect(second).toEqual(first)
  expect(other.sku).toBe('m')
  expect(other.requestId).not.toBe(first.requestId)

  // Whoever looks at the balance in between still buys the same.
  await button('刷新').click()
  await page.getByText('暂时无法连接计费网关').waitFor({ state: 'hidden' })

  const order = { orderId: 'o-1', qrCodeUrl: 'https://pay', expiresAt: Date.now() + 300_000 }
  answers['topup-orders'] = order
  answers['topup-orders/o-1'] = { status: 'pending', totalPoints: 3700 }
  await button('支付宝扫码购买').click()
  await page.getByText(/请扫码支付 · [45]:\d\d/).waitFor()
  expect(orders().at(-1)?.body).toEqual(other)
  answers['topup-orders/o-1'] = { status: 'pending', totalPoints: 4900 }
  await page.getByText('积分余额已更新').waitFor()
  expect(await page.getByRole('dialog').count()).toBe(0)
})

test('an order that runs out is not asked for any more', async () => {
  answers['topup-orders'] = { orderId: 'o', qrCodeUrl: 'q', expiresAt: Date.now() + 60_000 }
  answers['topup-orders/o'] = { status: 'expired' }
  await open()
  await button('支付宝扫码购买').click()
  await page.getByText('付款码已失效，请刷新余额确认结果').waitFor()
  const asked = sent.length
  await page.waitForTimeout(3000)
  expect(sent.length).toBe(asked)
})

test.each(['亮色', '暗色'])('the account can be read by everybody: %s', async theme => {
  await open()
  await button(theme).click()
  await page.getByText('账单流水').waitFor()
  expect(await accessibilityFaults(page)).toEqual([])
  expect(page.problems).toEqual([])
})
