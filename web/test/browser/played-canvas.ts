import type { Page, Request } from 'playwright-core'
import type { CanvasDocument, Dataflow } from '../../src/model/types'

export interface Call {
  method: string
  path: string
  request: Request
}

interface PlayedFile {
  body: Buffer
  contentType: string
}

/** The API of a canvas with the id `c`, played so that every answer comes when a test wants it. */
export interface PlayedCanvas {
  /** As it was saved last. */
  canvas: CanvasDocument
  graph: Dataflow
  /** By asset id. New ones are called `new` with their number; any other id is a small picture. */
  files: Map<string, PlayedFile>
  /** The status of the next saves; 200 when empty. */
  refusals: number[]
  /** How many canvases were made. */
  created: number
}

export const smallPicture: PlayedFile = {
  body: Buffer.from(
    'iVBORw0KGgoAAAANSUhEUgAAAAIAAAABCAIAAAB7QOjdAAAADElEQVR4nGP4z8AAAAMBAQDJ/pLvAAAAAElFTkSuQmCC',
    'base64',
  ),
  contentType: 'image/png',
}

/** Films are asked for in parts; without them no other time can be sought. */
function partOf({ body, contentType }: PlayedFile, range?: string) {
  if (!range) return { body, contentType }
  const start = Number(/\d+/.exec(range))
  const headers = { 'content-range': `bytes ${start}-${body.length - 1}/${body.length}` }
  return { status: 206, body: body.subarray(start), contentType, headers }
}

/** The file in a form: what follows its own head. */
function pngIn(form: Buffer | null): Buffer {
  return form?.subarray(form.indexOf('\x89PNG', 0, 'latin1')) ?? Buffer.alloc(24)
}

/** Plays the API for a page. `answer` comes first; calls that it leaves out are answered here. */
export async function playCanvas(
  page: Page,
  answer: (call: Call) => object | Promise<object> | undefined = () => undefined,
): Promise<PlayedCanvas> {
  const state = { items: [], selectedId: null, view: { x: 0, y: 0, scale: 1 } }
  const played: PlayedCanvas = {
    canvas: { id: 'c', title: '茶', revision: 1, state } as unknown as CanvasDocument,
    get graph() {
      return this.canvas.state.dataflow ?? { nodes: [], links: [] }
    },
    set graph(dataflow) {
      this.canvas = { ...this.canvas, state: { ...this.canvas.state, dataflow } }
    },
    files: new Map(),
    refusals: [],
    created: 0,
  }

  const json = ({ method, path, request }: Call): object => {
    const { files } = played
    if (method === 'POST' && path.endsWith('/assets')) {
      const id = `new${files.size}`
      const body = pngIn(request.postDataBuffer())
      files.set(id, { body, contentType: 'image/png' })
      const size = { width: body.readUInt32BE(16), height: body.readUInt32BE(20) }
      return { asset: { id, mimeType: 'image/png' }, ...size }
    }
    if (method === 'POST' && path === '/api/ai-canvases') played.created += 1
    if (method === 'PATCH') {
      const revision = played.canvas.revision + 1
      played.canvas = { ...played.canvas, revision, state: request.postDataJSON().state }
    }
    // A canvas can be large: only calls that are about one get it.
    const { canvas } = played
    if (method === 'GET' && path === '/api/ai-canvases') {
      return { canvases: [canvas], unreadable: [] }
    }
    const isAboutCanvas = method !== 'GET' || /^\/api\/ai-canvases\/[^/]+$/.test(path)
    return { ...(isAboutCanvas && { canvas, editable: true }), models: [], series: [] }
  }

  await page.route(
    url => url.pathname.startsWith('/api/'),
    async route => {
      const request = route.request()
      const call = { method: request.method(), path: new URL(request.url()).pathname, request }
      const asset = /\/assets\/(.+)$/.exec(call.path)?.[1]
      if (asset) {
        const file = played.files.get(asset) ?? smallPicture
        return route.fulfill(partOf(file, request.headers().range))
      }
      const status = call.method === 'PATCH' ? (played.refusals.shift() ?? 200) : 200
      if (status !== 200) return route.fulfill({ status, json: { canvas: played.canvas } })
      const answered = await answer(call)
      return route.fulfill({ json: answered ?? json(call) })
    },
  )
  return played
}
