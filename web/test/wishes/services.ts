import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { createServer, type IncomingMessage } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { arrayBuffer } from 'node:stream/consumers'
import { setTimeout as wait } from 'node:timers/promises'
import type { Page } from 'playwright-core'

/** Who answers as the language model: a service, or somebody who writes files into a folder. The program would store the key. */
export type Talker = { address: string; key: string } | { folder: string }

/** Far enough apart to be told from each other in a compressed picture. */
const levels = [20, 60, 100, 140, 180, 220]

/**
 * Plays a painter, and stands between the program and its language model. Every picture is plain, in a colour of its own: by that
 * one sees which ones the painter gets, and tells the model in words what they show.
 */
export class Services {
  /** By the number of their colour. */
  private pictures: { name: string; shows: string }[] = []
  private wish = ''
  /** Which pictures the painter got for this wish, order by order. */
  orders: string[][] = []

  private readonly server = createServer(async (request, response) => {
    const isForPainter = request.url?.includes('/images/')
    const answer = await (isForPainter ? this.paint(request) : this.talk(request)).catch(error => {
      const message = String(error.cause ?? error)
      return Response.json({ error: { message } }, { status: 502 })
    })
    const type = answer.headers.get('content-type') ?? 'application/json'
    response.writeHead(answer.status, { 'content-type': type })
    response.end(new Uint8Array(await answer.arrayBuffer()))
  })

  /** The page has nothing to show: it draws the pictures and looks at them. */
  constructor(
    private readonly talker: Talker,
    private readonly page: Page,
  ) {}

  /** Gives the address at which the program finds them. */
  async listen(): Promise<string> {
    await new Promise<void>(resolve => this.server.listen(0, '127.0.0.1', resolve))
    const { port } = this.server.address() as AddressInfo
    const path = 'address' in this.talker ? new URL(this.talker.address).pathname : ''
    return `http://127.0.0.1:${port}${path}`
  }

  stop(): void {
    this.server.close()
    this.server.closeAllConnections()
  }

  forget(): void {
    this.pictures = []
  }

  /** What is made from now on is called by this wish. */
  begin(wish: string): void {
    this.wish = wish
    this.orders = []
  }

  /** Gives a new picture as an address that holds all of it. */
  draw(name: string, shows: string): Promise<string> {
    const number = this.pictures.push({ name, shows }) - 1
    const colour = [1, 6, 36].map(step => levels[Math.floor(number / step) % levels.length])
    return this.page.evaluate(colour => {
      const canvas = Object.assign(document.createElement('canvas'), { width: 640, height: 480 })
      const context = canvas.getContext('2d') as CanvasRenderingContext2D
      context.fillStyle = `rgb(${colour})`
      context.fillRect(0, 0, canvas.width, canvas.height)
      return canvas.toDataURL()
    }, colour)
  }

  private async recognise(address: string): Promise<{ name: string; shows: string }> {
    const colour = await this.page.evaluate(async address => {
      const image = Object.assign(new Image(), { src: address })
      await image.decode()
      const canvas = Object.assign(document.createElement('canvas'), { width: 1, height: 1 })
      const context = canvas.getContext('2d') as CanvasRenderingContext2D
      context.drawImage(image, 0, 0, 1, 1)
      return [...context.getImageData(0, 0, 1, 1).data]
    }, address)
    const [red, green, blue] = colour.map(value => Math.round((value - levels[0]) / 40))
    const picture = this.pictures[red + 6 * green + 36 * blue]
    if (!picture) throw new Error(`nobody has drawn a picture in rgb(${colour})`)
    return picture
  }

  private async paint(request: IncomingMessage): Promise<Response> {
    const type = request.headers['content-type'] ?? ''
    const order = new Response(await arrayBuffer(request), { headers: { 'content-type': type } })
    const isForm = type.startsWith('multipart/')
    const fields = isForm ? [...(await order.formData())] : Object.entries(await order.json())
    const got: string[] = []
    for (const [, value] of fields) {
      if (!(value instanceof File)) continue
      const content = Buffer.from(await value.arrayBuffer()).toString('base64')
      got.push((await this.recognise(`data:${value.type};base64,${content}`)).name)
    }
    this.orders.push(got)

    const { n = 1, prompt } = Object.fromEntries(fields)
    const made = this.pictures.filter(({ name }) => name.startsWith(`${this.wish}.`)).length
    const data: { b64_json: string }[] = []
    for (let number = made + 1; number <= made + Number(n); number++) {
      const picture = await this.draw(`${this.wish}.${number}`, `由“${prompt}”生成的图片`)
      data.push({ b64_json: picture.slice(picture.indexOf(',') + 1) })
    }
    return Response.json({ created: 1, data })
  }

  private async talk(request: IncomingMessage): Promise<Response> {
    const order = await this.inWords(await new Response(await arrayBuffer(request)).json())
    if ('folder' in this.talker) return answerByHand(this.talker.folder, order)
    const { address, key } = this.talker
    return fetch(new URL(request.url ?? '', address), {
      method: 'POST',
      headers: { 'content-type': 'application/json', authorization: `Bearer ${key}` },
      body: JSON.stringify(order),
    })
  }

  /** The same order with words in place of its pictures, so that every model can read it. */
  private async inWords(part: unknown): Promise<unknown> {
    if (typeof part !== 'object' || part === null) return part
    if (Array.isArray(part)) return Promise.all(part.map(one => this.inWords(one)))
    const { type, image_url: picture } = part as {
      type?: string
      image_url?: string | { url: string }
    }
    if (picture) {
      const { shows } = await this.recognise(typeof picture === 'string' ? picture : picture.url)
      return { type: type === 'input_image' ? 'input_text' : 'text', text: `［图片：${shows}］` }
    }
    const entries = Object.entries(part).map(async ([key, value]) => [
      key,
      await this.inWords(value),
    ])
    return Object.fromEntries(await Promise.all(entries))
  }
}

let questions = 0

async function answerByHand(folder: string, question: unknown): Promise<Response> {
  questions += 1
  const path = join(folder, String(questions))
  writeFileSync(`${path}-question.json`, JSON.stringify(question, null, 1))
  while (!existsSync(`${path}-answer.json`)) await wait(200)
  await wait(200) // until all of it is written
  const text = readFileSync(`${path}-answer.json`, 'utf8')
  const message = { type: 'message', role: 'assistant', content: [{ type: 'output_text', text }] }
  return Response.json({ status: 'completed', output: [message] })
}
