import { portValue } from '../flow/values'
import { isImageKind } from '../nodes/kinds'
import { cutText } from '../text'
import type { Dataflow, DataflowNode, Id, NodeKind } from '../types'
import { imageOutputs } from './references'

/** A name that is being typed after “@”. */
export interface MentionQuery {
  /** Where the “@” stands. */
  start: number
  query: string
}

/** An address such as “a@b” is no mention. */
const typedMention = /(?:^|[^a-z\d_.+-])@([^@\n，。！？]{0,60})$/i

export function mentionAt(text: string, cursor: number): MentionQuery | undefined {
  const query = typedMention.exec(text.slice(0, cursor))?.[1]
  return query === undefined ? undefined : { start: cursor - query.length - 1, query }
}

export interface MentionedNode {
  id: Id
  label: string
  detail: string
  /** The picture that it shows. */
  assetId?: Id
  /** All that it is found by, in small letters. */
  words: string
}

const mentioned: ReadonlySet<NodeKind> = new Set<NodeKind>([
  'image-display',
  'image-expand',
  'image-local-edit',
  'text-display',
  'image-prompt-extract',
  'ai-chat',
  'file-link',
])

function rankOf({ kind }: DataflowNode): number {
  if (kind === 'image-display') return 0
  return kind === 'image-expand' ? 1 : 2
}

const detailLength = 80

/** The nodes that a message can refer to: what shows something first, the newest before older ones. */
export function mentionedNodes(
  graph: Dataflow,
  titleOf: (node: DataflowNode) => string,
  referenced: readonly Id[],
): MentionedNode[] {
  const seen = new Set<Id>()
  return graph.nodes
    .filter(
      ({ id, kind }) => (isImageKind(kind) || mentioned.has(kind)) && !referenced.includes(id),
    )
    .reverse()
    .sort((a, b) => rankOf(a) - rankOf(b))
    .flatMap((node): MentionedNode[] => {
      const [picture] = imageOutputs(node)
      const assetId = picture && portValue(graph, node.id, picture.id).assetIds[0]
      if (assetId && seen.has(assetId)) return []
      if (assetId) seen.add(assetId)
      const text = portValue(graph, node.id, 'output').text || node.prompt || ''
      const label = titleOf(node)
      const detail = cutText(text.replace(/\s+/g, ' ').trim(), detailLength)
      const words = [node.id, label, assetId, node.prompt, text, node.modelId].join('\n')
      return [{ id: node.id, label, detail, assetId, words: words.toLowerCase() }]
    })
}
