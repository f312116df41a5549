import { indexOf } from '../flow/graph-index'
import { activeIndexIn, shownAssets } from '../flow/values'
import { CanvasLimits } from '../limits'
import {
  hasPicture,
  imageDisplaySize,
  isMediaKind,
  isPictureSize,
  type Port,
  portsOf,
} from '../nodes/kinds'
import { dataNumber } from '../nodes/node-data'
import type { Box, Dataflow, DataflowNode, DataflowNote, Id } from '../types'
import type { Size } from './box'

/** A rendered card or note, in graph units. */
export interface CardSize extends Size {
  /** The picture alone, without what stands below it. To be cropped anew it may be wider than its card. */
  pictureWidth?: number
  pictureHeight?: number
}

/** Measured sizes by node or note id. What is missing here is estimated. */
export type CardSizes = ReadonlyMap<Id, CardSize>

/** Pixel sizes of loaded pictures by asset id. */
export type PictureSizes = ReadonlyMap<Id, Size>

export const portSpacing = 28
export const firstPortOffset = 20

function pictureSize(
  graph: Dataflow,
  node: DataflowNode,
  pictures?: PictureSizes,
): Size | undefined {
  const shown = shownAssets(graph, node)
  const index = activeIndexIn(node, shown)
  const known = (at: number) => pictures?.get(shown.at(at % shown.length) ?? '')
  const stored = {
    width: dataNumber(node, 'sourceWidth') ?? 0,
    height: dataNumber(node, 'sourceHeight') ?? 0,
  }
  // On a wide sheet a picture that just came on top would lie over other cards until its size is known.
  const ofNeighbour = () => known(index - 1) ?? known(index + 1)
  const size = known(index) ?? (shown.length === 1 ? stored : ofNeighbour())
  return size && isPictureSize(size.width, size.height) ? size : undefined
}

const captionHeight = 28

/** Room for any picture on a card of its own, with the caption below it. */
export const pictureRoom: Size = { width: 560, height: 440 + captionHeight }

/** The same for any film, which may be upright. */
export const filmRoom: Size = { width: 280, height: 500 + captionHeight }

/** How large the picture on a card is drawn: the one on top in its own shape, on a wide sheet while that is unknown. */
function pictureSpace(graph: Dataflow, node: DataflowNode, pictures?: PictureSizes): Size {
  const passed = new Set<Id>()
  let card: DataflowNode | undefined = node
  while (card && hasPicture(card.kind) && !passed.has(card.id)) {
    const size = pictureSize(graph, card, pictures)
    if (size) return imageDisplaySize(size.width, size.height)
    if (card.kind === 'image-display') break
    // As long as it has no result it shows its source.
    passed.add(card.id)
    const [link] = indexOf(graph).linksInto({ nodeId: card.id, portId: 'source' })
    card = indexOf(graph).nodes.get(link?.from.nodeId ?? '')
  }
  return card && !hasPicture(card.kind) ? card : { width: 560, height: 315 }
}

/** How wide a card is drawn. Image cards take the shape of the picture on top. */
export const cardWidth = (graph: Dataflow, node: DataflowNode, pictures?: PictureSizes): number =>
  hasPicture(node.kind) ? pictureSpace(graph, node, pictures).width : node.width

/** Rows that these ports of a card take up. */
export function portRows(ports: readonly Port[]): number {
  const inputs = ports.filter(({ direction }) => direction === 'input').length
  return Math.max(inputs, ports.length - inputs, 1)
}

/** The height of a card that has not been measured. */
export function estimatedHeight(node: DataflowNode, rows = portRows(portsOf(node))): number {
  if (node.kind === 'text-display') return Math.max(210, node.height)
  if (isMediaKind(node.kind)) return 210
  if (node.kind === 'mask-editor') return 200
  if (node.collapsed) return 6 + rows * portSpacing
  if (node.kind === 'image-local-edit') return 262
  return node.kind === 'ai-chat' ? 312 : 362 + rows * portSpacing
}

export function cardBox(
  graph: Dataflow,
  node: DataflowNode,
  sizes?: CardSizes,
  pictures?: PictureSizes,
): Box {
  const space = hasPicture(node.kind) && pictureSpace(graph, node, pictures)
  const drawn = space
    ? { width: space.width, height: space.height + captionHeight }
    : { width: node.width, height: estimatedHeight(node) }
  const { width, height } = sizes?.get(node.id) ?? drawn
  return { x: node.x, y: node.y, width, height }
}

/** How far the words of a note reach at most: letters are no wider than high. */
export function noteReach({ text = '', width, fontSize }: DataflowNote): number {
  const letters = Math.max(...text.split('\n').map(line => line.length))
  return Math.min(width, letters * (fontSize ?? CanvasLimits.noteFontSize.default))
}

export function noteBox(note: DataflowNote, sizes?: CardSizes): Box {
  const measured = sizes?.get(note.id)
  const fontSize = note.fontSize ?? CanvasLimits.noteFontSize.default
  return {
    x: note.x,
    y: note.y,
    width: measured?.width ?? note.width,
    height: measured?.height ?? Math.ceil((note.text ?? '').split('\n').length * fontSize * 1.5),
  }
}
