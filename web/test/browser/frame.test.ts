import type { Page } from 'playwright-core'
import { beforeEach, describe, expect, test } from 'vitest'
import { addressOf, openPage } from './chromium'
import { playSettings } from './played-settings'

/**
 * What surrounds the pages, in a browser and in the desktop window. The API is played here; the window's side
 * of the command channel too.
 */
let page: Page & { problems: string[] }

beforeEach(async () => {
  page = await openPage({ colorScheme: 'light' })
  await page.route(
    url => url.pathname.startsWith('/api/'),
    route => route.fulfill({ json: { canvases: [], unreadable: [] } }),
  )
})

const theme = () => page.evaluate(() => document.documentElement.dataset.desktopTheme)

interface PlayedShell {
  /** Answers by action; a text starting with "!" is an error. */
  answers: Record<string, unknown>
}

/** Puts the desktop window's command channel into the page. Commands are kept in `sent`. */
async function playShell({ answers }: PlayedShell): Promise<void> {
  await page.addInitScript(scripted => {
    const listeners: Record<string, (payload: unknown) => void> = {}
    const sent: unknown[] = []
    Object.assign(window, {
      sent,
      emit: (event: string, payload: unknown) => listeners[event](payload),
      lumetraShell: {
        async invoke(command: string, args: { action?: string }) {
          sent.push([command, args])
          const answer = scripted[args.action ?? '']
          if (typeof answer === 'string' && answer.startsWith('!')) throw answer.slice(1)
          return answer
        },
        async listen(event: string, callback: (payload: unknown) => void) {
          listeners[event] = callback
          return () => delete listeners[event]
        },
      },
    })
  }, answers)
}

const emit = (event: string, payload: unknown) =>
  page.evaluate(
    ([name, value]) =>
      (window as unknown as { emit: (name: unknown, value: unknown) => void }).emit(name, value),
    [event, payload] as const,
  )
const sent = () => page.evaluate(() => (window as unknown as { sent: [string, object][] }).sent)

describe('the theme', () => {
  test('is chosen here, survives a reload and follows the system on request', async () => {
    await page.goto(addressOf('/'))
    expect(await theme()).toBe('light')
    await page.getByRole('button', { name: '暗色' }).click()
    expect(await theme()).toBe('dark')
    await page.reload()
    await page.getByRole('button', { name: '暗色', pressed: true }).waitFor()
    expect(await theme()).toBe('dark')
    await page.getByRole('button', { name: '跟随系统' }).click()
    expect(await theme()).toBe('light')
    await page.emulateMedia({ colorScheme: 'dark' })
    await expect.poll(theme).toBe('dark')
  })

  test('comes from the desktop window, and says when that cannot keep it', async () => {
    await playShell({ answers: { getAppearance: { theme: 'dark' }, setTheme: '!磁盘已满' } })
    await page.goto(addressOf('/'))
    await page.getByRole('button', { name: '暗色', pressed: true }).waitFor()
    await page.getByRole('button', { name: '亮色' }).click()
    expect(await theme()).toBe('light')
    await page.getByText('主题未能保存，重启后可能恢复。').waitFor()
  })
})

describe('settings tabs', () => {
  beforeEach(() => playSettings(page))
  const current = () => page.getByRole('tab', { selected: true }).textContent()

  test('follow the address and the arrow keys', async () => {
    await page.goto(addressOf('/settings/?tab=nothing'))
    expect(await current()).toBe('服务商')
    await page.getByRole('tab', { name: '服务商' }).focus()
    await page.keyboard.press('ArrowUp')
    expect(await current()).toBe('软件更新')
    expect(page.url()).toBe(addressOf('/settings?tab=updates'))
    expect(await page.evaluate(() => document.activeElement?.id)).toBe('settings-tab-updates')
    await page.keyboard.press('Home')
    expect(await current()).toBe('服务商')
  })

  test('the update button shows the progress and leads to its tab', async () => {
    const idle = { enabled: true, version: '1.2', phase: 'idle' }
    await playShell({
      answers: { updateInfo: idle, checkForUpdates: { ...idle, phase: 'checking' } },
    })
    await page.goto(addressOf('/settings?tab=models'))
    await page.getByRole('button', { name: '检查更新' }).click()
    expect(page.url()).toBe(addressOf('/settings?tab=updates'))
    await expect.poll(sent).toContainEqual(['desktop_command', { action: 'checkForUpdates' }])
    await emit('desktop-update', { ...idle, phase: 'downloading', percent: 41.6 })
    await page.getByRole('button', { name: '下载更新 42%' }).waitFor()
  })

  test('the update button only leads to its tab where updates are not possible', async () => {
    await playShell({ answers: { updateInfo: { enabled: false, version: '1.2', phase: 'idle' } } })
    await page.goto(addressOf('/settings?tab=models'))
    await page.getByRole('button', { name: '检查更新' }).click()
    await page.getByText('请在安装版中检查更新').waitFor()
    expect(await sent()).not.toContainEqual(['desktop_command', { action: 'checkForUpdates' }])
  })
})

test('the form for the shared folder does not scroll sideways', async () => {
  await playShell({ answers: {} })
  await page.goto(addressOf('/settings?tab=shared-library'))
  const row = page.locator('div', { has: page.getByRole('button', { name: '选择目录' }) })
  const scrolled = await row.evaluateAll(rows =>
    rows.filter(element => {
      element.scrollLeft = 20
      return element.scrollLeft > 0
    }),
  )
  expect(scrolled).toEqual([])
})

test('who closes the choice of a shared folder goes on with the form', async () => {
  await playShell({ answers: { chooseDirectory: {} } })
  await page.goto(addressOf('/settings?tab=shared-library'))
  const folder = page.getByRole('textbox', { name: '共享目录' })
  await folder.fill('/mnt/nas')
  const choose = page.getByRole('button', { name: '选择目录' })
  await choose.click()
  await choose.click({ trial: true }) // it rests until the answer is there
  expect(await folder.inputValue()).toBe('/mnt/nas')
})

test('after an update the page says what is new, once', async () => {
  const state = {
    enabled: true,
    version: '1.2',
    phase: 'idle',
    previousVersion: '1.1',
    showWhatsNew: true,
    recent: [],
    history: [{ version: '1.2', items: [{ type: '新增', text: '划像对比' }] }],
  }
  await playShell({
    answers: { updateInfo: state, acknowledgeUpdate: { ...state, showWhatsNew: false } },
  })
  await page.goto(addressOf('/'))
  const notes = page.getByRole('dialog', { name: '已更新到 v1.2' })
  expect(await notes.textContent()).toContain('划像对比')
  await page.keyboard.press('Escape')
  await notes.waitFor({ state: 'detached' })
  expect(await sent()).toContainEqual(['desktop_command', { action: 'acknowledgeUpdate' }])
})

describe('unsaved work', () => {
  beforeEach(async () => {
    await playShell({ answers: {} })
    await page.goto(addressOf('/playground/ai-edit/library'))
    await page.getByRole('heading', { name: '全部画布' }).waitFor()
  })
  const markDirty = () =>
    page.evaluate(() => {
      window.addEventListener('beforeunload', event => {
        event.returnValue = '画布仍有未保存内容或任务'
      })
    })

  test('keeps the desktop window open', async () => {
    const answers = async () =>
      (await sent()).filter(([command]) => command === 'desktop_close_response')
    await emit('desktop-can-close', { requestId: '1' })
    await markDirty()
    await emit('desktop-can-close', { requestId: '2' })
    await expect.poll(answers).toEqual([
      ['desktop_close_response', { requestId: '1', canClose: true }],
      ['desktop_close_response', { requestId: '2', canClose: false }],
    ])
  })

  test('is asked about before a link or the back button leaves it', async () => {
    await page.getByRole('link', { name: '我的画布' }).click()
    expect(page.url()).toBe(addressOf('/'))
    await markDirty()
    // The page tells its address only when no question is open.
    const address = () => page.evaluate(() => location.href)
    const questions: string[] = []
    let answer = false
    page.on('dialog', async dialog => {
      questions.push(dialog.message())
      await (answer ? dialog.accept() : dialog.dismiss())
    })

    await page.getByRole('link', { name: '新建画布' }).click()
    expect(page.url()).toBe(addressOf('/'))
    await page.evaluate(() => history.back())
    await expect.poll(() => questions.length).toBe(2)
    await expect.poll(address).toBe(addressOf('/'))
    expect(questions[0]).toBe('画布仍有未保存内容或任务，确定离开？')

    answer = true
    await page.evaluate(() => history.back())
    await expect.poll(address).toBe(addressOf('/playground/ai-edit/library'))
    expect(questions).toHaveLength(3)
  })
})

/** Opens a page that has the link “下载”. */
async function openWithLink(answers: PlayedShell['answers']): Promise<void> {
  await playShell({ answers })
  await page.goto(addressOf('/'))
  await page.getByRole('heading', { name: '全部画布' }).waitFor()
  await page.evaluate(() => {
    document.body.insertAdjacentHTML(
      'beforeend',
      '<a href="/api/assets/1" download="茶.png">下载</a>',
    )
  })
}

test('download links are saved by the desktop window', async () => {
  await openWithLink({ exportFile: '!目录不存在' })
  const shown = new Promise<string>(resolve =>
    page.on('dialog', dialog => {
      resolve(dialog.message())
      dialog.dismiss()
    }),
  )
  await page.getByText('下载').click()
  expect(await shown).toBe('导出失败：目录不存在')
  const value = { url: addressOf('/api/assets/1'), filename: '茶.png' }
  expect(await sent()).toContainEqual(['desktop_command', { action: 'exportFile', value }])
})

test('a file that was saved without a question tells its folder', async () => {
  const storage = { exportRoot: '/home/me/导出', askExportLocation: false }
  await openWithLink({ exportFile: { saved: true }, storage })
  await page.getByText('下载').click()
  await page.getByText('已保存到 /home/me/导出').waitFor()
})

test('an AVIF or SVG upload reaches the server as PNG, in its natural size', async () => {
  await page.addInitScript(() => {
    Object.assign(window, { __LUMETRA__: { origin: location.origin, token: 't' } })
  })
  await page.goto(addressOf('/'))
  await page.getByRole('heading', { name: '全部画布' }).waitFor()
  const sizes: string[] = []
  page.on('request', upload => {
    const png = upload.postDataBuffer()
    const at = png?.indexOf('IHDR') ?? -1
    if (png && at > 0) sizes.push(`${png.readUInt32BE(at + 4)} × ${png.readUInt32BE(at + 8)}`)
  })
  const request = page.waitForRequest(url => url.url().endsWith('/assets'))
  const failure = await page.evaluate(async () => {
    const send = (content: string) => {
      const form = new FormData()
      form.append('file', new File([content], '图.svg'))
      return fetch('/api/ai-canvases/1/assets', { method: 'POST', body: form })
    }
    const drawing = (attributes: string) =>
      `<svg xmlns="http://www.w3.org/2000/svg" ${attributes}><rect width="9" height="9"/></svg>`
    await send(drawing('width="4" height="3"'))
    await send(drawing('viewBox="0 0 640 480"'))
    await send(drawing('viewBox="-5,-5,1200,90.5" width="100%" height="100%"'))
    await send(drawing('viewBox="0 0 640 480" width="320"'))
    return send('no picture').catch(error => error.message)
  })
  const body = (await request).postDataBuffer()?.toString('latin1') ?? ''
  expect(body).toContain('Content-Type: image/png')
  expect(body).toContain('\x89PNG')
  expect((await request).headers()['x-canvas-desktop-token']).toBe('t')
  expect(sizes).toEqual(['4 × 3', '640 × 480', '1200 × 91', '320 × 240'])
  expect(failure).toBe('无法读取图片“图.svg”，请确认文件完整或先另存为 PNG。')
})

test('an unknown address says so and leads home', async () => {
  await page.goto(addressOf('/nothing'))
  await page.getByRole('heading', { name: '页面不存在' }).waitFor()
  await page.getByRole('link', { name: '返回我的画布' }).click()
  await page.getByRole('heading', { name: '全部画布' }).waitFor()
  expect(page.problems).toEqual([])
})
