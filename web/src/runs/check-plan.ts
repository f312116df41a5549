import { indexOf } from '../model/flow/graph-index'
import { localEditWork } from '../model/flow/local-edits'
import { orderedCount } from '../model/flow/ordered-count'
import { runPrompt } from '../model/flow/run-inputs'
import { inputAssets } from '../model/flow/values'
import { finishRun } from '../model/graph/runs'
import type { ModelCatalogView } from '../model/models/catalog'
import { nodeModel } from '../model/models/choices'
import { mediaOfKind } from '../model/models/series'
import { newId } from '../model/new-id'
import { characterCount } from '../model/text'
import type { Dataflow, DataflowNode, Id } from '../model/types'
import { checkNodeRunnable, checkSpeech, isOutpaint } from './check-node'
import { placeComposite } from './stitches'

/** What the server takes as a prompt, in characters. Selections and margins bring words of their own. */
function checkLength(graph: Dataflow, node: DataflowNode): void {
  const length = characterCount(runPrompt(graph, node))
  const isCompleted = isOutpaint(node) || inputAssets(graph, node.id, 'mask').length > 0
  if (length > 7000 || (length > 0 && length < 4 && !isCompleted)) {
    throw new Error('请输入 4～7000 字的有效提示词')
  }
}

/** The graph once a node has made all that it orders; nothing is behind the ids of its results. */
function withResults(graph: Dataflow, node: DataflowNode): Dataflow {
  const assetIds = Array.from({ length: orderedCount(graph, node) }, newId)
  const made = { assetIds, modelLabel: '', prompt: runPrompt(graph, node) }
  const finished = finishRun(graph, node.id, made, { nodeId: newId(), linkId: newId() })
  // The next order waits until an edited region is back in its picture.
  return finished.nodes.reduce((now, item) => {
    const { stitch } = localEditWork(now, item)
    return stitch ? placeComposite(now, item.id, stitch, newId()) : now
  }, finished)
}

/**
 * Throws what the card of a later node would say when its turn comes: by then those before it are paid. Each is checked by the
 * rules of its card, with the results of the ones before.
 */
export function checkRunsAhead(graph: Dataflow, run: readonly Id[], known: ModelCatalogView): void {
  let now = graph
  for (const id of run) {
    const node = indexOf(now).nodes.get(id)
    if (!node) continue
    const media = mediaOfKind(node.kind)
    if (media) {
      const { model } = nodeModel(node, known.models, known.modelDefaults[media])
      checkNodeRunnable(now, node, model)
      checkLength(now, node)
    } else checkSpeech(now, node, known)
    now = withResults(now, node)
  }
}
