import { readFileSync } from 'node:fs'
import type { Page } from 'playwright-core'
import { beforeEach, describe, expect, test } from 'vitest'
import { accessibilityFaults } from './accessibility'
import { addressOf, openPage } from './chromium'
import { playSettings, type SentChange, sampleSettings } from './played-settings'

/** The settings page with a played API. */
let page: Page & { problems: string[] }
let sent: SentChange[]
let refusal: string | undefined
let isKeyWrong = false
let wrongAddress = ''
let isHosted = false
const offered = { models: ['flux-3-pro', 'gpt-5.2'], videoSeries: {} }

beforeEach(async () => {
  page = await openPage({ colorScheme: 'light' })
  refusal = undefined
  isKeyWrong = false
  wrongAddress = ''
  isHosted = false
  sent = await playSettings(page, sampleSettings(), ({ call }) => {
    if (refusal && !call.startsWith('GET')) return { error: refusal }
    if (isKeyWrong && call.endsWith('/models')) return { error: '网关获取模型失败（HTTP 401）' }
    if (isKeyWrong && call.endsWith('/test')) return { ok: false, status: 401 }
    if (wrongAddress && call.endsWith('/models')) return { error: '网关返回的是网页' }
    if (wrongAddress && call.endsWith('/test')) {
      return { ok: true, warning: true, status: 200, message: wrongAddress }
    }
    if (/^POST \/connections\/.*\/models$/.test(call)) return offered
    if (call === 'POST /api/admin/config-transfer') {
      return { connections: 2, models: 3, services: 1, needsApiKeys: 1 }
    }
    if (call === 'GET /api/admin/config-transfer') return { version: 2, leftOut: ['旧中转'] }
    if (call === 'GET /api/desktop/billing/session') {
      return { configured: false, account: null, hosted: isHosted }
    }
  })
})

const button = (name: string | RegExp) => page.getByRole('button', { name })
const calls = () => sent.map(({ call }) => call)

describe('providers', () => {
  beforeEach(() => page.goto(addressOf('/settings')))

  test('a new connection reads its models, and those chosen are added', async () => {
    await button('添加服务商').dblclick()
    // The second half of a double click falls beside the dialog, and so does the click that comes back from the browser.
    await button(/^APIMart/).dblclick()
    await page.getByLabel('API 密钥').fill('key')
    await page.mouse.click(10, 500)
    refusal = '网关拒绝了密钥'
    await button('添加连接').click()
    await page.getByRole('dialog').getByText('网关拒绝了密钥').waitFor()
    expect(await page.getByLabel('API 密钥').inputValue()).toBe('key')

    refusal = undefined
    await button('添加连接').click()
    await page.getByLabel('搜索模型').fill(' FLUX')
    await button('全选').click()
    await page.getByLabel('搜索模型').fill('图片')
    await button('取消全选').waitFor()
    await button('添加所选 1 个模型').click()
    await page.getByText('已从「APIMart」添加 1 个模型').waitFor()
    expect(calls().slice(1)).toEqual([
      'POST /connections',
      'POST /connections/new/models',
      'POST /models/batch-save',
    ])
  })

  test('the list of models stays in place while one searches', async () => {
    await button('获取模型').first().click()
    const search = page.getByLabel('搜索模型')
    await search.click()
    const top = async () => (await page.getByText('连接成功').boundingBox())?.y
    const before = await top()
    await search.fill('flux')
    await page.getByRole('heading', { name: '对话模型' }).waitFor({ state: 'detached' })
    expect(await top()).toBe(before)
  })

  test('a wrong key is named as the reason why no models can be read', async () => {
    isKeyWrong = true
    await button('获取模型').first().click()
    await page
      .getByText('「SUXI 主账号」API 密钥有误或没有权限（HTTP 401），请核对后重新填写。')
      .waitFor()
  })

  test('who mends the key of a new connection goes on to its models', async () => {
    isKeyWrong = true
    await button('添加服务商').click()
    await button(/^APIMart/).click()
    await page.getByLabel('API 密钥').fill('ke')
    await button('添加连接').click()
    await page.getByText(/^已添加连接「APIMart」，但API 密钥有误/).waitFor()

    isKeyWrong = false
    await page
      .getByRole('row', { name: /APIMart/ })
      .getByText('编辑')
      .click()
    await page.getByLabel(/^API 密钥/).fill('key')
    await button('保存修改').click()
    await page.getByRole('dialog', { name: '选择模型 · APIMart' }).waitFor()
  })

  test('a wrong address is named, and no models are to be added over it', async () => {
    wrongAddress = '网关返回的是网页，不是模型列表（HTTP 200）：地址可能有误，请核对'
    await button('获取模型').first().click()
    await page.getByText(`「SUXI 主账号」${wrongAddress}。`, { exact: true }).waitFor()
  })

  test('a word of an address is selected by a double click', async () => {
    await button('添加服务商').click()
    await button(/自定义/).click()
    const address = page.getByLabel('接口地址')
    await address.fill('https://relay.test')
    await address.dblclick()
    expect(await page.evaluate(() => String(getSelection()))).not.toBe('')
  })

  test('connections are renamed, moved by mouse and keyboard, and deleted on confirmation', async () => {
    await page.getByRole('button', { name: '火山方舟', exact: true }).click()
    await page.getByLabel('API 名称').fill('方舟')
    await page.keyboard.press('Enter')
    await page.getByText('API 名称已保存').waitFor()

    await button('移动 SUXI 主账号').focus()
    await page.keyboard.press('ArrowDown')
    await expect.poll(() => sent.at(-1)?.body?.ids).toEqual(['ark', 'suxi', 'minimax', 'token'])
    const grip = await button('移动 TokenAI 中转').boundingBox()
    if (!grip) throw new Error('The last row has no handle')
    await page.mouse.move(grip.x + 5, grip.y + 5)
    await page.mouse.down()
    await page.mouse.move(grip.x + 5, grip.y - 60, { steps: 4 })
    await page.mouse.up()
    await expect.poll(() => sent.at(-1)?.body?.ids).toEqual(['ark', 'suxi', 'token', 'minimax'])

    await button('删除').first().click()
    await page.getByRole('dialog').getByRole('button', { name: '删除' }).click()
    await page.getByText('已删除连接「方舟」').waitFor()
    expect(calls().at(-1)).toBe('DELETE /connections/ark')
  })

  test('a file of settings is checked before it is sent', async () => {
    const choose = (text: string) =>
      page.locator('input[type=file]').setInputFiles({
        name: 'a.json',
        mimeType: 'application/json',
        buffer: Buffer.from(text),
      })
    await button('导入配置').waitFor()
    await choose(' '.repeat(3_000_000))
    await page.getByText('配置文件不能超过 2 MB').waitFor()
    await choose('{')
    await page.getByText('文件格式有误').waitFor()
    expect(sent).toEqual([])
    await choose('\ufeff{"version":2}')
    await page.getByText('已导入 2 个 API、3 个模型和 1 类服务').waitFor()
    expect(sent[0].body).toEqual({ version: 2 })

    const [download] = await Promise.all([
      page.waitForEvent('download'),
      button('导出配置').click(),
    ])
    expect(download.suggestedFilename()).toBe('澄岚云笺-API配置.json')
    expect(readFileSync(await download.path(), 'utf8')).toBe('{\n  "version": 2\n}')
    await page.getByText('以下 API 没有有效地址，未导出：旧中转').waitFor()
  })
})

describe('models', () => {
  beforeEach(async () => {
    await page.goto(addressOf('/settings?tab=models'))
    await button(/^Nano Banana \d/).click()
  })

  test('stand beside their series, also of the last one in a low window', async () => {
    await page.setViewportSize({ width: 1100, height: 300 })
    await button(/^GPT \d/).click()
    await button('GPT-5.2 主备 API').waitFor()
    expect((await page.getByPlaceholder('搜索模型').boundingBox())?.y).toBeGreaterThan(0)
  })

  test('go off with their last connection, and are what they were once it is back', async () => {
    await button('Nano Banana 主备 API').click()
    const panel = page.getByRole('dialog')
    await panel.getByLabel('调用型号').fill('relay/banana')
    await panel.getByRole('button', { name: '保存' }).click()
    await expect.poll(() => sent.at(-1)?.body.routes[0].upstreamModelId).toBe('relay/banana')
    await panel.getByRole('checkbox', { name: 'SUXI 主账号' }).click()
    await expect.poll(() => sent.at(-1)?.body).toEqual({ routes: [], enabled: false })
    await page.keyboard.press('Escape')
    const isOn = page.getByRole('switch', { name: '启用 Nano Banana', exact: true })
    await expect.poll(() => isOn.isDisabled()).toBe(true)

    await button('Nano Banana 主备 API').click()
    await panel.getByRole('checkbox', { name: 'SUXI 主账号' }).click()
    await expect.poll(() => isOn.isChecked()).toBe(true)
    const route = { connectionId: 'suxi', upstreamModelId: 'relay/banana' }
    expect(sent.at(-1)?.body).toEqual({
      routes: [{ ...route, imagePricesYuan: { '1K': 0.08 } }],
      enabled: true,
    })
  })

  test('get prices for several lines at once', async () => {
    await button('设置 Nano Banana 2 的价格').click()
    await page.keyboard.press('ControlOrMeta+A')
    await page.keyboard.type('0.12345')
    await button('保存 1 行').click()
    await page.getByText('Nano Banana 2 · SUXI 主账号 · 1K 请输入 0 到').waitFor()
    await page.getByRole('checkbox', { name: '选择全部' }).check()
    await page.getByLabel('所选行的 1K 单价').fill('0.5')
    await button(/^填入所选/).click()
    await button('保存 8 行').click()
    await page.getByText('已保存 8 条线路的单价').waitFor()
    expect(sent.at(-1)?.body.updates[0].imagePricesYuan).toEqual({
      '1K': 0.5,
      '2K': 0.24,
      '4K': 0.48,
    })
  })

  test("of one's own can write down what is said", async () => {
    const choose = async (field: string, option: string) => {
      await page.getByLabel(field).click()
      await page.getByRole('option', { name: option }).click()
    }
    await button('新增自定义模型').click()
    await choose('模型分类', '声音模型')
    await choose('用途', '语音转写')
    await page.getByLabel('显示名称').fill('听写')
    await page.getByLabel('上游模型 ID').fill('whisper-1')
    await button('新增模型').click()
    await page.getByText('已新增自定义模型「听写」').waitFor()
    expect(sent.at(-1)?.body).toMatchObject({
      kind: 'audio',
      protocol: 'audio-transcriptions',
      extra: { serviceKind: 'transcription' },
    })
  })

  test('the form of a new one waits while another tab is open', async () => {
    await button('新增自定义模型').click()
    await page.getByLabel('显示名称').fill('听写')
    await page.getByRole('tab', { name: '服务商' }).click()
    await page.getByRole('tab', { name: '模型' }).click()
    expect(await page.getByLabel('显示名称').inputValue()).toBe('听写')
    await button('取消').click()
    await button('新增自定义模型').click()
    expect(await page.getByLabel('显示名称').inputValue()).toBe('')
  })

  test('lead back to their own connections while the hosted account is in use', async () => {
    isHosted = true
    await page.reload()
    await page.getByRole('link', { name: '切回自带 API' }).click()
    await button('切回自带 API').waitFor()
  })

  test('the back button first closes the form of a new model', async () => {
    await button('新增自定义模型').click()
    await button('返回上一层设置').click()
    await button('新增自定义模型').waitFor()
    expect(page.url()).toBe(addressOf('/settings?tab=models'))
  })
})

test.each(['亮色', '暗色'])('the tabs are readable and named in %s', async theme => {
  await page.goto(addressOf('/settings'))
  await button(theme).click()
  await button('添加服务商').click()
  expect(await accessibilityFaults(page)).toEqual([])
  await page.getByRole('tab', { name: '模型' }).click()
  await button(/^Nano Banana \d/).click()
  await button('Nano Banana Pro 主备 API').click()
  expect(await accessibilityFaults(page)).toEqual([])
  expect(page.problems).toEqual([])
})
