import type { Id } from '../model/types'
import { requestJson } from './request'

export type CallStatus =
  'success' | 'partial' | 'failed' | 'running' | 'interrupted' | 'unknown' | 'pending-download'

export interface ImageStats {
  total: number
  pricedCalls: number
  /** Those of which nobody knows whether more was paid than what has arrived. */
  doubtfulCalls: number
  estimatedCostYuan: number | null
  modelCount: number
  /** Most used first. */
  models: { id: string; label: string; provider: string; count: number }[]
  /** Oldest first; one count for each of the models. */
  days: { date: string; counts: number[] }[]
  /** Newest first. */
  calls: ImageCall[]
  unreadable: number
}

export interface ImageCall {
  id: Id
  startedAt: string
  model: string
  mode: string
  size: string
  status: CallStatus
  estimatedCostYuan: number | null
}

export interface TokenCounts {
  inputTokens: number
  outputTokens: number
  totalTokens: number
  cachedInputTokens: number
}

export interface TokenStats {
  total: TokenCounts
  totalRequests: number
  /** From 0 to 1. */
  cachedInputRate: number
  days: (TokenCounts & { date: string })[]
  models: (TokenCounts & { id: string; label: string; requests: number })[]
  calls: TokenCall[]
  unreadable: number
}

export interface TokenCall extends TokenCounts {
  id: Id
  startedAt: string
  modelName: string
  modelId: string
}

/** In points or in cents, as `unit` says. */
export interface BillingStats {
  unit?: string
  totalPoints?: number
  usedPoints?: number
  availablePoints?: number
  frozenPoints?: number
  topupCents?: number
  spentCents?: number
  availableCents?: number
  frozenCents?: number
  reconciled?: boolean
  /** What was spent, less refunds, by day and by model. */
  days: Record<string, number>
  models: Record<string, number>
}

export interface StatsViews {
  images: ImageStats
  tokens: TokenStats
  billing: BillingStats
}

export function readStats<View extends keyof StatsViews>(
  request: typeof fetch,
  view: View,
  days: number,
  signal: AbortSignal,
): Promise<StatsViews[View]> {
  const address = `/api/desktop/stats?view=${view}&days=${days}`
  return requestJson(request, address, { cache: 'no-store', signal }, '暂时无法读取调用统计')
}
