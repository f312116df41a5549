import { indexOf } from '../flow/graph-index'
import { portValue } from '../flow/values'
import { maxInputImages } from '../models/capabilities'
import { type ModelEntry, mediaKindOf } from '../models/catalog'
import { mediaOfKind } from '../models/series'
import { isSpecialEditModel, nextSmaller } from '../models/traits'
import { isImageKind, isVideoKind } from '../nodes/kinds'
import type { Dataflow, DataflowNode, Id, NodeKind } from '../types'
import {
  chooseOffered,
  findOffered,
  hasResolution,
  type OfferedModel,
  type OfferedModels,
  offeredModels,
} from './offered-models'
import { pictureInputs } from './references'
import type { WorkflowLink, WorkflowNode, WorkflowReply } from './reply'

/** The kinds of cards that a plan may run. */
export const mayRun = (kind: NodeKind): boolean =>
  isImageKind(kind) || isVideoKind(kind) || kind === 'ai-tts'

const bare = (text: string) => text.replace(/\s/g, '').toLowerCase()

/** The id of the model that is meant: models are also called by their label. */
function meantModel(
  { models, modelDefaults }: OfferedModels,
  kind: NodeKind,
  named: string,
): string | undefined {
  const media = mediaOfKind(kind)
  if (!media) return named === modelDefaults.speech ? named : undefined
  if (findOffered(models, media, named)) return named
  return models.find(
    ({ id, label }) =>
      (bare(id) === bare(named) || bare(label ?? '') === bare(named)) &&
      findOffered(models, media, id),
  )?.id
}

/** The one that is meant, else the next smaller one: “2K” for “4K”, “5s” for “8s”. */
function meantResolution(model: ModelEntry, wanted: string): string | undefined {
  if (hasResolution(model, wanted)) return wanted
  const { resolutions = [] } = model
  return resolutions.find(name => bare(name) === bare(wanted)) ?? nextSmaller(model, wanted)
}

type Fits = (model: ModelEntry) => boolean

/**
 * A model for a new card in place of one that does not take what is wired to it: the default, else the first one that is not
 * for a single kind of edit.
 */
function otherModel(
  { models, modelDefaults }: OfferedModels,
  kind: NodeKind,
  fits: Fits,
): OfferedModel | undefined {
  const media = mediaOfKind(kind)
  const fitting = media
    ? offeredModels(models, media).filter(({ model }) => fits(model) && !isSpecialEditModel(model))
    : []
  return fitting.find(({ model }) => media && model.id === modelDefaults[media]) ?? fitting[0]
}

/** What is not offered falls away: a new card then takes the default, a present one keeps its own. */
function fitNode(
  entry: WorkflowNode,
  present: DataflowNode | undefined,
  offered: OfferedModels,
  fits: Fits,
): { entry: WorkflowNode; isOther: boolean } {
  const { kind } = entry
  if (!mayRun(kind)) return { entry, isOther: false }
  const named = entry.modelId
  const modelId =
    named === undefined || named === present?.modelId ? named : meantModel(offered, kind, named)
  const model = chooseOffered(offered, kind, modelId ?? present?.modelId, present)?.model
  const other = present || !model || fits(model) ? undefined : otherModel(offered, kind, fits)
  if (other) {
    const changed = { ...entry, kind: other.kind, modelId: other.model.id }
    return { ...fitNode(changed, present, offered, fits), isOther: true }
  }
  const wanted = entry.resolution
  const resolution = wanted && model ? meantResolution(model, wanted) : wanted
  const isOther = (named && !modelId) || bare(wanted ?? '') !== bare(resolution ?? '')
  return { entry: { ...entry, modelId, resolution }, isOther: Boolean(isOther) }
}

/**
 * Brings the models and resolutions of a reply to those that are offered, and its runs to cards that can run. Models that
 * the user has chosen stay.
 */
export function fitReply(
  reply: WorkflowReply,
  graph: Dataflow,
  offered: OfferedModels,
  chosenIds: readonly (Id | undefined)[] = [],
): WorkflowReply {
  const present = indexOf(graph).nodes
  const fitted = reply.nodes.map(entry => {
    const isPicture = ({ to }: WorkflowLink) =>
      to.nodeId === entry.id && pictureInputs.includes(to.portId)
    // References may be all that a card shows.
    const brought = ({ from, to }: WorkflowLink) =>
      (to.portId === 'reference' && portValue(graph, from.nodeId, from.portId).assetIds.length) || 1
    const count = reply.links.filter(isPicture).reduce((sum, link) => sum + brought(link), 0)
    const fits = (model: ModelEntry) => {
      const { least = 0, most = 2 } = model.pictures ?? {}
      const limit = mediaKindOf(model) === 'image' ? maxInputImages(model) : most
      const isTaken = !model.refusal && count >= least && count <= limit
      return chosenIds.includes(model.id) || isTaken
    }
    return fitNode(entry, present.get(entry.id), offered, fits)
  })
  const nodes = fitted.map(({ entry }) => entry)
  const run = reply.run.filter(id => {
    const kind = nodes.find(entry => entry.id === id)?.kind ?? present.get(id)?.kind
    return kind && mayRun(kind)
  })
  const adjusted = reply.adjusted || fitted.some(({ isOther }) => isOther)
  return { ...reply, nodes, run, ...(adjusted && { adjusted }) }
}
