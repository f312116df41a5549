import { type JobOrder, orderOutpaint, reportJob, reserveJob } from '../../api/canvas-jobs'
import { itemOfBoard } from '../../model/board/board'
import {
  type BoardModel,
  expandProtocol,
  largestResolution,
  maskProtocol,
} from '../../model/board/modules'
import { editArea, precisionRequest } from '../../model/board/regions'
import { fitArea, pictureSize } from '../../model/board/selection'
import type { BoardItem } from '../../model/document/board-schema'
import { closedLayout, isExpanded } from '../../model/edits/expand-layout'
import { boundsOf } from '../../model/geometry/box'
import { pickResolution } from '../../model/models/traits'
import { newId } from '../../model/new-id'
import type { Box, Id } from '../../model/types'
import { drawPng, loadImage, onSurface } from '../../runs/draw'
import { RequestOver } from '../../runs/paid-order'
import { pictureFile, readFile } from '../../runs/picture-files'
import { waitForGeneration } from '../../runs/wait-for-generation'
import { type BoardEditor, modelOf } from '../board-editor'
import { savedCanvas } from './subjects'

/** What is asked of a model, apart from the picture and the model themselves. */
type Wanted = Pick<JobOrder, 'operation' | 'instruction' | 'tool'> &
  Partial<Pick<JobOrder, 'precisionEdit' | 'precisionPrompt' | 'editSelection' | 'outpaint'>> & {
    /** A cut-out that was moved or resized on its source. */
    material?: BoardItem
  }

const hasSelection = ({ selection, editRegions = [] }: BoardItem) =>
  selection !== undefined || editRegions.length > 0

/** Does what the module in hand is for with the selected picture. */
export function orderEdit(board: BoardEditor): Promise<void> | undefined {
  const { module, wish } = board.state.getState()
  const item = board.selected()
  if (!item) return board.notify('请先选择图片') as undefined
  if (item.kind === 'material' && module === 'precision') return orderResize(board, item)
  if (module === 'expand') return orderExpansion(board, item)
  if (module === 'enhance') {
    const instruction = '保真增强建筑细节，保留窗框、栏杆、标牌文字和材料分缝，不改变构图与建筑结构'
    return order(board, item, { operation: '超清修复', instruction, tool: 'enhance' })
  }
  const instruction = precisionRequest(item.editRegions ?? [], wish)
  if (!instruction) return board.notify('请填写修改要求') as undefined
  return order(board, item, {
    operation: '精准编辑',
    instruction,
    tool: 'precision',
    ...(hasSelection(item) && {
      precisionEdit: true,
      precisionPrompt: instruction,
      editSelection: editArea(item),
    }),
  })
}

/** Takes away what is selected. */
export const orderErase = (board: BoardEditor, item: BoardItem) =>
  order(board, item, {
    operation: '一键擦除',
    instruction: '移除选区物体并自然补全背景',
    tool: 'precision',
    editSelection: editArea(item),
  })

/** Puts a cut-out back into its source where it lies now. */
export function orderResize(board: BoardEditor, material: BoardItem) {
  const source = itemOfBoard(board.session.state.getState().board, material.sourceId ?? null)
  if (!source || !material.originSelection) return board.notify('请先选择图片') as undefined
  const place = placeIn(source, material)
  const { width, height } = pictureSize(source)
  const across = Math.min(width, place.x + place.width) - Math.max(0, place.x)
  const down = Math.min(height, place.y + place.height) - Math.max(0, place.y)
  if (Math.min(across, down) < 16) {
    return board.notify('素材需要与底图重叠至少 16 像素') as undefined
  }
  const touched = boundsOf([material.originSelection, place]) ?? place
  return order(board, source, {
    operation: '调整元素大小',
    instruction: '将素材自然融入新的位置和大小，并补全它原来的位置',
    tool: 'precision',
    editSelection: fitArea(touched, { width, height }),
    material,
  })
}

/** Where a picture lies on another one, in pixels of that one. */
function placeIn(source: BoardItem, { x, y, width, height }: BoardItem): Box {
  const scale = (source.sourceWidth ?? source.width) / source.width
  return {
    x: (x - source.x) * scale,
    y: (y - source.y) * scale,
    width: width * scale,
    height: height * scale,
  }
}

function orderExpansion(board: BoardEditor, item: BoardItem): Promise<void> | undefined {
  const { model } = modelOf(board.state.getState())
  const margins = item.outpaintOffsets ?? closedLayout.margins
  if (!isExpanded({ ...closedLayout, margins })) {
    return board.notify('请先扩展至少一边') as undefined
  }
  if (model?.protocol !== expandProtocol) {
    const instruction = '按照确认的四边扩展范围自然补全画面'
    return order(board, item, { operation: '扩图', instruction, tool: 'expand', outpaint: margins })
  }
  return board.run(
    'order',
    async () => {
      const { id: canvasId } = await savedCanvas(board)
      try {
        await orderOutpaint(board.request, canvasId, {
          requestId: newId(),
          sourceItemId: item.id,
          offsets: margins,
          modelId: model.id,
        })
      } finally {
        // An order whose answer was lost may have been taken all the same.
        await board.jobs.resume()
      }
    },
    '扩图提交失败',
  )
}

/** Stores what is wanted with the canvas, then orders it and follows it until the result lies there. */
function order(board: BoardEditor, item: BoardItem, wanted: Wanted): Promise<void> | undefined {
  const { model } = modelOf(board.state.getState())
  if (!model) return board.notify('没有可用的编辑模型，请先在设置中添加') as undefined
  return board.run(
    'order',
    async () => {
      const { request } = board
      const { material, ...asked } = wanted
      const requestId = newId()
      const isMaskEdit = model.protocol === maskProtocol
      const canvas = await savedCanvas(board)
      // Everything is read before anything is ordered.
      const form = isMaskEdit
        ? undefined
        : await formOf(board, item, model, wanted, requestId, canvas.id)
      const references = item.referenceImageAssetIds ?? []
      const job = await reserveJob(request, canvas.id, {
        ...asked,
        requestId,
        revision: canvas.revision,
        sourceItemId: item.id,
        sourceAssetId: item.assetId,
        modelId: model.id,
        localSelection: isMaskEdit || wanted.editSelection !== undefined,
        fuseMaterial: material !== undefined,
        materialItemId: material?.id,
        ...(references.length > 0 && { referenceAssetIds: references }),
        ...(isMaskEdit && {
          provider: 'wanx' as const,
          precisionEdit: undefined,
          editSelection: wanted.editSelection ?? editArea(item),
        }),
      })
      if (!form) {
        board.jobs.follow(job)
        return
      }
      await reportJob(request, canvas.id, requestId, { action: 'running' })
      board.notify('后台处理中')
      generate(board, canvas.id, job, form)
    },
    '任务记录保存失败',
  )
}

/** Goes on in the background. Only a refusal for good ends the job, everything else is asked for again. */
async function generate(
  { request, work, jobs, notify }: BoardEditor,
  canvasId: Id,
  job: Parameters<BoardEditor['jobs']['follow']>[0],
  form: FormData,
): Promise<void> {
  const { requestId } = job
  const reply = await work.start(`${requestId} order`, async waiting => {
    const placed = { ...waiting, requestId, isSent: false, isResumed: false }
    try {
      return await waitForGeneration(request, placed, async () => form)
    } catch (error) {
      if (waiting.signal.aborted) return undefined
      if (!(error instanceof RequestOver)) {
        notify('连接中断，正在核对原生成任务…')
        return {}
      }
      const message = error.message || '生成失败'
      notify(message)
      // Without this report the job is only asked for once more.
      await reportJob(request, canvasId, requestId, { action: 'failed', message }).catch(() => {})
      return undefined
    }
  })
  if (reply) await jobs.follow(job, reply)
}

async function formOf(
  { request, assetUrl }: BoardEditor,
  item: BoardItem,
  model: BoardModel,
  { instruction, editSelection, precisionEdit, outpaint, material }: Wanted,
  requestId: Id,
  canvasId: Id,
): Promise<FormData> {
  const read = (assetId: Id) => readFile(request, assetUrl(assetId), '原图无法读取')
  const pictures: File[] = []
  if (!outpaint) {
    const source = material ? await drawMoved(assetUrl, item, material) : await read(item.assetId)
    pictures.push(pictureFile(source, 'source'))
  }
  const references = [
    ...(item.referenceImageAssetIds ?? []),
    ...(material ? [material.assetId] : []),
  ]
  for (const [i, assetId] of references.entries()) {
    pictures.push(pictureFile(await read(assetId), `reference-${i + 1}`))
  }

  const form = new FormData()
  const fields = {
    modelId: model.id,
    prompt: instruction,
    aspectRatio: 'auto',
    resolution: precisionEdit ? largestResolution(model) : pickResolution(model),
    quantity: '1',
    clientRequestId: requestId,
    aiCanvasId: canvasId,
  }
  for (const [name, value] of Object.entries(fields)) form.append(name, value)
  const names = pictures.map((_, i) => `referenceFile:${outpaint ? i + 1 : i}`)
  for (const [i, picture] of pictures.entries()) form.append(names[i], picture)
  if (names.length > 0) {
    const descriptors = names.map(fileField => ({ kind: 'new', fileField }))
    form.append('referenceDescriptors', JSON.stringify(descriptors))
  }
  if (editSelection && !precisionEdit) {
    form.append('localEdit', JSON.stringify({ selection: editSelection, featherPercent: 5 }))
  }
  return form
}

/** The source with a cut-out at its new place, and its old place marked as empty. */
async function drawMoved(
  assetUrl: (assetId: Id) => string,
  source: BoardItem,
  material: BoardItem,
): Promise<Blob> {
  const unreadable = '原图无法读取'
  const [ground, part] = await Promise.all(
    [source, material].map(({ assetId }) => loadImage(assetUrl(assetId), unreadable)),
  )
  const size = pictureSize(source)
  const { x, y, width, height } = placeIn(source, material)
  const old = material.originSelection ?? { x, y, width, height }
  return drawPng(
    size,
    context => {
      context.drawImage(ground, 0, 0, size.width, size.height)
      onSurface(
        old,
        hole => {
          hole.drawImage(part, 0, 0, old.width, old.height)
          hole.globalCompositeOperation = 'source-in'
          hole.fillStyle = '#f2a6aa'
          hole.fillRect(0, 0, old.width, old.height)
          context.drawImage(hole.canvas, old.x, old.y)
        },
        unreadable,
      )
      context.drawImage(part, x, y, width, height)
    },
    unreadable,
  )
}
