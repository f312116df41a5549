import { renderToStaticMarkup } from 'react-dom/server'
import { expect, test } from 'vitest'
import { Reply } from './Reply'

const shown = (answer: string) => renderToStaticMarkup(<Reply>{answer}</Reply>)

test('a long answer whose marks are not in pairs is there at once', () => {
  const start = performance.now()
  expect(shown('**粗*体 '.repeat(5000))).toContain('体')
  expect(performance.now() - start).toBeLessThan(3000)
})

test.each([
  ['| 项 | 值 |\n|---|---|\n| 或 | `a|b` |', '<td>或</td><td><code>a|b</code></td>'],
  ['| 项 |\n|---|\n| 甲 |\n选哪个？', '<td>甲</td></tr></tbody></table><p>选哪个？</p>'],
  ['换行写作 `<br>`', '<code>&lt;br&gt;</code>'],
  ['<think>\n- 想', '<li>想</li>'],
  ['只改：\n\n2. 标题\n\n5. 落款', '<li value="5"><p>落款</p>'],
  ['1. 甲\n1. 乙', '<li value="1">甲</li><li>乙</li>'],
  ['**补充**\n4. 四', '<li value="4">四</li>'],
  [
    '1. 甲\n   ```\n雾\n  山\n   ```\n2. 乙',
    '<code>雾\n  山</code></pre></li><li value="2">乙</li>',
  ],
  [
    '1. ```\n   雾\n   ```\n\n写法：\n\n```\n山\n```\n完',
    '</ol><p>写法：</p><pre><code>山</code></pre><p>完</p>',
  ],
  ['1. '.repeat(3000), '1. 1. 1. '],
  ['>'.repeat(3000), '&gt;&gt;&gt;'],
])('no answer loses a word or a number (%#)', (answer, part) => {
  expect(shown(answer)).toContain(part)
})
