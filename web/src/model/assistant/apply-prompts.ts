import { indexOf } from '../flow/graph-index'
import { wiredPrompt } from '../flow/run-inputs'
import { joinTexts, textValue } from '../flow/values'
import { updateNode } from '../graph/edit'
import { removeLinks } from '../graph/links'
import { defaultTitle } from '../nodes/kinds'
import { dataText } from '../nodes/node-data'
import { characterCount, cutText } from '../text'
import type { AssistantReferences, Dataflow, DataflowNode, Id } from '../types'
import { mayRun } from './fit'
import type { WorkflowNode } from './reply'

const textPorts = ['prompt', 'text']

/** How much of a card's text a model gets to see, by whether it is selected (`src/assistant/context.cpp`). */
const seenLengths = [800, 10_000]

/** Whether a model only says again what it has read. */
const repeats = (words: string, text: string): boolean =>
  [text, ...seenLengths.map(length => cutText(text, length))].some(
    read => read.trim() === words.trim(),
  )

/** Models like to send back the text that a card has. That changes nothing, and cuts nothing off. */
export function withNewWords(entry: WorkflowNode, present?: DataflowNode): WorkflowNode {
  const isOld = entry.prompt !== undefined && repeats(entry.prompt, present?.prompt ?? '')
  return present && isOld ? { ...entry, prompt: undefined } : entry
}

/**
 * Throws for new words for a text of which the model has read only the beginning: it writes no more than that, and the rest
 * would be gone. It reads all of what the user has chosen, of the texts that go in there, and of what was sent with the wish.
 */
export function checkRead(
  graph: Dataflow,
  entries: readonly WorkflowNode[],
  { selectedNodeIds = [], namedNodeIds = [] }: AssistantReferences = {},
  sentWords = '',
): void {
  const chosen = [...selectedNodeIds, ...namedNodeIds]
  const isRead = (id: Id) =>
    chosen.includes(id) ||
    graph.links.some(
      ({ from, to }) =>
        from.nodeId === id && textPorts.includes(to.portId) && chosen.includes(to.nodeId),
    )
  const cut = entries.find(entry => {
    const node = indexOf(graph).nodes.get(entry.id)
    const isLong = characterCount(node?.prompt ?? '') > seenLengths[0]
    const isSent = () => sentWords.includes(JSON.stringify(node?.prompt).slice(1, -1))
    return (
      isLong && withNewWords(entry, node).prompt !== undefined && !isRead(entry.id) && !isSent()
    )
  })
  if (!cut) return
  const { title, kind } = indexOf(graph).nodes.get(cut.id) ?? cut
  throw new Error(`「${title || defaultTitle(kind)}」较长，AI 只读到开头。请先选中它，再发送要求。`)
}

/**
 * What a plan writes into a card is what the card orders. Wired text would take its place, so these wires go. What the
 * plan itself has led there stays beside the new words, as text of the card.
 */
export function heedPrompts(
  before: Dataflow,
  after: Dataflow,
  entries: readonly WorkflowNode[],
  ids: ReadonlyMap<string, Id>,
): Dataflow {
  return entries.reduce((graph, { id, prompt = '' }) => {
    const node = indexOf(graph).nodes.get(ids.get(id) ?? id)
    const wired = node && mayRun(node.kind) ? wiredPrompt(graph, node) : undefined
    const isHeard = !prompt.trim() || repeats(prompt, wired ?? '')
    if (!node || wired === undefined || isHeard || dataText(node, 'promptMode') === 'append') {
      return graph
    }
    const present = indexOf(before).nodes.get(node.id)
    const isOld = present && wiredPrompt(before, present) === wired
    const wires = graph.links.filter(
      ({ to }) => to.nodeId === node.id && textPorts.includes(to.portId),
    )
    const bare = removeLinks(
      graph,
      wires.map(wire => wire.id),
    )
    const text = isOld ? prompt : joinTexts([textValue(prompt), textValue(wired)])
    return updateNode(bare, node.id, item => ({ ...item, prompt: text }))
  }, after)
}
