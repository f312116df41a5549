import { expect, test } from 'vitest'
import { graphOf, node } from '../sample-graph'
import { closing, madeOf } from './closing'

const pictures = (from: string, count: number) =>
  Array.from({ length: count }, (_, at) => `${from}${at + 1}`)

test('the last word leads to all that was made, and to nothing else', () => {
  const made = [pictures('a', 4), pictures('b', 4), pictures('c', 4)]
  const graph = graphOf(
    [
      ...made.map((assetIds, at) => node(`draw${at}`, 'ai-image-openai', { assetIds })),
      ...made.map((ids, at) => node(`shown${at}`, 'image-display', { assetIds: ['old', ...ids] })),
      node('film', 'ai-video-minimax', { assetIds: ['f'] }),
      node('cinema', 'video-display', { assetIds: ['f'] }),
    ],
    [
      ...made.map((_, at): [string, string] => [`draw${at}.images`, `shown${at}.images`]),
      ['film.video', 'cinema.video'],
    ],
  )
  const run = ['draw0', 'draw1', 'draw2', 'film']
  const message = closing(graph, { run, created: [] }, [], false)
  expect(message.content).toBe('已完成 4 个任务，结果已放入画布。')
  expect(madeOf(graph, message)).toEqual({
    pictures: made.flat(),
    media: [{ assetId: 'f', nodeId: 'cinema', isFilm: true }],
  })
})

test('a task that gave less than was ordered is not told as done', () => {
  const error = '4 张中收到 3 张：内容未通过审核'
  const graph = graphOf([
    node('a', 'ai-image-openai', { title: '远景', assetIds: pictures('a', 3), error }),
    node('b', 'ai-image-openai', { assetIds: ['b'] }),
  ])
  const words = (...run: string[]) => closing(graph, { run, created: [] }, [], false).content
  expect(words('a', 'b')).toBe(`已完成 1 个任务，结果已放入画布。\n未全部完成：\n- 远景：${error}`)
  expect(words('a')).toBe(`已收到的结果已放入画布。\n未全部完成：\n- 远景：${error}`)
})
