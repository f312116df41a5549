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
const packagesOfModel = [
  'valibot',
  '@image/largest_picture.json',
  '@models/longest_prompt.json',
  '@nodes/spoken_marks.json',
]

const root = import.meta.dirname
const files = readdirSync(root, { recursive: true, encoding: 'utf8' })
const read = (file: string) => readFileSync(join(root, file), 'utf8')
const layerOf = (path: string) => layers.findIndex(folders => folders.includes(path.split('/')[0]))

test('imports follow the order of the folders', () => {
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

/** The classes that a style sheet is about, and which of them it styles wherever they stand. */
function styledClasses(sheet: string) {
  const [all, everywhere] = [new Set<string>(), new Set<string>()]
  const plain = read(sheet)
    .replace(/\/\*.*?\*\/|\[[^\]]*\]/gs, '')
    .replace(/\((?:[^()]|\([^()]*\))*\)/g, '')
  let depth = 0
  for (const [, text, end] of plain.matchAll(/([^{};]*)([{};])/g)) {
    if (end === '}') depth -= 1
    if (end !== '{') continue
    for (const selector of text.split(',').map(part => part.trim())) {
      const subject = selector.split(/[\s>+~]+/).at(-1) ?? ''
      for (const [, name] of subject.matchAll(/\.([\w-]+)/g)) {
        all.add(name)
        if (depth === 0 && subject === selector) everywhere.add(name)
      }
    }
    depth += 1
  }
  return { sheet, all, everywhere }
}

test('no style sheet reaches what stands below its folder', () => {
  const sheets = files.filter(name => name.endsWith('.css') && !name.startsWith('ui/'))
  const styled = sheets.map(styledClasses)
  const found = styled.flatMap(({ sheet, everywhere }) =>
    styled
      .filter(other => layerOf(other.sheet) > layerOf(sheet))
      .flatMap(other =>
        [...other.all]
          .filter(name => everywhere.has(name))
          .map(name => `${sheet} and ${other.sheet}: .${name}`),
      ),
  )
  expect(found).toEqual([])
})
