import { uploadAsset } from '../../api/assets'
import { addItem, uploadedItem } from '../../model/board/board'
import { boundsOf, type Size } from '../../model/geometry/box'
import { scaleAround, toGraph } from '../../model/geometry/view'
import { clamp } from '../../model/limits'
import { newId } from '../../model/new-id'
import type { Box, Point, View } from '../../model/types'
import type { BoardEditor } from '../board-editor'

const step = 32
const scales = { min: 0.00001, max: 8 }

export function zoomBoard({ viewport }: BoardEditor, factor: number, at?: Point): void {
  const { size, target } = viewport
  const scale = clamp(target.scale * factor, scales.min, scales.max)
  viewport.change(scaleAround(target, at ?? { x: size.width / 2, y: size.height / 2 }, scale))
}

/** The view that shows a box with room for the bars around it. */
function viewOf(box: Box, { width, height }: Size): View {
  const fit = Math.min(2, (width - 160) / box.width, (height - 180) / box.height)
  const scale = clamp(fit, scales.min, scales.max)
  return {
    x: width / 2 - (box.x + box.width / 2) * scale,
    y: height / 2 - (box.y + box.height / 2) * scale,
    scale,
  }
}

/** Shows these boxes; without any, everything that is visible. */
export function showBoard({ session, viewport }: BoardEditor, boxes?: Box[]): void {
  const { items, objects } = session.state.getState().board
  const bounds = boundsOf(boxes ?? [...items, ...objects].filter(({ visible }) => visible))
  if (bounds && viewport.size.width > 0) viewport.change(viewOf(bounds, viewport.size))
}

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
        board.select(item.id)
        if (isFirst) showBoard(board)
      }
    },
    '图片导入失败',
  )
  return added > 0
}
