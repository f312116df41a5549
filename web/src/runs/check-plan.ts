import { indexOf } from '../model/flow/graph-index'
import { localEditWork } from '../model/flow/local-edits'
import { orderedCount } from '../model/flow/ordered-count'
import { runPrompt } from '../model/flow/run-inputs'
import { inputAssets } from '../model/flow/values'
import { beginRun, finishRun } from '../model/graph/runs'
import { CanvasLimits } from '../model/limits'
import { capabilityProfile, imageOptionsOf, selectionWay } from '../model/models/capabilities'
import type { ModelCatalogView, ModelEntry } from '../model/models/catalog'
import { nodeModel } from '../model/models/choices'
import { mediaOfKind } from '../model/models/series'
import { newId } from '../model/new-id'
import { characterCount } from '../model/text'
import type { Dataflow, DataflowNode, Id } from '../model/types'
import { checkNodeRunnable, checkSpeech, isOutpaint } from './check-node'
import { placeComposite } from './stitches'

/** Whether the order says in words where a picture may change, before what the card says. */
function bringsWords(graph: Dataflow, node: DataflowNode, model: ModelEntry): boolean {
  if (isOutpaint(node)) return !capabilityProfile(model).nativeMask
  const hasSelection = inputAssets(graph, node.id, 'mask').length > 0
  return hasSelection && selectionWay(model, imageOptionsOf(node).editMode) !== 'mask'
}

/** What the server takes as a prompt, in characters. Wanx takes less for an edit. */
function checkLength(graph: Dataflow, node: DataflowNode, model: ModelEntry): void {
  const length = characterCount(runPrompt(graph, node).trim())
  const most = model.providerProtocol?.startsWith('dashscope-image-')
    ? 800
    : CanvasLimits.promptLength
  if (length > most || (length > 0 && length < 4 && !bringsWords(graph, node, model))) {
    throw new Error(`请输入 4～${most} 字的有效提示词`)
  }
}

/** The graph once a node has made all that it orders; nothing is behind the ids of its results. */
function withResults(graph: Dataflow, node: DataflowNode): Dataflow {
  const ids = { nodeId: newId(), linkId: newId() }
  const assetIds = Array.from({ length: orderedCount(graph, node) }, newId)
  const made = { assetIds, modelLabel: '', prompt: runPrompt(graph, node) }
  const begun = beginRun(graph, node.id, { requestId: newId(), now: 0 }, ids)
  const finished = finishRun(begun, node.id, made, ids)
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
      checkLength(now, node, model)
    } else checkSpeech(now, node, known)
    now = withResults(now, node)
  }
}
