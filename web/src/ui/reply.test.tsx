import { renderToStaticMarkup } from 'react-dom/server'
import { expect, test } from 'vitest'
import { Reply } from './Reply'

const shown = (answer: string) => renderToStaticMarkup(<Reply>{answer}</Reply>)

test('a long answer whose marks are not in pairs is there at once', () => {
  const start = performance.now()
  expect(shown('**粗*体 '.repeat(5000))).toContain('体')
  expect(performance.now() - start).toBeLessThan(3000)
})
