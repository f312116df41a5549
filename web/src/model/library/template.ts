import { indexOf } from '../flow/graph-index'
import { selectedGroups } from '../flow/selection'
import {
  activeIndexIn,
  followsInput,
  linkValue,
  mainLinks,
  ownAssets,
  portValue,
  shownAssets,
} from '../flow/values'
import { boundsOf } from '../geometry/box'
import { clearPlace } from '../geometry/free-spot'
import { contentBoxes, type Measures } from '../geometry/items'
import { type CopiedPart, copyPart, pastePart, withShownContent } from '../graph/clipboard'
import { groupLabel } from '../graph/groups'
import { shiftWithin } from '../graph/move'
import type { ModelCatalogView } from '../models/catalog'
import { nodeModel } from '../models/choices'
import { mediaOfKind, modelSeries } from '../models/series'
import { serviceModelId } from '../models/services'
import { isDisplayKind } from '../nodes/kinds'
import { dataText, withData } from '../nodes/node-data'
import type { AudioEdit, Dataflow, DataflowNode, Id, Point, WireStyle } from '../types'

/** A part of a canvas, or all of it, that can be published and put into other canvases. */
export interface CanvasTemplate extends CopiedPart {
  wireStyle?: WireStyle
}

/** Without a selection of the whole canvas. Undefined when there is nothing in it. */
export function templateFromSelection(
  graph: Dataflow,
  selection?: Iterable<Id>,
): CanvasTemplate | undefined {
  const { nodes, links, notes = [], groups = [], wireStyle } = graph
  if (!selection) {
    return nodes.length + notes.length > 0 ? { nodes, links, notes, groups, wireStyle } : undefined
  }
  const part = copyPart(graph, selection)
  return part && { ...withShownContent(graph, part), wireStyle }
}

/** Undefined unless just one group is selected. */
export function templateFromGroup(
  graph: Dataflow,
  selection: Iterable<Id>,
): CanvasTemplate | undefined {
  const groups = selectedGroups(graph, selection)
  const part = groups.length === 1 ? copyPart(graph, [groups[0].id]) : undefined
  if (!part) return undefined
  const [group] = groups
  const title = groupLabel(graph, group)

  const index = indexOf(graph)
  const inside = new Set(part.nodes.map(({ id }) => id))
  const nodes = part.nodes.map(node => {
    const isFedFromOutside =
      isDisplayKind(node.kind) &&
      node.data?.followInput === true &&
      mainLinks(index, node).some(({ from }) => !inside.has(from.nodeId))
    // It fills again from what it is wired to next.
    return isFedFromOutside ? withoutContent(node) : node
  })
  return { ...part, nodes, groups: [{ ...group, title }], wireStyle: graph.wireStyle }
}

function withoutContent(node: DataflowNode): DataflowNode {
  const { assetId, assetIds, imageVersions, prompt, ...rest } = node
  return rest
}

/**
 * Adds a template around `point`, clear of what lies there; undefined when it would pass the limits of the canvas.
 */
export function insertTemplate(
  graph: Dataflow,
  template: CanvasTemplate,
  point: Point,
  newId: () => Id,
  measures?: Measures,
): { graph: Dataflow; selection: Id[] } | undefined {
  const items = [...contentBoxes(template).values()]
  const bounds = boundsOf(items)
  if (!bounds) return undefined
  const { width, height } = bounds
  const wanted = { x: point.x - width / 2, y: point.y - height / 2, width, height }
  const at = clearPlace(graph, wanted, measures)
  const shift = { x: at.x - bounds.x, y: at.y - bounds.y }
  return pastePart(graph, template, shiftWithin(items, shift), newId)
}

const soundOf = (edit?: AudioEdit): Id | undefined => edit?.segments[0]?.sourceAssetId

/** What a card keeps of a sound of its own. */
function ownEdit(template: CanvasTemplate, node: DataflowNode): AudioEdit | undefined {
  const isOwn = ownAssets(node).some(id => id === soundOf(node.audioEdit))
  return isOwn && !followsInput(template, node) ? node.audioEdit : undefined
}

/**
 * What a card shows or is given. Results are shown by other cards than the one that has made them; sounds that are only
 * played cut belong to the card that cuts them.
 */
function seenAssets(template: CanvasTemplate): ReadonlySet<unknown> {
  const makes = ({ kind }: DataflowNode) => mediaOfKind(kind) !== undefined || kind === 'ai-tts'
  const shownWhole = (node: DataflowNode) => {
    const edits = [portValue(template, node.id, 'output').audioEdit, ownEdit(template, node)]
    const cut = edits.map(soundOf)
    return shownAssets(template, node).filter(id => !cut.includes(id))
  }
  const wires = template.links.filter(({ to }) => {
    const card = indexOf(template).nodes.get(to.nodeId)
    return card && !isDisplayKind(card.kind)
  })
  return new Set([
    ...template.nodes.filter(node => !makes(node)).flatMap(shownWhole),
    ...wires.flatMap(link => linkValue(template, link).assetIds),
  ])
}

/** Cards still name pictures that were deleted from the canvas, or exchanged for others. */
function withoutUnseen(node: DataflowNode, seen: ReadonlySet<unknown>): DataflowNode {
  const { assetId, assetIds, frameAssetId, cropAssetId, ...others } = node
  const { selections, imageLayerStack, data, ...rest } = others
  const isSeen = (id: unknown) => seen.has(id)
  const files = assetIds?.filter(isSeen) ?? []
  return {
    ...rest,
    ...(isSeen(assetId) ? { assetId } : files.length > 0 && { assetId: files[0] }),
    ...(files.length > 0 && { assetIds: files }),
    ...(isSeen(frameAssetId) && { frameAssetId }),
    ...(isSeen(dataText(node, 'localEditSourceAssetId')) && { cropAssetId }),
    ...(selections && { selections: selections.filter(one => isSeen(one.sourceAssetId)) }),
    ...(isSeen(imageLayerStack?.sourceAssetId) && { imageLayerStack }),
    data:
      data &&
      Object.fromEntries(
        Object.entries(data).filter(([key, value]) => !key.endsWith('AssetId') || isSeen(value)),
      ),
  }
}

/**
 * As it is shared: without what was talked on it, without pictures that no card shows and earlier versions of others, as
 * something may have been taken away for a reason; and with the model that each card orders from. A card that names none,
 * or one that has gone, takes the user's default, which is another one elsewhere.
 */
export function forSharing(template: CanvasTemplate, catalog: ModelCatalogView): CanvasTemplate {
  const { models, modelDefaults } = catalog
  const seen = seenAssets(template)
  const nodes = template.nodes.map(one => {
    const { messages, imageVersions, imageCrops, expandedAssetIds, thumbnailAssetId, ...card } = one
    const audioEdit = ownEdit(template, one)
    const own = audioEdit ? new Set([...seen, soundOf(audioEdit)]) : seen
    const node = withoutUnseen({ ...card, audioEdit }, own)
    const media = mediaOfKind(node.kind)
    const { model } = nodeModel(node, models, media && modelDefaults[media])
    if (model) return withData(node, { modelSeries: modelSeries(model) }, { modelId: model.id })
    const modelId = node.kind === 'ai-tts' && serviceModelId(catalog, 'speech', node.modelId)
    return modelId ? { ...node, modelId } : node
  })
  const links = template.links.map(({ pinnedImageAssetId, ...link }) =>
    seen.has(pinnedImageAssetId) ? { ...link, pinnedImageAssetId } : link,
  )
  return { ...template, nodes, links }
}

/** The picture or film that a node shows, if it shows one. */
export function mediaOf(node: DataflowNode): { assetId: Id; isVideo: boolean } | undefined {
  const { kind, assetIds = [], data } = node
  const assetId = assetIds[activeIndexIn(node, assetIds)] ?? node.assetId
  const is = (type: string) => kind.includes(type) || String(data?.mimeType).startsWith(`${type}/`)
  const isVideo = is('video')
  return assetId && (isVideo || is('image')) ? { assetId, isVideo } : undefined
}
