import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest'
import { createCanvas, readCanvas, saveCanvas } from '../../src/api/canvases'
import type { Dataflow, Id } from '../../src/model/types'
import { type Program, startProgram } from '../browser/program'
import { openWebView, type WebView } from './web-view'

/** What differs in the desktop window's engine from Chromium, in which all other tests run. */
let program: Program
let view: WebView

beforeAll(async () => {
  program = await startProgram({ withServices: true })
})
afterAll(() => program.stop())

beforeEach(async () => {
  view = await openWebView()
  await view.open(program.startAddress)
})
afterEach(() => view.close())

async function openGraph(makeGraph: (canvasId: Id) => Promise<Dataflow>): Promise<void> {
  const { id } = await createCanvas(program.request)
  const dataflow = await makeGraph(id)
  const { canvas } = await readCanvas(program.request, id)
  await saveCanvas(program.request, { ...canvas, state: { ...canvas.state, dataflow } })
  await view.open(`${program.origin}/playground/ai-edit?id=${id}`)
  await view.find('.card')
}

/** What the service was asked for last. */
function lastPrompt(): string {
  const records = JSON.parse(readFileSync(join(program.dataRoot, 'app-data.json'), 'utf8'))
  return records.generations.at(-1).prompt
}

async function addCards(...names: string[]): Promise<void> {
  await view.open(`${program.origin}/playground/ai-edit`)
  await view.click('button', '展开侧栏')
  for (const name of names) await view.click('button', name)
}

test('a new canvas: add, type, wire, run', async () => {
  await addCards('文本', 'AI 生图')
  await view.doubleClick('[title="双击输入文本"]')
  await view.type('晨雾里的茶山')
  await view.click('button', '适应全部对象')
  const port = (side: string) => view.find(`.card [data-port="${side}"]`)
  await view.drag(await port('output'), await port('prompt'))
  await view.find('.wire')
  await view.click('button', '运行')
  await view.find('img', '生成结果')
  expect(lastPrompt()).toBe('晨雾里的茶山')
})

test('a word that is still being composed is ordered too', async () => {
  await addCards('AI 生图')
  await view.click('.card textarea')
  await view.type('茶山 ')
  view.compose('nihao')
  await view.clickForReal('button', '运行')
  await view.find('img', '生成结果')
  expect(lastPrompt()).toBe('茶山 你好')
})
