import type { ApiConnection, ServiceModel, SettingsView } from '../../api/settings'
import { isUsable, suitsKind } from './gateways'

export interface ModelMatch {
  model: ServiceModel
  /** The connections of the provider that offer it. */
  sources: ApiConnection[]
  /** The connection that the model uses first, when it has one. */
  boundTo?: string
}

export interface Matches {
  matched: ModelMatch[]
  /** What the provider offers and no model of the program stands for. */
  unmatched: string[]
}

/** Compares the lists of a provider's gateways, by connection id, with the models of the program. */
export function matchModels(
  { models, routes, connections }: SettingsView,
  ofProvider: ApiConnection[],
  lists: Record<string, string[]>,
): Matches {
  const offers = ofProvider
    .filter(connection => isUsable(connection) && lists[connection.id])
    .map(connection => ({ connection, offered: new Set(lists[connection.id]) }))
  const matched = models.flatMap((model): ModelMatch[] => {
    const sources = offers
      .filter(({ offered }) => offered.has(model.upstreamModelId))
      .map(({ connection }) => connection)
      .filter(connection => suitsKind(connection, model.kind))
    if (sources.length === 0) return []
    const primary = routes[model.id]?.[0]
    const boundTo =
      primary && (connections.find(({ id }) => id === primary.connectionId)?.name ?? '已移除')
    return [{ model, sources, boundTo }]
  })
  const known = new Set(models.map(({ upstreamModelId }) => upstreamModelId))
  const offered = new Set(offers.flatMap(offer => [...offer.offered]))
  return { matched, unmatched: [...offered].filter(id => !known.has(id)) }
}

/** The choice that needs no thinking: free built-in models that only one connection offers. */
export const suggestedSources = ({ matched }: Matches): Record<string, string> =>
  Object.fromEntries(
    matched
      .filter(({ model, sources, boundTo }) => model.builtin && sources.length === 1 && !boundTo)
      .map(({ model, sources }) => [model.id, sources[0].id]),
  )
