import { newNode } from '../../src/model/nodes/kinds'
import type { Dataflow, DataflowLink, DataflowNode, NodeKind } from '../../src/model/types'

export interface Amounts {
  nodes: number
  links: number
  notes: number
}

const kinds: NodeKind[] = [
  'ai-image-nano-banana',
  'image-display',
  'text-display',
  'ai-video-minimax',
]
const text = '左侧来光，墙上落一片竹影。茶盏盛半盏茶汤，右边两块溪石。画面安静，上方留白。'
const cell = { width: 700, height: 640 }

const idOf = (index: number) => `00000000-0000-4000-8000-${String(index).padStart(12, '0')}`

function benchNode(index: number, columns: number): DataflowNode {
  const kind = kinds[index % kinds.length]
  const at = { x: (index % columns) * cell.width, y: Math.floor(index / columns) * cell.height }
  const node: DataflowNode = { ...newNode(kind, idOf(index), at), prompt: text, status: 'ready' }
  if (kind !== 'image-display') return { ...node, width: 320 }
  const data = { followInput: false, sourceWidth: 640, sourceHeight: 480 }
  return { ...node, assetId: node.id, assetIds: [node.id], data }
}

/** From image nodes to pictures and from pictures to image nodes, each to those that stand nearest. */
function benchLinks(nodes: DataflowNode[], count: number): DataflowLink[] {
  const images = nodes.filter(({ kind }) => kind === 'ai-image-nano-banana')
  const pictures = nodes.filter(({ kind }) => kind === 'image-display')
  const far = (a: DataflowNode, b: DataflowNode) => Math.hypot(a.x - b.x, a.y - b.y)
  const near = pictures.map(picture =>
    images.toSorted((a, b) => far(a, picture) - far(b, picture)).slice(0, 20),
  )
  return Array.from({ length: count }, (_, index) => {
    const at = index % pictures.length
    const round = Math.floor(index / pictures.length)
    const image = { nodeId: near[at][round].id, portId: round % 2 ? 'images' : 'reference' }
    const picture = { nodeId: pictures[at].id, portId: round % 2 ? 'images' : 'output' }
    const [from, to] = round % 2 ? [image, picture] : [picture, image]
    return { id: idOf(1_000_000 + index), from, to }
  })
}

/** A wide canvas of every common card, wired to its neighbours. */
export function benchGraph({ nodes: count, links, notes }: Amounts): Dataflow {
  const columns = Math.ceil(Math.sqrt(count * 1.6))
  const nodes = Array.from({ length: count }, (_, index) => benchNode(index, columns))
  return {
    nodes,
    links: benchLinks(nodes, links),
    notes: Array.from({ length: notes }, (_, index) => ({
      id: idOf(2_000_000 + index),
      x: (index % columns) * cell.width + 330,
      y: Math.floor(index / columns) * cell.height + 460,
      width: 228,
      text: '先给 4:5 和 16:9。',
    })),
  }
}
