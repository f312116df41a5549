import type { ApiConnection, AuthMode } from '../../api/settings'
import { isGatewayAddress, presetOf, shareKeys } from './gateways'

/** A connection while it is typed. */
export interface ConnectionDraft {
  name: string
  baseUrl: string
  apiKey: string
  authMode: AuthMode
  authHeaderName: string
  authHeaderPrefix: string
  /** In MB, as typed. */
  threshold: string
  enabled: boolean
}

export const emptyDraft: ConnectionDraft = {
  name: '',
  baseUrl: '',
  apiKey: '',
  authMode: 'bearer',
  authHeaderName: '',
  authHeaderPrefix: '',
  threshold: '',
  enabled: true,
}

export const draftOf = (connection: ApiConnection): ConnectionDraft => ({
  name: connection.name,
  baseUrl: connection.baseUrl,
  apiKey: '',
  authMode: connection.authMode,
  authHeaderName: connection.authHeaderName ?? '',
  authHeaderPrefix: connection.authHeaderPrefix ?? '',
  threshold: megabytes(connection.maxImageBytes),
  enabled: connection.enabled,
})

const megabyte = 1048576

/** For showing: at most two decimals, empty without a value. */
export const megabytes = (bytes?: number | null): string =>
  bytes ? String(Number((bytes / megabyte).toFixed(2))) : ''

/** Null for an empty field, undefined for a wrong one. */
export function readThreshold(text: string): number | null | undefined {
  if (!text.trim()) return null
  const size = Number(text)
  return size >= 0.25 && size <= 100 ? Math.round(size * megabyte) : undefined
}

/** What is left of the typed key at another address: it stays at its gateway. */
export const keyAt = (baseUrl: string, draft: ConnectionDraft): string =>
  shareKeys(baseUrl, draft.baseUrl) ? draft.apiKey : ''

/** The draft of a new connection with another address: the name follows the provider. */
export function withAddress(draft: ConnectionDraft, baseUrl: string): ConnectionDraft {
  const named = draft.name && draft.name !== presetOf(draft.baseUrl)?.name
  return {
    ...draft,
    baseUrl,
    name: named ? draft.name : (presetOf(baseUrl)?.name ?? ''),
    apiKey: keyAt(baseUrl, draft),
  }
}

/** True when the typed address belongs to another gateway than the stored key. */
export const leavesKeyBehind = (draft: ConnectionDraft, stored: ApiConnection): boolean =>
  stored.hasApiKey && !shareKeys(draft.baseUrl, stored.baseUrl)

/** What is wrong with the draft, or null. `stored` is the connection being edited. */
export function faultOf(draft: ConnectionDraft, stored?: ApiConnection): string | null {
  if (!draft.name.trim()) return '请填写 API 连接名称'
  if (!isGatewayAddress(draft.baseUrl)) return '请填写有效的 http:// 或 https:// 接口地址'
  const typed = draft.apiKey.trim() !== ''
  if (!stored && !typed) return '请填写 API 密钥'
  if (stored && !typed && leavesKeyBehind(draft, stored)) {
    return '网关已更换，请填写新网关的密钥'
  }
  if (!keepsThreshold(draft, stored) && readThreshold(draft.threshold) === undefined) {
    return '单图压缩阈值须在 0.25～100 MB 之间，或留空恢复自动'
  }
  return null
}

/** The field shows a stored size rounded; left as it is, the exact one stays. */
const keepsThreshold = (draft: ConnectionDraft, stored?: ApiConnection) =>
  stored !== undefined && draft.threshold === megabytes(stored.maxImageBytes)

/** What is sent for a draft without faults. The key is left out unless one was typed. */
export function bodyOf(draft: ConnectionDraft, stored?: ApiConnection): object {
  const { name, baseUrl, apiKey, authMode, authHeaderName, authHeaderPrefix, enabled } = draft
  return {
    name: name.trim(),
    baseUrl: baseUrl.trim(),
    ...(apiKey.trim() && { apiKey: apiKey.trim() }),
    authMode,
    ...(authMode === 'custom-header' && {
      authHeaderName: authHeaderName.trim(),
      authHeaderPrefix: authHeaderPrefix.trim(),
    }),
    ...(!keepsThreshold(draft, stored) && { maxImageBytes: readThreshold(draft.threshold) }),
    enabled,
  }
}
