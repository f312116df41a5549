import { uploadMade } from '../api/assets'
import { type OutpaintDescriptor, takeResults } from '../api/generations'
import { type ImageRunInputs, imageRunInputs } from '../model/flow/run-inputs'
import { dataText } from '../model/nodes/node-data'
import type { Dataflow, DataflowNode, Id } from '../model/types'
import { isOutpaint, sentImages } from './check-node'
import { outpaintMargins } from './generation-form'
import type { stitchLocalEdit } from './stitch-local-edit'
import { noticeEnd } from './wait-for-generation'

/** What a run has to know about its inputs once there are results. */
export function inputsForResults(graph: Dataflow, nodeId: Id): ImageRunInputs | undefined {
  try {
    return imageRunInputs(graph, nodeId)
  } catch {
    // Inputs that contradict each other by now must not keep back what is paid.
    return undefined
  }
}

interface Tools {
  request: typeof fetch
  assetUrl(assetId: Id): string
  stitchLocalEdit: typeof stitchLocalEdit
}

/** Brings the results of a generation into the canvas, fitted to what the node worked on. Gives their ids. */
export async function collectResults(
  tools: Tools,
  canvasId: Id,
  generationId: Id,
  outpaint: OutpaintDescriptor | undefined,
  inputs: ImageRunInputs | undefined,
  signal: AbortSignal,
): Promise<Id[]> {
  const { assets } = await noticeEnd(
    takeResults(tools.request, canvasId, generationId, outpaint, signal),
    ({ status }) => status === 422,
  )
  const results = assets.map(({ id }) => id)
  if (!inputs?.localEdit || outpaint) return results

  // Results for a region of a larger picture become that picture again.
  const { sourceAssetId, cropRect, featherPercent } = inputs.localEdit
  const source = tools.assetUrl(sourceAssetId)
  const whole: Id[] = []
  for (const id of results) {
    const edited = tools.assetUrl(id)
    const { image } = await tools.stitchLocalEdit(source, edited, cropRect, featherPercent)
    const file = new File([image], 'local-edit-stitched.png', { type: 'image/png' })
    const place = JSON.stringify([cropRect, featherPercent])
    whole.push(await uploadMade(tools.request, canvasId, file, id, sourceAssetId, place))
  }
  return whole
}

/**
 * How a run enlarges its picture. An order that was placed before keeps what it noted then: with other margins or
 * another source its result would fit nowhere.
 */
export function outpaintOf(
  node: DataflowNode,
  inputs: ImageRunInputs | undefined,
): OutpaintDescriptor | undefined {
  const noted = dataText(node, 'requestId') ? node.data?.requestFrame : undefined
  if (noted === '') return undefined
  if (noted) return JSON.parse(noted)
  const sourceAssetId = inputs && isOutpaint(node) ? sentImages(inputs)[0] : undefined
  return sourceAssetId ? { sourceAssetId, ...outpaintMargins(node) } : undefined
}
