import { afterEach, expect, test, vi } from 'vitest'
import {
  importAsCanvas,
  libraryRequest,
  publishPrompt,
  readOnlyRequest,
  sharedAssetUrl,
} from './library'

afterEach(() => vi.unstubAllGlobals())

test('only names of shared files have an address', () => {
  const hash = '0af'.repeat(22).slice(0, 64)
  expect(sharedAssetUrl(`${hash}.mp4`)).toBe(`/api/shared-library/asset/${hash}?ext=mp4`)
  expect(sharedAssetUrl(`${hash}.png`, { isSmall: true })).toMatch(/\?thumb=1$/)
  for (const name of [
    `${hash.toUpperCase()}.png`,
    `${hash}.svg`,
    `${hash}0.png`,
    `${hash}.png/..`,
  ]) {
    expect(sharedAssetUrl(name)).toBeUndefined()
  }
})

test('a prompt that is too long is never sent', async () => {
  const request = vi.fn()
  await expect(publishPrompt(request, '茶'.repeat(7001))).rejects.toThrow('不能超过 7000 字')
  expect(request).not.toHaveBeenCalled()
})

test('a search that nobody waits for any more is given up on the server, too', async () => {
  const ended = new AbortController()
  const headers = { location: '/later/1', 'preference-applied': 'respond-async' }
  const request = vi.fn(async (_url: RequestInfo | URL, _init?: RequestInit) =>
    Response.json({}, { status: 202, headers }),
  )
  const answer = libraryRequest(request, 'items?q=a', undefined, ended.signal)
  await vi.waitFor(() => expect(request).toHaveBeenCalled())
  await new Promise(resolve => setTimeout(resolve))
  ended.abort()
  await expect(answer).rejects.toThrow()
  expect(request.mock.lastCall).toEqual(['/later/1', { method: 'DELETE' }])
})

test('a canvas is made only of a template that will open', async () => {
  const place = { x: 0, y: 0, width: 360, height: 180, collapsed: false }
  const node = {
    id: crypto.randomUUID(),
    ...place,
    assetId: `${'0af'.repeat(22).slice(0, 64)}.png`,
  }
  const importOf = async (graph: object) => {
    const request = vi.fn(async (url: RequestInfo | URL) =>
      Response.json(String(url).endsWith('/import') ? { canvasId: 'made' } : { graph }),
    )
    const made = await importAsCanvas(request, 'item').catch(error => error.message)
    return [made, request.mock.calls.length]
  }
  const sound = { nodes: [{ ...node, kind: 'image-display' }], links: [] }
  expect(await importOf(sound)).toEqual(['made', 2])
  expect(await importOf({ nodes: [node], links: [] })).toEqual(['共享模板的节点或连线无效', 1])
})

test.each([
  ['/api/shared-library/asset/0?ext=mp3', 'GET', 200],
  ['/api/shared-library/asset/0', 'head', 200],
  ['/api/shared-library/asset/0', 'POST', 403],
  ['/api/shared-library/asset/../items/batch', 'GET', 403],
  ['/api/ai-canvases', 'GET', 403],
  ['https://elsewhere.test/api/shared-library/asset/0', 'GET', 403],
])('a preview that asks for %s by %s gets %i', async (address, method, status) => {
  vi.stubGlobal('window', { location: { origin: 'http://page.test' } })
  const request = readOnlyRequest(async () => new Response())
  expect((await request(address, { method })).status).toBe(status)
  const whole = new Request(new URL(address, 'http://page.test'), { method })
  expect((await request(whole)).status).toBe(status)
})
