import { jsonBody, requestJson } from './request'

export interface HostedSession {
  /** Whether this build knows a gateway at all. */
  configured: boolean
  account: string | null
  /** The hosted account pays for the calls. */
  hosted: boolean
}

export type PaymentChannel = 'wechat' | 'alipay'

/** In points or in cents, as `unit` says. */
export interface WalletSummary {
  unit?: string
  availablePoints?: number
  frozenPoints?: number
  totalPoints?: number
  usedPoints?: number
  availableCents?: number
  frozenCents?: number
  topupCents?: number
  spentCents?: number
  channels?: PaymentChannel[]
}

export interface PointPack {
  sku: string
  name: string
  price: number | string
}

export interface LedgerEntry {
  id: string | number
  created: string | number
  request?: string
  kind: string
  model?: string | null
  amount: number
}

export interface LedgerPage {
  unit?: string
  entries: LedgerEntry[]
  hasMore?: boolean
  /** The gateway did not answer; this is what it said last. */
  cached?: boolean
}

export interface TopupOrder {
  orderId: string
  qrCodeUrl: string
  /** In milliseconds since 1970. */
  expiresAt: number
}

export interface OrderState {
  status: 'pending' | 'paid' | 'credited' | 'expired' | 'closed'
  totalPoints?: number
}

const base = '/api/desktop/billing/'
const fallback = '钱包暂不可用'

export function readBilling<T>(
  request: typeof fetch,
  path: string,
  signal?: AbortSignal,
): Promise<T> {
  return requestJson(request, base + path, { cache: 'no-store', signal }, fallback)
}

export function postBilling<T>(request: typeof fetch, path: string, body: object): Promise<T> {
  return requestJson(request, base + path, jsonBody('POST', body), fallback)
}
