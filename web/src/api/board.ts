import type { BoardModel } from '../model/board/modules'
import type { EditRegion } from '../model/board/regions'
import type { Size } from '../model/geometry/box'
import type { Box, Id, Point } from '../model/types'
import { jsonBody, requestJson, requestLongJson } from './request'

/** Calls of the older board. Its pictures are told by the layer and the file that the page knows. */
export interface PictureRef {
  sourceItemId: Id
  sourceAssetId: Id
}

const addressOf = (canvasId: Id, part: string) =>
  `/api/ai-canvases/${encodeURIComponent(canvasId)}/${part}`

function post<T>(
  request: typeof fetch,
  canvasId: Id,
  part: string,
  body: object,
  failure: string,
): Promise<T> {
  return requestLongJson(request, addressOf(canvasId, part), jsonBody('POST', body), failure)
}

/** The models that edit pictures, with the protocol under one name. */
export async function readBoardModels(request: typeof fetch): Promise<BoardModel[]> {
  const answer = await requestJson<{ models?: BoardModel[] }>(
    request,
    '/api/ai-canvases/models',
    { cache: 'no-store' },
    '模型配置加载失败，请刷新后重试',
  )
  return (answer.models ?? []).map(model => ({
    ...model,
    protocol: model.protocol ?? model.providerProtocol,
  }))
}

export async function cropLayer(
  request: typeof fetch,
  canvasId: Id,
  picture: PictureRef & { rect: Box },
): Promise<Id> {
  const answer = await post<{ asset: { id: Id } }>(request, canvasId, 'crop', picture, '裁切失败')
  return answer.asset.id
}

/** Cuts out what is selected on a layer as it is stored. */
export async function extractLayer(
  request: typeof fetch,
  canvasId: Id,
  sourceItemId: Id,
): Promise<{ assetId: Id } & Size> {
  const { asset, width, height } = await post<{ asset: { id: Id } } & Size>(
    request,
    canvasId,
    'extract',
    { sourceItemId },
    '元素提取失败',
  )
  return { assetId: asset.id, width, height }
}

type Subject = PictureRef & {
  revision: number
  mode: 'add' | 'subtract'
  /** Gives a region of its own instead of changing the selection. */
  independent: boolean
} & (({ action: 'point' } & Point) | { action: 'box'; box: Box })

interface FoundSubject {
  region?: EditRegion
  selection?: Box | null
  rasterMaskAssetId?: Id | null
}

/** Finds the outline of what lies under a point or in a box. */
export const selectSubject = (
  request: typeof fetch,
  canvasId: Id,
  subject: Subject & { requestId: Id },
): Promise<FoundSubject> => post(request, canvasId, 'subjects', subject, '智能选区失败')

/** What a region shows, in a word. */
export async function describeRegion(
  request: typeof fetch,
  canvasId: Id,
  region: PictureRef & { requestId: Id; regionId: Id; revision: number },
): Promise<string> {
  const body = { action: 'describe', ...region }
  const failure = '内容名称暂未识别，可直接修改名称'
  return (await post<{ label: string }>(request, canvasId, 'subjects', body, failure)).label
}

/** The pictures that an edit has kept of what the model got and gave. */
export interface JobDiagnostics {
  sent: boolean
  returned: boolean
}

const diagnosticsPath = (canvasId: Id, requestId: Id) =>
  addressOf(canvasId, `jobs/${encodeURIComponent(requestId)}/diagnostics`)

export const readDiagnostics = (
  request: typeof fetch,
  canvasId: Id,
  requestId: Id,
  signal: AbortSignal,
): Promise<JobDiagnostics> =>
  requestJson(
    request,
    diagnosticsPath(canvasId, requestId),
    { cache: 'no-store', signal },
    '诊断状态读取失败',
  )

export const diagnosticUrl = (canvasId: Id, requestId: Id, kind: keyof JobDiagnostics): string =>
  `${diagnosticsPath(canvasId, requestId)}/${kind}`
