import type { IncomingMessage, ServerResponse } from 'node:http'
import type { Plugin } from 'vite'

interface Asset {
  body: Buffer
  mimeType: string
  width?: number
  height?: number
}

type Canvas = Record<string, unknown> & { id: string; revision: number; state: object }

/** The server's part in tests of the canvas: it keeps canvases and their files in memory. */
export class PlayedApi {
  readonly canvases = new Map<string, Canvas>()
  readonly assets = new Map<string, Asset>()
  /** What came in, as "PATCH /api/ai-canvases/1". */
  readonly calls: string[] = []
  private made = 0

  /** Ids look like the server's, and say in which order they were made. */
  newId(): string {
    this.made += 1
    return `00000000-0000-4000-8000-${String(this.made).padStart(12, '0')}`
  }

  addCanvas(state: object = {}, title = '未命名画布'): string {
    const id = this.newId()
    const now = new Date().toISOString()
    const view = { x: 0, y: 0, scale: 1 }
    const full = { items: [], selectedId: null, view, ...state }
    const stamps = { createdAt: now, updatedAt: now }
    this.canvases.set(id, { id, title, revision: 1, projectId: null, ...stamps, state: full })
    return id
  }

  addAsset(asset: Asset): string {
    const id = this.newId()
    this.assets.set(id, asset)
    return id
  }

  plugin(): Plugin {
    return {
      name: 'played-api',
      configureServer: server => {
        server.middlewares.use((request, response, next) => {
          if (!request.url?.startsWith('/api/')) return next()
          this.answer(request, response).catch(next)
        })
      },
    }
  }

  private async answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { pathname } = new URL(request.url ?? '', 'http://played')
    const body = await readBody(request)
    this.calls.push(`${request.method} ${pathname}`)
    const json = (value: unknown, status = 200) => {
      response.writeHead(status, { 'content-type': 'application/json' })
      response.end(JSON.stringify(value))
    }
    const [, id, part, assetId] =
      pathname.match(/^\/api\/ai-canvases\/([^/]+)(?:\/(assets)(?:\/([^/]+))?)?$/) ?? []
    const canvas = this.canvases.get(id)
    if (assetId) {
      const asset = this.assets.get(assetId)
      if (!asset) return json({ error: '素材不存在' }, 404)
      response.writeHead(200, { 'content-type': asset.mimeType, 'cache-control': 'max-age=60' })
      response.end(asset.body)
    } else if (part) {
      this.takeUpload(request, body, json)
    } else if (pathname === '/api/ai-canvases') {
      if (request.method === 'POST') json({ canvas: this.canvases.get(this.addCanvas()) })
      else json({ canvases: [...this.canvases.values()] })
    } else if (!canvas) {
      json({ error: '画布不存在' }, 404)
    } else if (request.method === 'PATCH') {
      const { revision, state, title } = JSON.parse(body.toString())
      if (revision !== canvas.revision) return json({ error: '画布已更新', canvas }, 409)
      const now = {
        revision: revision + 1,
        state: state ?? canvas.state,
        title: title ?? canvas.title,
      }
      Object.assign(canvas, now)
      json({ canvas })
    } else {
      json({ canvas, editable: true })
    }
  }

  private takeUpload(
    request: IncomingMessage,
    body: Buffer,
    json: (value: unknown, status?: number) => void,
  ): void {
    const { mimeType, content } = onlyFile(request, body)
    if (!/^(image|video|audio|text)\//.test(mimeType)) {
      json({ error: '支持图像、音视频、PDF 和文本文件' }, 400)
      return
    }
    const size = mimeType === 'image/png' ? pngSize(content) : {}
    const id = this.addAsset({ body: content, mimeType, ...size })
    const text = mimeType.startsWith('text/') ? content.toString() : undefined
    json({ asset: { id, mimeType }, ...size, text })
  }
}

async function readBody(request: IncomingMessage): Promise<Buffer> {
  const parts: Buffer[] = []
  for await (const part of request) parts.push(part)
  return Buffer.concat(parts)
}

function onlyFile(request: IncomingMessage, body: Buffer): { mimeType: string; content: Buffer } {
  const boundary = request.headers['content-type']?.split('boundary=')[1] ?? ''
  const start = body.indexOf('\r\n\r\n') + 4
  const end = body.indexOf(`\r\n--${boundary}`, start)
  const [, mimeType = ''] = body.toString('latin1', 0, start).match(/content-type: (\S+)/i) ?? []
  return { mimeType, content: body.subarray(start, end) }
}

const pngSize = (png: Buffer) => ({ width: png.readUInt32BE(16), height: png.readUInt32BE(20) })
