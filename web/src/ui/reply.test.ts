import { expect, test } from 'vitest'
import { replyBlocks, replySpans } from './reply'

test('an answer falls into paragraphs, lists and code', () => {
  const reply = `# 文案\r\n第一行\r\n第二行\r\n- 留白\r\n* 朱红\r\n\r\n3. 三\r\n4) 四\r\n\`\`\`js\r\n- 不是列表\r\n\r\n\`\`\`\r\n尾`
  expect(replyBlocks(reply)).toEqual([
    { kind: 'heading', text: '文案' },
    { kind: 'paragraph', text: '第一行\n第二行' },
    { kind: 'bullets', items: ['留白', '朱红'] },
    { kind: 'numbers', start: 3, items: ['三', '四'] },
    { kind: 'code', text: '- 不是列表\n' },
    { kind: 'paragraph', text: '尾' },
  ])
  expect(replyBlocks('```\n没有结束')).toEqual([{ kind: 'code', text: '没有结束' }])
})

test('stars and backticks mark words only in pairs', () => {
  expect(replySpans('用 **晨雾** 和 `a**b**` 还有 2 ** 3')).toEqual([
    { text: '用 ' },
    { text: '晨雾', kind: 'bold' },
    { text: ' 和 ' },
    { text: 'a**b**', kind: 'code' },
    { text: ' 还有 2 ** 3' },
  ])
})
