import { expect, test } from 'vitest'
import type { ModelEntry } from '../models/catalog'
import { graphOf, node } from '../sample-graph'
import { filmQuality } from './film-quality'

const h3 = { id: 'h3', providerProtocol: 'minimax-v2-video-generation' }
const kling = { id: 'kling', lastFrameMode: 'pro' }

test.each<[string, ModelEntry, 'image' | 'last-frame']>([
  ['2K', h3, 'last-frame'],
  ['按 pro 计价', kling, 'last-frame'],
  ['', kling, 'image'],
  ['', { id: 'sora' }, 'last-frame'],
])('a film says “%s” by %o with a wire to “%s”', (words, model, port) => {
  const film = node('film', 'ai-video-minimax', { data: { videoQuality: '2K' } })
  const graph = graphOf([node('a', 'image-display'), film], [['a.output', `film.${port}`]])
  expect(filmQuality(graph, film, model)).toBe(words)
})
