import { expect, test } from 'vitest'
import { exportedFile } from './export-links'
import { mediaUrlMaker } from './media-url'

const pageOrigin = 'http://localhost:4000'
const hash = 'a'.repeat(64)

test('stored canvas files carry the token, everything else stays', () => {
  const url = mediaUrlMaker(pageOrigin, { origin: 'http://127.0.0.1:4000', token: 't' })
  for (const [address, expected] of [
    ['/api/ai-canvases/1/assets/2?thumb=1', '/api/ai-canvases/1/assets/2?thumb=1&desktopToken=t'],
    [
      'http://127.0.0.1:4000/api/ai-canvases/1/assets/2#x',
      '/api/ai-canvases/1/assets/2?desktopToken=t#x',
    ],
    [`/api/shared-library/asset/${hash}`, `/api/shared-library/asset/${hash}?desktopToken=t`],
    [
      '/api/ai-canvases/1/jobs/2/diagnostics/sent',
      '/api/ai-canvases/1/jobs/2/diagnostics/sent?desktopToken=t',
    ],
  ]) {
    expect(url(address)).toBe(expected)
  }
  for (const address of [
    '/api/assets/2',
    '/api/ai-canvases/1/assets/2/more',
    '/api/shared-library/asset/short',
    'https://example.invalid/api/ai-canvases/1/assets/2',
    'blob:http://localhost:4000/1',
    'data:image/png;base64,AA==',
  ]) {
    expect(url(address)).toBe(address)
  }
  expect(mediaUrlMaker(pageOrigin)('/api/ai-canvases/1/assets/2')).toBe(
    '/api/ai-canvases/1/assets/2',
  )
})

test('files of the API are saved under a readable name', () => {
  for (const [address, download, name] of [
    ['/api/assets/1', '茶罐.png', '茶罐.png'],
    ['/api/assets/%E8%8C%B6.png?download=1', null, '茶.png'],
    ['/api/assets/%E8?download=1', null, '%E8'],
    ['/api/assets/?download=1', '', '导出文件'],
    ['/api/assets/1', '谁在说话?/1.mp3', '谁在说话__1.mp3'],
    ['/api/ai-canvases/1/jobs/2/diagnostics/sent', null, 'sent'],
  ] as const) {
    const file = exportedFile(address, download, pageOrigin)
    expect(file).toEqual({ url: new URL(address, pageOrigin).href, filename: name })
  }
  expect(exportedFile('/icon.svg', 'icon.svg', pageOrigin)).toBeNull()
  expect(exportedFile('https://example.invalid/api/a', 'a', pageOrigin)).toBeNull()
})
