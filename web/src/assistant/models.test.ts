import { expect, test } from 'vitest'
import { mediaModels } from './models'

test('films that nobody here can order are offered for no new card', () => {
  const film = { id: 'a', mediaKind: 'video', series: 'seedance-2.5' } as const
  const refused = { ...film, id: 'b', refusal: '请通过中转站使用' }
  expect(mediaModels([refused, film], 'video')).toEqual([film])
})
