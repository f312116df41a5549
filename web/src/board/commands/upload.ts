import { uploadAsset } from '../../api/assets'
import { addItem, uploadedItem } from '../../model/board/board'
import { toGraph } from '../../model/geometry/view'
import { newId } from '../../model/new-id'
import type { Point } from '../../model/types'
import type { BoardEditor } from '../board-editor'
import { showBoard } from '../view-commands'

const step = 32

/**
 * Puts pictures on the board, one after the other, and as cards into the graph of the same canvas. Without a canvas
 * the first one makes it. True when at least one is there.
 */
export async function uploadPictures(
  board: BoardEditor,
  files: readonly File[],
  at?: Point,
): Promise<boolean> {
  const { session, request, viewport } = board
  let added = 0
  const { size, target } = viewport
  const middle = at ?? toGraph({ x: size.width / 2, y: size.height / 2 }, target)
  await board.run(
    'upload',
    async () => {
      for (const file of files) {
        const canvasId = await session.ensureCanvas()
        if (!canvasId) return
        const { width, height, ...stored } = await uploadAsset(request, canvasId, file, '上传失败')
        if (!width || !height) throw new Error('图片导入失败')
        const isFirst = session.state.getState().board.items.length === 0
        const { item, node } = uploadedItem({ ...stored, width, height }, newId(), {
          x: middle.x + added * step,
          y: middle.y + added * step,
        })
        board.edit(
          now => addItem(now, item, file.name),
          graph => ({ ...graph, nodes: [...graph.nodes, node] }),
        )
        added += 1
        board.notify('')
        board.select(item.id)
        if (isFirst) showBoard(board)
      }
    },
    '图片导入失败',
  )
  return added > 0
}
