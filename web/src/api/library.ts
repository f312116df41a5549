import { mediaUrl } from '../host/media-url'
import { parseUrl } from '../host/url'
import { dataflowFault } from '../model/document/schema'
import type { BatchAction, BatchResult } from '../model/library/batch'
import type { SharedItem, WorkflowScope } from '../model/library/items'
import type { CanvasTemplate } from '../model/library/template'
import { checkedPrompt, promptTitle } from '../model/library/texts'
import type { Background, Dataflow, Id } from '../model/types'
import { jsonBody, requestLongJson } from './request'

export interface LibraryConfig {
  /** Empty while no library is connected. */
  sharedLibraryRoot: string
  authorName: string
}

export interface ListAnswer {
  items: SharedItem[]
  total: number
  /** Of all items, whatever the query asks for. */
  tags: string[]
  authors: string[]
}

/** Empty texts do not filter. */
export interface LibraryFilters {
  q: string
  category: '' | 'media' | 'prompt' | 'workflow'
  kind: '' | 'image' | 'video'
  scope: '' | WorkflowScope
  tag: string
  author: string
}

export interface LibraryQuery extends LibraryFilters {
  /** Those in "最近删除" in place of the others. */
  deleted: boolean
  offset: number
}

export const libraryPageSize = 24

export type Publication =
  | { kind: 'media'; canvasId: Id; assetId: Id; title: string }
  | { kind: 'prompt'; prompt: string; title: string; tags?: string[] }
  | {
      kind: 'template'
      canvasId: Id
      title: string
      tags: string[]
      graph: CanvasTemplate
      workflowScope: WorkflowScope
      background: Background
    }

const base = '/api/shared-library/'

/**
 * A call to the shared library: one with a body changes something and runs to its end, one without only reads and ends
 * when it is aborted.
 */
export function libraryRequest<T>(
  request: typeof fetch,
  path: string,
  body?: object,
  signal?: AbortSignal,
): Promise<T> {
  const method = path === 'config' ? 'PUT' : 'POST'
  const init: RequestInit = body ? jsonBody(method, body) : { cache: 'no-store', signal }
  return requestLongJson(request, base + path, init, '共享资源库暂时不可用', !body)
}

export function listLibraryItems(
  request: typeof fetch,
  { deleted, offset, ...filters }: LibraryQuery,
  signal: AbortSignal,
): Promise<ListAnswer> {
  const query = new URLSearchParams({ ...filters })
  if (deleted) query.set('deleted', '1')
  query.set('limit', String(libraryPageSize))
  query.set('offset', String(offset))
  return libraryRequest(request, `items?${query}`, undefined, signal)
}

export function batchLibraryItems(
  request: typeof fetch,
  action: BatchAction,
  items: readonly SharedItem[],
  tags: string[],
): Promise<{ results: BatchResult[] }> {
  const seen = items.map(({ id, updatedAt }) => ({ id, updatedAt }))
  return libraryRequest(request, 'items/batch', { action, items: seen, tags })
}

export async function publish(
  request: typeof fetch,
  publication: Publication,
): Promise<SharedItem> {
  const { item } = await libraryRequest<{ item: SharedItem }>(request, 'publish', publication)
  return item
}

/** Throws the message for the user, also for a text that cannot be shared. */
export async function publishPrompt(request: typeof fetch, text: string): Promise<SharedItem> {
  const prompt = checkedPrompt(text)
  return publish(request, { kind: 'prompt', prompt, title: promptTitle(prompt) })
}

export function publishMedia(
  request: typeof fetch,
  canvasId: Id,
  assetId: Id,
  isVideo: boolean,
): Promise<SharedItem> {
  const title = isVideo ? '视频' : '图片'
  return publish(request, { kind: 'media', canvasId, assetId, title })
}

/** What stops a foreign graph from reaching a canvas: one that breaks its rules cannot be drawn. */
export const unfitTemplate = '共享模板的节点或连线无效'

function checked<Graph>(graph: Graph): Graph {
  if (dataflowFault(graph)) throw new Error(unfitTemplate)
  return graph
}

/** A template as it lies in the library, with names of shared files in place of assets. */
export interface ReadTemplate {
  graph: Dataflow
  /** Models that are not at hand here. */
  missingModels: string[]
}

export async function readTemplate(
  request: typeof fetch,
  id: string,
  signal?: AbortSignal,
): Promise<ReadTemplate> {
  const path = `items/${id}/preview`
  const template = await libraryRequest<ReadTemplate>(request, path, undefined, signal)
  checked(JSON.parse(JSON.stringify(template.graph), (_, value) => assetIdOf(value) ?? value))
  return template
}

/** Makes a canvas of a template that holds one, and gives its id. */
export async function importAsCanvas(request: typeof fetch, id: string): Promise<Id> {
  await readTemplate(request, id)
  const body = { id, newCanvas: true }
  return (await libraryRequest<{ canvasId: Id }>(request, 'import', body)).canvasId
}

/** Copies the files of an item to a canvas, and gives what is to be put into its graph. */
export async function importIntoCanvas(
  request: typeof fetch,
  canvasId: Id,
  id: string,
): Promise<CanvasTemplate> {
  const body = { canvasId, id }
  return checked((await libraryRequest<{ graph: CanvasTemplate }>(request, 'import', body)).graph)
}

const fileName = /^([0-9a-f]{64})\.(png|jpg|webp|mp4|webm|mov|mp3|wav|ogg|m4a)$/

/** The name of a shared file in the form that canvases know; undefined for everything else. */
function assetIdOf(name: unknown): Id | undefined {
  const [, hash] = (typeof name === 'string' && fileName.exec(name)) || []
  return hash?.replace(/^(.{8})(.{4})(.{4})(.{4})(.{12}).*/, '$1-$2-$3-$4-$5')
}

/** Up to this width a picture is as sharp from the thumbnail that the library keeps. */
const thumbnailWidth = 512

/** The address of a shared file, ready for a media element; undefined for a name that no shared file has. */
export function sharedAssetUrl(name: string, { isSmall = false } = {}): string | undefined {
  const [, hash, extension] = fileName.exec(name) ?? []
  if (!hash) return undefined
  return mediaUrl(`${base}asset/${hash}?${isSmall ? 'thumb=1' : `ext=${extension}`}`)
}

/** The same for the cards of a template that is looked at. */
export function templateAssetUrl(
  name: string,
  { width = 0, cover = false }: { width?: number; cover?: boolean } = {},
): string {
  const isSmall = cover || (width > 0 && width <= thumbnailWidth)
  return sharedAssetUrl(name, { isSmall }) ?? ''
}

/** For canvases that are only looked at: it reads files of the library and refuses everything else. */
export function readOnlyRequest(request: typeof fetch): typeof fetch {
  return async (input, init) => {
    const { url, method } = input instanceof Request ? input : { url: input, method: 'GET' }
    const address = parseUrl(url, window.location.origin)
    const isFile =
      address?.origin === window.location.origin && address.pathname.startsWith(`${base}asset/`)
    const reads = ['GET', 'HEAD'].includes((init?.method ?? method).toUpperCase())
    return isFile && reads ? request(input, init) : Response.json({}, { status: 403 })
  }
}
