import { indexOf } from '../flow/graph-index'
import { activeIndexIn, ownAssets } from '../flow/values'
import { boundsOf } from '../geometry/box'
import { wirePath } from '../geometry/wires'
import { type Category, categoryOf, defaultTitle } from '../nodes/kinds'
import { dataText } from '../nodes/node-data'
import { cutText } from '../text'
import type { Box, CanvasState, Dataflow, DataflowNode, Id } from '../types'

export interface CoverMedia {
  assetId: Id
  isVideo: boolean
}

const candidates = 6

/** The pictures that stand for a canvas, the latest first. More than are shown, as some may not load. */
export function coverMedia({ dataflow, items = [] }: CanvasState): CoverMedia[] {
  const nodes = (dataflow?.nodes ?? []).toReversed()
  const found = new Map<Id, CoverMedia>()
  const add = (isVideo: boolean, ...assetIds: (Id | null | undefined)[]) => {
    for (const assetId of assetIds) {
      if (assetId && !found.has(assetId)) found.set(assetId, { assetId, isVideo })
    }
  }
  for (const node of nodes) {
    const category = categoryOf(node)
    const own = ownAssets(node)
    const current = own[activeIndexIn(node, own)]
    if (category === 'video') add(true, node.thumbnailAssetId ?? node.frameAssetId ?? current)
    if (category === 'image') {
      add(false, dataText(node, 'localImagePreviewAssetId') || current, ...own)
    }
  }
  for (const node of nodes) add(false, ...(node.referenceAssetIds ?? []))
  for (const item of items.toReversed()) {
    if (item.visible !== false) add(false, item.assetId as Id | undefined)
  }
  return [...found.values()].slice(0, candidates)
}

/** The note that a canvas of mostly text shows: its first line, and the rest. */
export function coverNote({
  dataflow,
  objects,
}: CanvasState): { title: string; text: string } | null {
  const notes = (dataflow?.notes ?? []).filter(({ text }) => text?.trim())
  if (notes.length < (dataflow?.nodes.length ?? 0)) return null
  const top = notes.toSorted((a, b) => a.y - b.y || a.x - b.x).at(0)
  const legacy = objects?.find(({ kind, text }) => kind === 'note' && String(text ?? '').trim())
  const text = top?.text ?? legacy?.text
  if (typeof text !== 'string') return null
  const [title, ...rest] = text.trim().split('\n')
  return { title: cutText(title, 50), text: rest.join('\n').trim() }
}

export interface CoverDiagram {
  frame: Box
  wires: { id: Id; path: string }[]
  nodes: { id: Id; box: Box; category: Category; name: string; line: string }[]
}

/** The graph in small, for a canvas with neither pictures nor much text. */
export function coverDiagram(graph: Dataflow): CoverDiagram | null {
  const bounds = boundsOf(graph.nodes)
  if (!bounds) return null
  const margin = Math.max(bounds.width, bounds.height) * 0.08
  const { nodes } = indexOf(graph)
  return {
    frame: {
      x: bounds.x - margin,
      y: bounds.y - margin,
      width: bounds.width + 2 * margin,
      height: bounds.height + 2 * margin,
    },
    wires: graph.links.flatMap(({ id, from, to }) => {
      const [source, target] = [nodes.get(from.nodeId), nodes.get(to.nodeId)]
      if (!source || !target) return []
      const output = { x: source.x + source.width, y: source.y + source.height / 2 }
      const input = { x: target.x, y: target.y + target.height / 2 }
      return [{ id, path: wirePath(graph.wireStyle, output, input, source, target) }]
    }),
    nodes: graph.nodes.map(node => ({
      id: node.id,
      box: node,
      category: categoryOf(node),
      name: shortened(nameOf(node), 10),
      line: shortened(node.prompt?.trim() ?? '', 13),
    })),
  }
}

function nameOf({ kind, title }: DataflowNode): string {
  const standard = defaultTitle(kind)
  return title && title !== standard ? title : standard.split(' · ')[0] || kind
}

function shortened(text: string, max: number): string {
  return Array.from(text).length > max ? `${cutText(text, max - 1)}…` : text
}
