import { expect, test } from 'vitest'
import { canvasAssetUrl } from './assets'

test.each([
  ['the file', {}, ''],
  ['a thumbnail', { width: 128 }, '?thumb=1&w=128'],
  ['the poster of a film, never the film', { cover: true }, '?thumb=1&cover=1'],
])('the address of %s', (_, options, query) => {
  expect(canvasAssetUrl('c', 'a', options)).toBe(`/api/ai-canvases/c/assets/a${query}`)
})
