import { readdirSync, readFileSync } from 'node:fs'
import { dirname, join, relative } from 'node:path'
import { expect, test } from 'vitest'

/** Each folder may import itself and the folders of later lines. */
const layers = [
  ['pages'],
  ['shared-library', 'board'],
  ['stage'],
  ['assistant', 'nodes'],
  ['editors'],
  ['canvas'],
  ['ui'],
  ['runs'],
  ['store'],
  ['api'],
  ['host'],
  ['pixels'],
  ['model'],
]
/** The rules of the canvas run without a browser; this is all they may take from outside. */
const packagesOfModel = ['valibot']

const root = import.meta.dirname
const files = readdirSync(root, { recursive: true, encoding: 'utf8' })
const read = (file: string) => readFileSync(join(root, file), 'utf8')

test('imports follow the order of the folders', () => {
  const layerOf = (path: string) =>
    layers.findIndex(folders => folders.includes(path.split('/')[0]))
  const wrong: string[] = []
  for (const file of files.filter(name => /\/.*(?<!\.test)\.tsx?$/.test(name))) {
    const [folder] = file.split('/')
    if (layerOf(file) < 0) wrong.push(`${folder} stands in no layer`)
    for (const [, from] of read(file).matchAll(/^(?:.*from|import) ['"](.+)['"]$/gm)) {
      const isLocal = from.startsWith('.')
      const target = isLocal ? relative(root, join(root, dirname(file), from)) : from
      const allowed = isLocal
        ? target.split('/')[0] === folder || layerOf(target) > layerOf(file)
        : !['model', 'pixels'].includes(folder) || packagesOfModel.includes(from)
      if (!allowed) wrong.push(`${file} imports ${target}`)
    }
  }
  expect(wrong).toEqual([])
})

test('colours stand in the tokens only', () => {
  const raw =
    /:[^;{}]*?(#[\da-f]{3,8}\b|\b(?:rgb|hsl)a?\(|\b(?:ok)?(?:lab|lch)\(|\b(?:white|black|gr[ae]y|red|green|blue|yellow|orange)\b(?!-))/gi
  const sheets = files.filter(name => name.endsWith('.css') && name !== 'ui/tokens.css')
  const found = sheets.flatMap(name =>
    [
      ...read(name)
        .replace(/\/\*.*?\*\//gs, '')
        .matchAll(raw),
    ].map(([, colour]) => `${name}: ${colour}`),
  )
  expect(found).toEqual([])
})
