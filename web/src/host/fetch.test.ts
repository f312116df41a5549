import { expect, test, vi } from 'vitest'
import { wrapFetch } from './fetch'
import { typeOfFile } from './file-type'
import { convertUpload } from './upload'

const pageOrigin = 'http://localhost:4000'
const connection = { origin: 'http://127.0.0.1:4000', token: 'secret' }

function wrapped(answer: () => Response = () => new Response('{}')) {
  const send = vi.fn(async (_address: RequestInfo | URL, _init?: RequestInit) => answer())
  const onMediaRequired = vi.fn()
  const call = wrapFetch({ send, pageOrigin, connection, onMediaRequired })
  return { call, send, onMediaRequired }
}

test.each([
  ['/api/history?limit=1#top', 'http://localhost:4000/api/history?limit=1'],
  ['http://127.0.0.1:4000/api/history', 'http://localhost:4000/api/history'],
  ['/api', 'http://localhost:4000/api'],
])('%s goes to the page origin with the token', async (address, sent) => {
  const { call, send } = wrapped()
  const body = new FormData()
  await call(address, { method: 'PUT', headers: { a: 'b' }, body })
  const [url, init] = send.mock.calls[0]
  expect(url).toBe(sent)
  expect(init).toMatchObject({ method: 'PUT', body })
  expect([...new Headers(init?.headers)]).toEqual([
    ['a', 'b'],
    ['x-canvas-desktop-token', 'secret'],
  ])
})

test.each(['https://example.invalid/api/history', '/apis', '/icon.svg'])(
  '%s goes out untouched',
  async address => {
    const { call, send } = wrapped()
    await call(address)
    expect(send).toHaveBeenCalledExactlyOnceWith(address, undefined)
  },
)

test('a request object keeps its method, headers and body', async () => {
  const { call, send } = wrapped()
  const headers = { 'content-type': 'text/plain' }
  await call(new Request(`${pageOrigin}/api/x`, { method: 'POST', headers, body: 'text' }))
  const init = send.mock.calls[0][1]
  expect(init?.method).toBe('POST')
  expect(new Headers(init?.headers).get('content-type')).toBe('text/plain')
  expect(await new Response(init?.body).text()).toBe('text')
})

test('missing media tools are announced, and the answer stays readable', async () => {
  const answer = () =>
    Response.json({ error: '缺少', code: 'MEDIA_TOOLS_REQUIRED' }, { status: 503 })
  const { call, onMediaRequired } = wrapped(answer)
  expect(await (await call('/api/x')).json()).toMatchObject({ error: '缺少' })
  expect(onMediaRequired).toHaveBeenCalledOnce()

  const other = wrapped(() => new Response('busy', { status: 503 }))
  await other.call('/api/x')
  expect(other.onMediaRequired).not.toHaveBeenCalled()
})

const bytes = (text: string) => Uint8Array.from(text, letter => letter.charCodeAt(0))

test.each([
  ['a.m4a', 'audio/x-m4a', '', 'audio/mp4'],
  ['a.png', 'image/png', '\xff\xd8\xff', 'image/png'],
  ['photo', '', '\xff\xd8\xff\xe0', 'image/jpeg'],
  ['film', 'application/octet-stream', '\0\0\0\x10ftypisom\0\0\0\0', 'video/mp4'],
  ['film', '', '\0\0\0\x10ftypqt  \0\0\0\0', 'video/quicktime'],
  ['sound', '', '\0\0\0\x10ftypM4A \0\0\0\0', 'audio/mp4'],
  ['sound', '', '\xff\xfb\x90', 'audio/mpeg'],
  ['drawing', '', '<?xml version="1.0"?>\n<svg ', 'image/svg+xml'],
  ['a.ogg', 'audio/x-vorbis+ogg', 'OggS', 'audio/ogg'],
  ['a.m4v', 'video/x-m4v', '\0\0\0\x10ftypM4V \0\0\0\0', 'video/mp4'],
  ['notes.md', '', '# 茶', 'text/plain'],
])('%s of type “%s” that begins with %j goes out as %s', async (name, type, start, sent) => {
  expect(await typeOfFile(new File([bytes(start)], name, { type }))).toBe(sent)
})

test.each([
  ['IMG_1.HEIC', '', '\0\0\0\x18ftypheic\0\0\0\0mif1heic', /^无法读取 HEIC 照片/],
  ['a.heic', 'image/heic', '', /^无法读取 HEIC 照片/],
  ['a.mkv', 'video/x-matroska', '', /请先转为 MP4/],
  ['a.avi', '', 'RIFF\0\0\0\0AVI LIST', /请先转为 MP4/],
  ['a.flac', 'audio/flac', 'fLaC', /请先转为 MP3/],
  ['a.aac', '', '\xff\xf1P', /请先转为 MP3/],
  ['a.psd', 'application/octet-stream', '8BPS', /^无法读取 PSD 文件/],
  ['a', '', '\0\0', /^无法读取这种文件/],
])('%s of type “%s” is refused', async (name, type, start, reason) => {
  await expect(typeOfFile(new File([bytes(start)], name, { type }))).rejects.toThrow(reason)
})

test('only AVIF and SVG files of an upload are converted', async () => {
  const form = new FormData()
  const png = new File(['1'], 'a.png', { type: 'image/png' })
  form.append('file', png)
  form.append('file', new File(['<svg/>'], 'b.svg'))
  form.append('file', new File(['3'], 'c', { type: 'image/AVIF; x=1' }))
  form.append('file', new File(['4'], 'd.svg', { type: 'text/plain' }))
  form.append('title', '画')
  const toPng = vi.fn(async (file: File) => new File([], `${file.name}.png`))

  const converted = await convertUpload(form, new Headers(), null, toPng)
  expect(toPng).toHaveBeenCalledTimes(2)
  expect(converted?.getAll('file').map(file => (file as File).name)).toEqual([
    'a.png',
    'b.svg.png',
    'c.png',
    'd.svg',
  ])
  expect(converted?.get('title')).toBe('画')

  const plain = new FormData()
  plain.append('file', png)
  expect(await convertUpload(plain, new Headers(), null, toPng)).toBeNull()
})

test('a film that the server would refuse is not sent', async () => {
  const film = new File([], 'a.mov', { type: 'video/quicktime' })
  const form = new FormData()
  form.append('file', film)
  const size = vi.spyOn(File.prototype, 'size', 'get').mockReturnValue(200 * 1024 * 1024)
  expect(await convertUpload(form, new Headers())).toBeNull()
  size.mockReturnValue(200 * 1024 * 1024 + 1)
  await expect(convertUpload(form, new Headers())).rejects.toThrow('素材不能超过 200 MB')
  size.mockRestore()
})
