import { expect, test } from 'vitest'
import { replySpans } from './reply-spans'

test('stars and backticks mark words only in pairs', () => {
  expect(replySpans('用**“晨雾”**和 `a**b**` 还有 2 ** 3')).toEqual([
    { text: '用' },
    { text: '“晨雾”', kind: 'bold' },
    { text: '和 ' },
    { text: 'a**b**', kind: 'code' },
    { text: ' 还有 2 ** 3' },
  ])
})
