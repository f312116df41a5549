import type {
  ApiConnection,
  ModelRoute,
  ServiceModel,
  ServiceSeries,
  SettingsView,
} from '../../api/settings'
import { gatewayOf, misfitOf, providersOf, relayGateway, withoutScheme } from './gateways'

export const maxRoutes = 20

export const routesOf = (view: SettingsView, modelId: string): ModelRoute[] =>
  view.routes[modelId] ?? []

export const connectionName = (view: SettingsView, id: string): string | undefined =>
  view.connections.find(connection => connection.id === id)?.name

/** What to send so that a model has these routes. A model without any cannot stay on. */
export const routesChange = (model: ServiceModel, routes: ModelRoute[]): object =>
  routes.length === 0 && model.enabled ? { routes, enabled: false } : { routes }

/** A connection that was taken off a model. Ticked again, it is what it was. */
export interface DroppedRoute {
  route: ModelRoute
  place: number
  /** The model went off with its last connection. */
  wasOn: boolean
}

export const withoutRoute = (routes: ModelRoute[], connectionId: string): ModelRoute[] =>
  routes.filter(route => route.connectionId !== connectionId)

export const withRoute = (
  routes: ModelRoute[],
  connectionId: string,
  dropped?: DroppedRoute,
): ModelRoute[] =>
  routes.toSpliced(dropped?.place ?? routes.length, 0, dropped?.route ?? { connectionId })

/** The routes with one field of one route set, or taken away by an empty text. */
export const withRouteField = (
  routes: ModelRoute[],
  connectionId: string,
  field: 'upstreamModelId' | 'protocol',
  value: string,
): ModelRoute[] =>
  routes.map(route => {
    if (route.connectionId !== connectionId) return route
    const { [field]: _, ...rest } = route
    const text = value.trim()
    return text ? { ...rest, [field]: text } : rest
  })

/** Which connections are told otherwise than the model itself says, for the user. */
export function toldOtherwise(
  view: SettingsView,
  model: ServiceModel,
  field: 'upstreamModelId' | 'protocol',
): string {
  const parts = routesOf(view, model.id).flatMap(({ connectionId, [field]: told = '' }) => {
    const name = connectionName(view, connectionId)
    if (!name || !told || told.toLowerCase() === model[field].toLowerCase()) return []
    const label = view.protocols[model.kind]?.find(({ id }) => id === told)?.label ?? told
    return `「${name}」单独使用 ${label}，`
  })
  return parts.length > 0 ? `${parts.join('')}可在“主用 / 备用 API”中修改` : ''
}

/** Puts the entry `id` where `targetId` stands. */
export function movedTo<T>(list: T[], idOf: (entry: T) => string, id: string, targetId: string) {
  const from = list.findIndex(entry => idOf(entry) === id)
  const to = list.findIndex(entry => idOf(entry) === targetId)
  if (from < 0 || to < 0) return list
  const moved = list.toSpliced(from, 1)
  moved.splice(to, 0, list[from])
  return moved
}

/** Why a connection cannot be chosen for a model, or an empty text. */
export function refusalOf(connection: ApiConnection, model: ServiceModel): string {
  if (!connection.enabled) return '已停用'
  if (!connection.hasApiKey) return '未填写密钥'
  return misfitOf(connection, model.kind, '协议不兼容')
}

/** Why the primary connection of a model will not work, or an empty text. */
export function issueOf(view: SettingsView, model: ServiceModel): string {
  const [primary] = routesOf(view, model.id)
  const connection = view.connections.find(({ id }) => id === primary?.connectionId)
  if (!connection) return ''
  if (!connection.enabled) return '主用 API 已停用'
  if (!connection.hasApiKey) return '主用 API 缺少 Key'
  return misfitOf(connection, model.kind, '鉴权方式不兼容')
}

const gatewayMark = 'gateway:'

/** The value by which a filter means every connection of a gateway. */
export const gatewayFilter = (gateway: string): string => gatewayMark + gateway

/** Tests connection ids against a filter: "all", a connection id, or a whole gateway. */
export function connectionTest(view: SettingsView, filter: string): (id: string) => boolean {
  if (filter === 'all') return () => true
  if (!filter.startsWith(gatewayMark)) return id => id === filter
  const gateway = filter.slice(gatewayMark.length)
  const members = new Set(
    view.connections.filter(({ baseUrl }) => gatewayOf(baseUrl) === gateway).map(({ id }) => id),
  )
  return id => members.has(id)
}

/** The series to list: some only show once they hold a model. */
export const shownSeries = ({ series, models }: SettingsView): ServiceSeries[] =>
  series.filter(
    ({ id, hideWhenEmpty }) => !hideWhenEmpty || models.some(model => model.series === id),
  )

/** The choices of a filter by connection; several keys of one gateway can be meant together. */
export function connectionChoices(view: SettingsView): { value: string; label: string }[] {
  const gateways = providersOf(view.connections)
    .filter(({ connections }) => connections.length > 1)
    .map(({ gateway }) => ({
      value: gatewayFilter(gateway),
      label: `${gateway === relayGateway ? 'SUXI' : withoutScheme(gateway)} · 全部密钥`,
    }))
  return [...gateways, ...view.connections.map(({ id, name }) => ({ value: id, label: name }))]
}
