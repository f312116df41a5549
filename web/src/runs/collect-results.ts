import { type OutpaintDescriptor, type TakenResults, takeResults } from '../api/generations'
import { RequestError } from '../api/request'
import { hasSameShape } from '../model/geometry/box'
import { defaultFeather } from '../model/nodes/local-edit'
import type { Id } from '../model/types'
import { keepUnselected } from './keep-unselected'
import type { OrderFrame } from './order-frame'
import { noticeEnd } from './paid-order'
import { type PictureTools, stitchLocalEdit } from './stitch-local-edit'

/**
 * Copies the results of a generation into a canvas, an enlarged picture in its frame and with the source as it was. Where
 * the model kept to another shape, the picture comes as it was made: `isRaw`.
 */
export async function copyResults(
  request: typeof fetch,
  canvasId: Id,
  generationId: Id,
  outpaint: OutpaintDescriptor | undefined,
  signal: AbortSignal,
): Promise<TakenResults & { isRaw?: boolean }> {
  const take = (frame = outpaint) =>
    noticeEnd(
      takeResults(request, canvasId, generationId, frame, signal),
      ({ status }) => status === 422,
    )
  try {
    return await take()
  } catch (error) {
    const isRefused = error instanceof RequestError && [400, 409].includes(error.status)
    if (!outpaint || !isRefused) throw error
    return { ...(await take({ ...outpaint, mode: 'adopt-raw' })), isRaw: true }
  }
}

/** Where the picture of a model cannot be put back into its source. */
export const offPlace = '模型返回的画幅与原图不一致，已保留它的结果，没有放回原图。'

/**
 * Brings the results of a generation into the canvas, fitted to what the node worked on. One of another shape stays as it
 * came, and `fault` says so.
 */
export async function collectResults(
  tools: PictureTools,
  canvasId: Id,
  generationId: Id,
  { outpaint, selected, localEdit }: OrderFrame,
  signal: AbortSignal,
): Promise<{ assetIds: Id[]; fault?: string }> {
  const { assets } = await copyResults(tools.request, canvasId, generationId, outpaint, signal)
  const painted = assets.map(({ id }) => id)
  const results: Id[] = []
  // One after the other: each takes a gigabyte and more with the largest photos.
  for (const id of painted) {
    results.push(selected ? await putIntoSource(tools, canvasId, selected, id, signal) : id)
  }
  const isRaw = (id: Id) => painted.includes(id)
  if (!localEdit) {
    return { assetIds: results, fault: selected && results.some(isRaw) ? offPlace : undefined }
  }

  // Results for a region of a larger picture become that picture again.
  const { sourceAssetId, cropRect, featherPercent } = localEdit
  const whole: Id[] = []
  for (const id of results) {
    const size = await tools.measure(tools.assetUrl(id))
    if (size && !hasSameShape(size, cropRect)) {
      whole.push(id)
      continue
    }
    const place = JSON.stringify([cropRect, featherPercent])
    const edit = { sourceId: sourceAssetId, editedId: id, crop: cropRect, featherPercent }
    whole.push(await stitchLocalEdit(tools, canvasId, edit, [id, sourceAssetId, place], signal))
  }
  return { assetIds: whole, fault: whole.some(isRaw) ? offPlace : undefined }
}

/** The source with what was painted where it was selected. A picture of another shape than the source stays as it came. */
async function putIntoSource(
  tools: PictureTools,
  canvasId: Id,
  selected: NonNullable<OrderFrame['selected']>,
  paintedId: Id,
  signal: AbortSignal,
): Promise<Id> {
  const [size, painted] = await Promise.all(
    [selected.assetId, paintedId].map(id => tools.measure(tools.assetUrl(id))),
  )
  if (!size) throw new Error('无法读取原图')
  if (painted && !hasSameShape(selected.part ?? size, painted)) return paintedId
  const part = { ...selected, size, featherPercent: defaultFeather }
  return keepUnselected(tools, canvasId, part, paintedId, signal)
}
