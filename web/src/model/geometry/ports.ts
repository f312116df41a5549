import { indexOf } from '../flow/graph-index'
import { shownAssets } from '../flow/values'
import { hasPicture, isMediaKind, isRemovedKind, type Port, portsOf } from '../nodes/kinds'
import { dataText } from '../nodes/node-data'
import type { Box, Dataflow, DataflowNode, Id, Point } from '../types'
import { firstPortOffset, portSpacing } from './cards'

export interface ShownPort extends Port {
  connected: boolean
  /** The node's mode does not use it; it is shown only for the links that end there. */
  inactive?: boolean
}

const multimodalPorts = ['reference-images', 'reference-videos']

/** Whether a video node takes its first and last frame only, and no references. */
function takesFramesOnly(node: DataflowNode, protocol?: string): boolean {
  return (
    node.kind === 'ai-video-minimax' &&
    protocol === 'minimax-v2-video-generation' &&
    (dataText(node, 'videoInputMode') || 'frames') === 'frames'
  )
}

/** The ports drawn on a card. `protocol` is that of the node's chosen model. */
export function shownPorts(graph: Dataflow, node: DataflowNode, protocol?: string): ShownPort[] {
  if (isRemovedKind(node.kind)) return []
  const index = indexOf(graph)
  const framesOnly = takesFramesOnly(node, protocol)
  return portsOf(node).flatMap(port => {
    const ref = { nodeId: node.id, portId: port.id }
    const links = port.direction === 'input' ? index.linksInto(ref) : index.linksFrom(ref)
    const connected = links.length > 0
    const inactive = framesOnly && multimodalPorts.includes(port.id)
    const isSpare = node.kind === 'image-display' && port.id === 'outputs'
    // No input takes the reference to a file.
    const fitsNothing = port.type === 'FileRef'
    const isHidden = inactive || fitsNothing || (isSpare && shownAssets(graph, node).length < 2)
    if (isHidden && !connected) return []
    return [{ ...port, connected, ...(inactive && { inactive }) }]
  })
}

/** How far below the card's top a port sits; `index` counts the `count` ports on its side. */
function portOffset(
  node: DataflowNode,
  port: Port,
  index: number,
  count: number,
  card: Box,
  pictureHeight?: number,
): number {
  if (hasPicture(node.kind)) {
    const height = pictureHeight ?? (card.width * 9) / 16
    const aside = Math.min(28, height / 4)
    const isUpper = port.direction === 'input' && port.id === 'image'
    return height / 2 + (isUpper ? -aside : port.id === 'outputs' ? aside : 0)
  }
  if (node.kind === 'text-display') return card.height / 2
  if (isMediaKind(node.kind)) {
    return (pictureHeight ?? 160) / 2 + (index - (count - 1) / 2) * portSpacing
  }
  return firstPortOffset + index * portSpacing
}

/** Where the wires of a card begin and end, by port id. */
export function portPoints(
  node: DataflowNode,
  ports: readonly Port[],
  card: Box,
  pictureHeight?: number,
): Map<Id, Point> {
  const points = new Map<Id, Point>()
  for (const direction of ['input', 'output'] as const) {
    const side = ports.filter(port => port.direction === direction)
    const x = direction === 'input' ? card.x : card.x + card.width
    side.forEach((port, i) => {
      const offset = portOffset(node, port, i, side.length, card, pictureHeight)
      points.set(port.id, { x, y: card.y + offset })
    })
  }
  return points
}
