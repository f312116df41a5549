import { uploadAsset } from '../../api/assets'
import { cropLayer, extractLayer } from '../../api/board'
import { addItem, extractedItem, itemOfBoard, updateItem } from '../../model/board/board'
import { referenceRefusal } from '../../model/board/modules'
import { clearSelection } from '../../model/board/selection'
import type { BoardItem } from '../../model/document/board-schema'
import { newId } from '../../model/new-id'
import type { Box } from '../../model/types'
import { type BoardEditor, modelOf } from '../board-editor'
import { savedCanvas } from './subjects'

/** Takes a part of a picture in place of it. */
export const cropItem = (board: BoardEditor, item: BoardItem, rect: Box) =>
  board.run(
    'picture',
    async () => {
      const { id: canvasId } = await savedCanvas(board)
      const source = { sourceItemId: item.id, sourceAssetId: item.assetId }
      const assetId = await cropLayer(board.request, canvasId, { ...source, rect })
      const now = itemOfBoard(board.session.state.getState().board, item.id)
      if (now?.assetId !== item.assetId) throw new Error('图片已更新，请重新裁切')
      const scale = item.width / (item.sourceWidth ?? item.width)
      // What was marked on the whole picture means nothing on a part of it.
      const isSaved = await board.edit(state =>
        updateItem(state, item.id, picture => ({
          ...clearSelection(picture),
          editRegions: undefined,
          subjects: undefined,
          outpaintOffsets: undefined,
          assetId,
          x: item.x + rect.x * scale,
          y: item.y + rect.y * scale,
          width: rect.width * scale,
          height: rect.height * scale,
          sourceWidth: rect.width,
          sourceHeight: rect.height,
        })),
      )
      if (!isSaved) throw new Error('画布保存失败')
      board.state.setState({ crop: null })
      board.notify('裁切已保存')
    },
    '裁切失败',
  )

/** Makes a picture of its own of what is selected. A cut-out that it was taken from is hidden. */
export const extractSelection = (board: BoardEditor, item: BoardItem) =>
  board.run(
    'picture',
    async () => {
      const { id: canvasId } = await savedCanvas(board)
      const part = await extractLayer(board.request, canvasId, item.id)
      const material = extractedItem(item, newId(), part)
      await board.edit(now =>
        addItem(
          item.kind === 'material'
            ? updateItem(now, item.id, picture => ({ ...picture, visible: false }))
            : now,
          material,
        ),
      )
      board.select(material.id)
    },
    '元素提取失败',
  )

/** Adds pictures that the model sees beside the one that it edits. */
export function addReferences(board: BoardEditor, item: BoardItem, files: readonly File[]) {
  const { model } = modelOf(board.state.getState())
  const used = item.referenceImageAssetIds ?? []
  const refusal = model
    ? referenceRefusal(model, used.length, files.length)
    : '当前模型不支持参考图，请换用支持参考图的编辑模型'
  if (refusal) return board.notify(refusal)
  return board.run(
    'picture',
    async () => {
      const { id: canvasId } = await savedCanvas(board)
      for (const file of files) {
        const { assetId } = await uploadAsset(board.request, canvasId, file, '参考图上传失败')
        await board.edit(now =>
          updateItem(now, item.id, picture => ({
            ...picture,
            referenceImageAssetIds: [...(picture.referenceImageAssetIds ?? []), assetId],
          })),
        )
      }
      board.notify('参考图已保存')
    },
    '参考图上传失败',
  )
}
