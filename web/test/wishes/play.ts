/**
 * Plays the wishes of `wishes.json` in the built program, and prints those for which the painter got other pictures than meant.
 *
 *     WISHES_KEY=$(cat FILE) npm run wishes -- ADDRESS MODEL    asks a language service, for some cents
 *     npm run wishes                                            waits for somebody who answers by hand, in build/wishes
 *
 * `ONLY=words` plays only conversations in which these are said, `LUMETRA=file` another build of the program.
 */
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { uploadAsset } from '../../src/api/assets'
import { createCanvas, saveCanvas } from '../../src/api/canvases'
import { changeSettings, readSettings, settingsPath } from '../../src/api/settings'
import { newId } from '../../src/model/new-id'
import { newNode } from '../../src/model/nodes/kinds'
import type { DataflowNode, Id } from '../../src/model/types'
import { launchChromium, pageOptions } from '../browser/launch'
import { type Program, startProgram } from '../browser/program'
import { Services, type Talker } from './services'
import conversations from './wishes.json'

/** What lies on a canvas, from left to right, and what is said there. The cards are called a, b, c… */
interface Conversation {
  cards: Card[]
  wishes: Wish[]
}

/** A text, or pictures in words. The first one lies on top, unless another one is named. */
interface Card {
  title?: string
  text?: string
  pictures?: string[]
  top?: number
}

/** The second picture of card a is called a2; what the first wish has made r1, and the second one of that r1.2. */
interface Wish {
  says: string
  /** Cards that are selected before. */
  select?: string[]
  /** How often the selected card, of three or more pictures, is turned to the next one. */
  turn?: number
  /** The pictures that the painter has to get, “a2|r1” for one of both, and those that he may get besides. */
  wanted: string[]
  fine?: string[]
}

const atOnce = 4
const folder = join(import.meta.dirname, '../../../build/wishes')
const [address, model] = process.argv.slice(3)
const { WISHES_KEY: key = '', ONLY: part = '' } = process.env
const talker: Talker = address ? { address, key } : { folder }

const letters = 'abcdefgh'
const button = (page: Page, name: string | RegExp) =>
  page.getByRole('button', { name, exact: true })

/** The services play one model that paints and one that talks. */
async function connect({ request }: Program, baseUrl: string): Promise<void> {
  const change = <T>(method: 'POST' | 'PATCH', path: string, body: object) =>
    changeSettings<T>(request, method, path, body, `${method} ${path}`)
  const connection = { name: 'wishes', baseUrl, apiKey: 'none', authMode: 'bearer' }
  const added = await change<{ id: Id }>('POST', settingsPath.connections, connection)
  const { models } = await readSettings(request, 'settings')
  const talking = models.find(({ kind }) => kind === 'chat')
  const routes = { 'gpt-image-2': {}, [talking?.id ?? '']: { upstreamModelId: model } }
  for (const [id, route] of Object.entries(routes)) {
    const body = { enabled: true, routes: [{ connectionId: added.id, ...route }] }
    await change('PATCH', settingsPath.model(id), body)
  }
}

/** Opens a canvas with these cards. */
async function lay(cards: Card[], program: Program, services: Services, page: Page): Promise<Id[]> {
  const canvas = await createCanvas(program.request)
  const nodes: DataflowNode[] = []
  for (const [at, { text, pictures = [], top = 1, ...fields }] of cards.entries()) {
    const kind = text ? 'text-display' : 'image-display'
    const node = { ...newNode(kind, newId(), { x: at * 640, y: 0 }), ...fields, prompt: text }
    const assetIds: Id[] = []
    for (const [index, shows] of pictures.entries()) {
      const picture = await services.draw(`${letters[at]}${index + 1}`, shows)
      const content = await (await fetch(picture)).blob()
      const file = new File([content], '图片.png', { type: content.type })
      assetIds.push((await uploadAsset(program.request, canvas.id, file)).assetId)
    }
    const shown = { assetId: assetIds[top - 1], assetIds, activeIndex: top - 1, status: 'ready' }
    nodes.push(text ? node : { ...node, ...(shown as Partial<DataflowNode>) })
  }
  const state = { ...canvas.state, dataflow: { nodes, links: [] } }
  await saveCanvas(program.request, { ...canvas, state })
  await page.goto(`${program.origin}/playground/ai-edit?id=${canvas.id}`)
  await button(page, '发送给画布 AI').waitFor()
  return nodes.map(({ id }) => id)
}

async function select(page: Page, ids: Id[]): Promise<void> {
  await button(page, '适应全部对象').click()
  await page.waitForTimeout(500) // the view glides
  for (const [at, id] of ids.entries()) {
    const card = page.locator(`[data-id="${id}"]`)
    await card.click({ position: { x: 8, y: 8 }, modifiers: at > 0 ? ['Shift'] : [] })
  }
}

/** Waits until the assistant rests, however long its model thinks. */
const rested = (page: Page) => button(page, '发送给画布 AI').waitFor({ timeout: 0 })

const isOf = (picture: string, names: string) =>
  names.split('|').some(name => picture === name || picture.startsWith(`${name}.`))

function isMeant(got: string[], { wanted, fine = [] }: Wish): boolean {
  const isAllowed = (picture: string) => [...wanted, ...fine].some(name => isOf(picture, name))
  return got.every(isAllowed) && wanted.every(name => got.some(picture => isOf(picture, name)))
}

let right = 0

/** Says all wishes of a conversation, one after the other. */
async function converse(
  { cards, wishes }: Conversation,
  program: Program,
  services: Services,
  page: Page,
): Promise<void> {
  services.forget()
  const ids = await lay(cards, program, services, page)
  for (const [at, wish] of wishes.entries()) {
    const { says, select: names = [], turn = 0, wanted } = wish
    const selected = names.map(name => ids[letters.indexOf(name)])
    if (selected.length > 0) await select(page, selected)
    for (let left = turn; left > 0; left--) await page.keyboard.press('ArrowRight')

    services.begin(`r${at + 1}`)
    await page.getByRole('textbox', { name: '告诉 AI 要在画布上做什么' }).fill(says)
    await page.keyboard.press('Enter')
    await rested(page)
    const agree = button(page, /^(确认生成|执行计划)$/)
    if (await agree.count()) await agree.first().click()
    await rested(page)

    const { orders } = services
    if (orders.length > 0 && orders.every(got => isMeant(got, wish))) {
      right += 1
      continue
    }
    const got = orders.map(order => `[${order}]`).join(' and ')
    const answer = (await page.locator('.latest, .questions').allInnerTexts()).join(' ')
    const told = got || `nothing: ${answer.replace(/\s+/g, ' ')}`
    console.log(`“${says}” means [${wanted}], and the painter got ${told}`)
  }
}

const left = (conversations as Conversation[]).filter(({ wishes }) =>
  wishes.some(({ says }) => says.includes(part)),
)
const count = left.flatMap(({ wishes }) => wishes).length

/** Plays one conversation after the other in a program of its own. */
async function play(): Promise<void> {
  const program = await startProgram()
  const services = new Services(talker, await browser.newPage())
  try {
    await connect(program, await services.listen())
    for (let next = left.shift(); next; next = left.shift()) {
      const context = await browser.newContext(pageOptions)
      try {
        const page = await context.newPage()
        await page.goto(program.startAddress)
        await converse(next, program, services, page)
      } catch (error) {
        console.error(`“${next.wishes[0].says}” could not be played: ${error}`)
      }
      await context.close()
    }
  } finally {
    services.stop()
    await program.stop()
  }
}

// What the programs and the browser write goes, too, when this is interrupted.
const temporary = mkdtempSync(join(tmpdir(), 'wishes-'))
process.env.TMPDIR = temporary
process.on('exit', () => rmSync(temporary, { recursive: true, force: true, maxRetries: 9 }))

rmSync(folder, { recursive: true, force: true })
if ('folder' in talker) {
  mkdirSync(folder, { recursive: true })
  console.log(`Each ${folder}/N-question.json waits for the model's words in N-answer.json.`)
}
const browser = await launchChromium()
await Promise.all(Array.from({ length: atOnce }, play)).finally(() => browser.close())
console.log(`${right} of ${count} wishes brought the painter what was meant.`)
