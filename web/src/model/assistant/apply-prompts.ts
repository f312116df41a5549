import { indexOf } from '../flow/graph-index'
import { wiredPrompt } from '../flow/run-inputs'
import { joinTexts, textValue } from '../flow/values'
import { updateNode } from '../graph/edit'
import { removeLinks } from '../graph/links'
import { dataText } from '../nodes/node-data'
import type { Dataflow, DataflowNode, Id } from '../types'
import { mayRun } from './fit'
import type { WorkflowNode } from './reply'

const textPorts = ['prompt', 'text']

const repeats = (words: string, text: string): boolean => words.trim() === text.trim()

/** Models like to send back the text that a card has. That changes nothing. */
export function withNewWords(entry: WorkflowNode, present?: DataflowNode): WorkflowNode {
  const isOld = entry.prompt !== undefined && repeats(entry.prompt, present?.prompt ?? '')
  return present && isOld ? { ...entry, prompt: undefined } : entry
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
