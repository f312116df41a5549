import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, beforeEach, expect } from 'vitest'
import { uploadAsset } from '../../src/api/assets'
import { createCanvas, readCanvas, saveCanvas } from '../../src/api/canvases'
import type { Dataflow, Id } from '../../src/model/types'
import { openPage } from './chromium'
import { type Program, startProgram } from './program'

/** An empty canvas of the built program, beside played AI services; a new one for each test. */
export interface StoredCanvas {
  program: Program
  page: Page & { problems: string[] }
  canvasId: Id
  /** How many generations the page has ordered. */
  orders: number
}

export function storeCanvases(): StoredCanvas {
  const now = {} as StoredCanvas
  beforeAll(async () => {
    now.program = await startProgram({ withServices: true })
  })
  afterAll(() => now.program.stop())
  beforeEach(async () => {
    now.page = await openPage()
    now.orders = 0
    now.page.on('request', request => {
      if (new URL(request.url()).pathname === '/api/generate') now.orders += 1
    })
    await now.page.goto(now.program.startAddress)
    now.canvasId = (await createCanvas(now.program.request)).id
  })
  return now
}

/** The id of a node, link or group in a graph that a test writes down. */
export const numbered = (digit: number): Id =>
  `${String(digit).repeat(8)}-0000-4000-8000-000000000000`

/** Uploads one of `test/pictures`. */
export async function addPicture({ program, canvasId }: StoredCanvas, name: string): Promise<Id> {
  const content = readFileSync(join(import.meta.dirname, `../pictures/${name}.jpg`))
  const file = new File([content], `${name}.jpg`, { type: 'image/jpeg' })
  return (await uploadAsset(program.request, canvasId, file)).assetId
}

/** Stores a graph and shows it. */
export async function openGraph(stored: StoredCanvas, dataflow: Dataflow): Promise<void> {
  const { program, page, canvasId } = stored
  const { canvas } = await readCanvas(program.request, canvasId)
  await saveCanvas(program.request, { ...canvas, state: { ...canvas.state, dataflow } })
  await page.goto(`${program.origin}/playground/ai-edit?id=${canvasId}`)
  await page.locator('.face').first().waitFor()
}

export async function readGraph({ program, canvasId }: StoredCanvas): Promise<Dataflow> {
  const { canvas } = await readCanvas(program.request, canvasId)
  return canvas.state.dataflow as Dataflow
}

/** Waits until the stored graph is as wished, and gives what `read` finds in it. */
export async function waitForGraph<T>(
  stored: StoredCanvas,
  read: (graph: Dataflow) => T | undefined | false,
): Promise<T> {
  let found: T | undefined | false
  const look = async () => {
    found = read(await readGraph(stored))
    return Boolean(found)
  }
  await expect.poll(look, { timeout: 40_000 }).toBe(true)
  return found as T
}

/** The colours of a picture at these places, in shares of its sides, as red, green, blue and alpha. */
export const coloursOf = ({ page, canvasId }: StoredCanvas, assetId: Id, places: number[][]) =>
  page.evaluate(
    async ([address, points]) => {
      const image = new Image()
      image.src = address
      await image.decode()
      const { naturalWidth: width, naturalHeight: height } = image
      const canvas = document.createElement('canvas')
      Object.assign(canvas, { width, height })
      const context = canvas.getContext('2d') as CanvasRenderingContext2D
      context.drawImage(image, 0, 0)
      return points.map(([x, y]) => [...context.getImageData(x * width, y * height, 1, 1).data])
    },
    [`/api/ai-canvases/${canvasId}/assets/${assetId}`, places] as const,
  )

/** Draws on the picture of a room, from one place to another in shares of its sides. */
export async function draw({ page }: StoredCanvas, from: number[], to: number[]): Promise<void> {
  const box = await page.locator('.picture-surface img').first().boundingBox()
  if (!box) throw new Error('no picture')
  const place = ([x, y]: number[]) => [box.x + x * box.width, box.y + y * box.height] as const
  await page.mouse.move(...place(from))
  await page.mouse.down()
  await page.mouse.move(...place(to), { steps: 5 })
  await page.mouse.up()
}
