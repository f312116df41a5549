import type { OutpaintDescriptor } from '../api/generations'
import { type GivenRegion, givenRegion } from '../model/flow/local-edits'
import { type ImageRunInputs, imageRunInputs, runPrompt } from '../model/flow/run-inputs'
import { isImageKind } from '../model/nodes/kinds'
import type { LocalEditRegion } from '../model/nodes/local-edit'
import { dataText } from '../model/nodes/node-data'
import type { Box, Dataflow, DataflowNode, Id } from '../model/types'
import { isOutpaint, sentImages } from './check-node'
import { outpaintMargins } from './generation-form'

/**
 * What an order was made from. It is noted on the node together with the request, because the results fit nothing else,
 * whatever has changed by the time that they come.
 */
export interface OrderFrame {
  /** Other words by then put the results out of date. */
  prompt: string
  /** The results are the picture with more around it. */
  outpaint?: OutpaintDescriptor
  /** Only what a mask selects of the source may change. Of a large one no more than a part goes out. */
  selected?: { assetId: Id; maskAssetId: Id; part?: Box }
  /** The results are a part of a picture, and become that picture again. */
  localEdit?: LocalEditRegion
  /** The same, but a local-edit node puts them back. */
  region?: GivenRegion
}

function inputsOf(graph: Dataflow, nodeId: Id): ImageRunInputs | undefined {
  try {
    return imageRunInputs(graph, nodeId)
  } catch {
    // Inputs that contradict each other by now must not keep back what is paid.
    return undefined
  }
}

/** For a new order, as node and wires stand. */
export function orderFrame(graph: Dataflow, node: DataflowNode): OrderFrame {
  const prompt = runPrompt(graph, node)
  const inputs = isImageKind(node.kind) ? inputsOf(graph, node.id) : undefined
  if (!inputs) return { prompt }
  const sent = sentImages(inputs)
  if (isOutpaint(node) && sent[0]) {
    return { prompt, outpaint: { sourceAssetId: sent[0], ...outpaintMargins(node) } }
  }
  const { source, mask, localEdit } = inputs
  const selected = source && mask ? { assetId: source, maskAssetId: mask } : undefined
  return { prompt, selected, localEdit, region: givenRegion(graph, sent) }
}

/** For the order that a node has placed. Older versions noted nothing, or only how a picture is enlarged. */
export function notedFrame(graph: Dataflow, node: DataflowNode): OrderFrame {
  const noted = dataText(node, 'requestFrame')
  if (!noted) return orderFrame(graph, node)
  const frame = JSON.parse(noted)
  return 'prompt' in frame ? frame : { prompt: runPrompt(graph, node), outpaint: frame }
}
