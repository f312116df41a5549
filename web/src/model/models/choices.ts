import { indexOf } from '../flow/graph-index'
import { ownAssets } from '../flow/values'
import { markStale, updateNode } from '../graph/edit'
import { removeLinks } from '../graph/links'
import { defaultTitle, ownTitle, portsOf, shortLabel } from '../nodes/kinds'
import { dataText, withData } from '../nodes/node-data'
import { busyState } from '../nodes/run-state'
import type { Dataflow, DataflowNode, Id } from '../types'
import { capabilityProfile } from './capabilities'
import { type MediaKind, type ModelDefaults, type ModelEntry, mediaKindOf } from './catalog'
import { kindOfSeries, mediaOfKind, modelSeries, seriesOfKind } from './series'

const ofMedia = (models: readonly ModelEntry[], media: MediaKind) =>
  models.filter(model => mediaKindOf(model) === media)

/** The models from which a node without one takes its series. */
function eligibleModels(models: readonly ModelEntry[]): ModelEntry[] {
  const anyFeatured = models.some(model => model.canvasFeatured === true)
  return models.filter(
    model =>
      model.series &&
      modelSeries(model) &&
      (anyFeatured ? model.canvasFeatured === true : model.canvasFeatured !== false),
  )
}

/** The model series a node works with; undefined for nodes that make neither images nor videos. */
export function nodeSeries(
  node: DataflowNode,
  models: readonly ModelEntry[],
  defaultModelId?: Id,
): string | undefined {
  const media = mediaOfKind(node.kind)
  if (!media) return undefined
  const candidates = ofMedia(models, media)
  const own = candidates.find(({ id }) => id === node.modelId)
  const known = (own && modelSeries(own)) || dataText(node, 'modelSeries')
  if (known) return known

  const ofKind = seriesOfKind(node.kind)
  const isGeneric = node.kind === 'ai-video-minimax' || node.kind === 'ai-image-openai'
  if (!isGeneric || node.modelId) return ofKind
  const eligible = eligibleModels(candidates)
  const chosen =
    eligible.find(({ id }) => id === defaultModelId) ??
    eligible.find(model => modelSeries(model) === ofKind) ??
    eligible[0]
  return chosen ? modelSeries(chosen) : ofKind
}

/** The models a node offers: those of its series. Featured films are offered together, whatever their series. */
export function modelChoices(
  node: DataflowNode,
  models: readonly ModelEntry[],
  defaultModelId?: Id,
): ModelEntry[] {
  const media = mediaOfKind(node.kind)
  const series = nodeSeries(node, models, defaultModelId)
  if (!media || !series) return []
  const candidates = ofMedia(models, media)
  const ofSeries = candidates.filter(model => modelSeries(model) === series)
  if (media === 'image') {
    return ofSeries.filter(model => model.canvasFeatured !== false || model.id === node.modelId)
  }
  const isFeatured = (model: ModelEntry) => model.canvasFeatured === true && modelSeries(model)
  return ofSeries.every(isFeatured) ? candidates.filter(isFeatured) : ofSeries
}

const preferred = (choices: ModelEntry[], ...ids: (Id | undefined)[]): ModelEntry | undefined =>
  ids.map(wanted => choices.find(({ id }) => id === wanted)).find(Boolean) ?? choices[0]

/** What a node offers, and the model that it takes: its own, else one of the series that its card names. */
export function nodeModel(
  node: DataflowNode,
  models: readonly ModelEntry[],
  defaultModelId?: Id,
): { choices: ModelEntry[]; model?: ModelEntry } {
  const choices = modelChoices(node, models, defaultModelId)
  const series = nodeSeries(node, models, defaultModelId)
  const ofSeries = choices.filter(model => modelSeries(model) === series)
  return { choices, model: preferred(ofSeries, node.modelId, defaultModelId) }
}

export function nodeTitle(
  node: DataflowNode,
  models: readonly ModelEntry[],
  modelDefaults: ModelDefaults,
): string {
  const title = (node.title ?? '').trim()
  const standard = defaultTitle(node.kind)
  if (title && title !== standard) return title
  const media = mediaOfKind(node.kind)
  if (!media) return standard
  const { model } = nodeModel(node, models, modelDefaults[media])
  return model ? `${shortLabel(node.kind)} · ${model.label ?? model.id}` : shortLabel(node.kind)
}

/** Links that a node's ports no longer offer an end for. */
function lostLinks(graph: Dataflow, node: DataflowNode): Id[] {
  const ports = new Set(portsOf(node).map(({ id }) => id))
  return graph.links
    .filter(({ from, to }) =>
      [from, to].some(end => end.nodeId === node.id && !ports.has(end.portId)),
    )
    .map(({ id }) => id)
}

/** Gives a node another model series; a node with a request under way keeps its own. */
export function switchNodeSeries(
  graph: Dataflow,
  nodeId: Id,
  media: MediaKind,
  series: string,
  models: readonly ModelEntry[],
  defaultModelId?: Id,
): Dataflow {
  const node = indexOf(graph).nodes.get(nodeId)
  if (!node || mediaOfKind(node.kind) !== media) return graph
  if (node.status === 'running' || busyState(node, false) !== 'no') return graph
  if (nodeSeries(node, models, defaultModelId) === series) return graph

  const kind = kindOfSeries(media, series)
  const bare = withData(node, { modelSeries: series }, { kind, modelId: undefined })
  const { model } = nodeModel(bare, models, defaultModelId)
  const switched = withData(
    bare,
    {
      resolution: model?.defaultResolution ?? null,
      maskCapable: model ? capabilityProfile(model).nativeMask : false,
      ...(media === 'video' && { videoQuality: null, videoInputMode: null }),
    },
    {
      title: ownTitle(node) || defaultTitle(kind),
      modelId: model?.id,
      providerModelId: undefined,
      error: undefined,
      status: ownAssets(node).length > 0 ? 'stale' : 'idle',
    },
  )
  const changed = updateNode(graph, nodeId, () => switched)
  return markStale(removeLinks(changed, lostLinks(graph, switched)), nodeId)
}
