/** Keeps two agreements that no compiler checks: who may import whom, and where colours stand. */
import { readdirSync, readFileSync } from 'node:fs'
import { dirname, join, normalize } from 'node:path'
import { expect, test } from 'vitest'

const here = import.meta.dirname
const files = (ending: RegExp) =>
  (readdirSync(here, { recursive: true }) as string[]).filter(file => ending.test(file))

/** A folder may import from its own line and from the lines below it. */
const order = [
  ['pages'],
  ['shared-library', 'board'],
  ['canvas'],
  ['assistant', 'nodes'],
  ['editors'],
  ['ui'],
  ['runs'],
  ['store'],
  ['api'],
  ['host'],
  ['model', 'pixels'],
]
const rank = (path: string) => order.findIndex(line => line.includes(path.split('/')[0]))

test('folders import only what stands below them', () => {
  const wrong: string[] = []
  for (const file of files(/\.tsx?$/)) {
    for (const [, target] of readFileSync(join(here, file), 'utf8').matchAll(/from '(\.[^']+)'/g)) {
      const imported = normalize(join(dirname(file), target))
      if (rank(file) >= 0 && rank(imported) < rank(file)) wrong.push(`${file} imports ${imported}`)
    }
  }
  expect(wrong).toEqual([])
})

test('colours stand in the tokens alone', () => {
  const wrong = files(/\.css$/)
    .filter(file => file !== 'ui/tokens.css')
    .filter(file =>
      /#[0-9a-f]{3,8}\b|\b(rgb|hsl|oklch)a?\(/i.test(readFileSync(join(here, file), 'utf8')),
    )
  expect(wrong).toEqual([])
})
