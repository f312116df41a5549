import type { Page } from 'playwright-core'
import { beforeEach, expect, test } from 'vitest'
import type { CanvasSession } from '../../src/store/session'
import { openPage } from './chromium'
import { startDevServer } from './dev-server'

/**
 * The page around the stage. A stage that only hands out its session stands in for the real one, and the API is
 * played here, so that saves can fail on demand.
 */
const addressOf = startDevServer()
let page: Page & { problems: string[] }
/** The status of the next saves; 200 when empty. */
let failures: number[]
let posts: number

beforeEach(async () => {
  page = await openPage()
  failures = []
  posts = 0
  let revision = 1
  await page.route('**/stage/CanvasEditor.tsx*', route =>
    route.fulfill({
      contentType: 'text/javascript',
      body: 'export function CanvasEditor({ session }) { window.session = session; return null }',
    }),
  )
  await page.route(
    url => url.pathname.startsWith('/api/ai-canvases'),
    route => {
      const method = route.request().method()
      const status = method === 'PATCH' ? (failures.shift() ?? 200) : 200
      if (method === 'POST') posts += 1
      if (method === 'PATCH' && status === 200) revision += 1
      const sent = method === 'PATCH' ? route.request().postDataJSON().state : undefined
      const state = sent ?? { items: [], selectedId: null, view: { x: 0, y: 0, scale: 1 } }
      const canvas = { id: 'c', title: '茶', revision, state }
      return route.fulfill({ status, json: { canvas, canvases: [canvas], editable: true } })
    },
  )
})

const addNote = () =>
  page.evaluate(() => {
    const { session } = window as unknown as { session: CanvasSession }
    return session.edit(graph => ({
      ...graph,
      notes: [...(graph.notes ?? []), { id: 'n', x: 0, y: 0, width: 200, text: '一' }],
    }))
  })

async function open(address: string) {
  await page.goto(addressOf(address))
  await page.waitForFunction(() => 'session' in window)
  await page.getByText('正在恢复画布…').waitFor({ state: 'detached' })
}

test('the first edit of a new canvas puts its id into the address and keeps the editor', async () => {
  await open('/playground/ai-edit')
  expect(await addNote()).toBe(true)
  expect(page.url()).toBe(addressOf('/playground/ai-edit?id=c'))
  expect(posts).toBe(1)
  const undone = await page.evaluate(() => {
    const { session } = window as unknown as { session: CanvasSession }
    session.undo()
    return session.state.getState().graph.notes?.length ?? 0
  })
  expect(undone).toBe(0)
})

test('a failed save stays in sight until it is sent again, and leaving asks first', async () => {
  await open('/playground/ai-edit?id=c')
  failures = [500]
  expect(await addNote()).toBe(false)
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

test('a conflict offers no second try', async () => {
  await open('/playground/ai-edit?id=c')
  failures = [409]
  await addNote()
  await page.getByText('画布已有新版本，请先复制需要保留的修改，再重新打开').waitFor()
  expect(await page.getByRole('button', { name: '重试保存' }).count()).toBe(0)
})
