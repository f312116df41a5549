import { jsonBody, requestJson } from './request'

export type ServiceKind = 'image' | 'video' | 'audio' | 'chat'

export type AuthMode =
  | 'bearer'
  | 'x-goog-api-key'
  | 'bearer-and-x-goog-api-key'
  | 'api-key'
  | 'x-api-key'
  | 'custom-header'

/** A gateway with one key, as the server shows it: the key itself never comes back. */
export interface ApiConnection {
  id: string
  name: string
  baseUrl: string
  enabled: boolean
  hasApiKey: boolean
  apiKeyPreview: string
  /** There is a key, which only another computer or user can open. */
  isKeyLocked?: boolean
  authMode: AuthMode
  authHeaderName?: string | null
  authHeaderPrefix?: string | null
  /** Null: the program decides. */
  maxImageBytes?: number | null
  boundModelCount: number
}

export type Prices = Record<string, number>

/** May hold more fields than these; they must survive every change. */
export interface ModelRoute {
  connectionId: string
  upstreamModelId?: string
  protocol?: string
  imagePricesYuan?: Prices | null
}

export interface ServiceModel {
  id: string
  kind: ServiceKind
  series: string
  label: string
  upstreamModelId: string
  protocol: string
  builtin?: boolean
  enabled: boolean
  resolutions: string[]
  description?: string
  /** Of sound and chat models: which service they serve. */
  extra?: { serviceKind?: string }
}

export interface ServiceSeries {
  id: string
  kind: ServiceKind
  label: string
  defaultProtocol: string
  hideWhenEmpty?: boolean
}

export interface Protocol {
  id: string
  label: string
}

export interface SettingsView {
  connections: ApiConnection[]
  models: ServiceModel[]
  /** By model id; the first route is the primary one. */
  routes: Record<string, ModelRoute[]>
  series: ServiceSeries[]
  protocols: Partial<Record<ServiceKind, Protocol[]>>
}

const base = '/api/admin/v2'

/** Paths of the calls that change the settings. */
export const settingsPath = {
  connections: '/connections',
  connectionOrder: '/connections/order',
  connection: (id: string) => `/connections/${encodeURIComponent(id)}`,
  models: '/models',
  model: (id: string) => `/models/${encodeURIComponent(id)}`,
  saveModels: '/models/batch-save',
  bind: '/models/batch-bind',
  prices: '/models/batch-prices',
  relayKeys: '/providers/suxi',
}

export function readSettings(request: typeof fetch, fallback: string): Promise<SettingsView> {
  return requestJson(request, `${base}/settings`, { cache: 'no-store' }, fallback)
}

/** Sends one change. The answer holds the new settings unless the server left them out. */
export function changeSettings<T>(
  request: typeof fetch,
  method: 'POST' | 'PATCH' | 'PUT' | 'DELETE',
  path: string,
  body: unknown,
  fallback: string,
): Promise<T & { settings?: SettingsView }> {
  const init = body === undefined ? { method } : jsonBody(method, body)
  return requestJson(request, base + path, init, fallback)
}

export interface GatewayModels {
  models: string[]
  /** The video series of those upstream ids that the server recognised. */
  videoSeries: Record<string, string>
}

/** The address or the key of a connection is at fault, and no model can be added over it. */
export class ConnectionError extends Error {}

interface Verdict {
  ok?: boolean
  /** It may be in order nevertheless. */
  warning?: boolean
  status?: number
  message?: string
}

/** Asks the gateway of a connection what it offers. Throws a ConnectionError where the connection is the reason for a refusal. */
export async function readGatewayModels(
  request: typeof fetch,
  connectionId: string,
): Promise<GatewayModels> {
  const ask = <T>(what: 'models' | 'test') =>
    requestJson<T>(
      request,
      `${base}${settingsPath.connection(connectionId)}/${what}`,
      { method: 'POST' },
      '无法读取模型目录',
    )
  try {
    const answer = await ask<{ models?: unknown; videoSeries?: Record<string, string> }>('models')
    const listed = Array.isArray(answer.models) ? answer.models : []
    const models = listed.filter((id): id is string => typeof id === 'string')
    return { models, videoSeries: answer.videoSeries ?? {} }
  } catch (error) {
    const unknown: Verdict = { ok: true }
    const { ok, warning, status, message } = await ask<Verdict>('test').catch(() => unknown)
    if (status === 401 || status === 403) {
      throw new ConnectionError(`API 密钥有误或没有权限（HTTP ${status}），请核对后重新填写`)
    }
    // These two only say that there is no list.
    const isUsable = ok && (!warning || status === 405 || status === 429)
    throw isUsable || !message ? error : new ConnectionError(message)
  }
}

const transferPath = '/api/admin/config-transfer'

/** Everything in one file, the keys included. */
export async function exportSettings(request: typeof fetch) {
  const answer = await requestJson<{ leftOut: string[] }>(
    request,
    transferPath,
    { cache: 'no-store' },
    '导出配置失败，请重试',
  )
  const { leftOut, ...file } = answer
  return { file, leftOut }
}

export interface ImportCounts {
  connections: number
  models: number
  services: number
  needsApiKeys: number
}

export function importSettings(request: typeof fetch, file: unknown): Promise<ImportCounts> {
  const fallback = '导入配置失败，原配置已保留'
  return requestJson(request, transferPath, jsonBody('POST', file), fallback)
}
