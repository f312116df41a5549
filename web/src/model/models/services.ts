import type { Id } from '../types'
import type { ModelCatalogView, ServiceKind } from './catalog'

/** The model that speaks or answers: the wanted one while it is offered, else the default. */
export function serviceModelId(
  { assistantModels, modelDefaults }: ModelCatalogView,
  kind: ServiceKind,
  wanted?: Id,
): Id | undefined {
  const offered = assistantModels[kind]
  const listed = [wanted, modelDefaults[kind]].find(id => id && offered?.modelIds.includes(id))
  return listed ?? offered?.defaultModelId
}
