import { describeRegion, selectSubject } from '../../api/board'
import { messageOf, RequestError } from '../../api/request'
import { itemOfBoard, updateItem } from '../../model/board/board'
import { maskProtocol } from '../../model/board/modules'
import { type EditRegion, isUnnamed, maxRegions } from '../../model/board/regions'
import { selectMask } from '../../model/board/selection'
import type { BoardItem } from '../../model/document/board-schema'
import { newId } from '../../model/new-id'
import type { Box, Id, Point } from '../../model/types'
import { type BoardEditor, modelOf } from '../board-editor'

const pictureOf = ({ id, assetId }: BoardItem) => ({ sourceItemId: id, sourceAssetId: assetId })

/** The canvas as the server knows it, once everything so far is saved. */
export async function savedCanvas({ session }: BoardEditor): Promise<{ id: Id; revision: number }> {
  const isSaved = await session.edit(graph => graph)
  const { canvasId, revision, saveError } = session.state.getState()
  if (!isSaved || !canvasId) throw new Error(saveError?.message || '画布保存失败')
  return { id: canvasId, revision }
}

export const changeRegions = (
  board: BoardEditor,
  itemId: Id,
  change: (regions: EditRegion[]) => EditRegion[],
): Promise<boolean> =>
  board.edit(now =>
    updateItem(now, itemId, item => ({ ...item, editRegions: change(item.editRegions ?? []) })),
  )

/**
 * Finds what lies under a point or in a box of a picture. With the tool for subjects it becomes a region with a request
 * of its own, else it replaces the selection.
 */
export async function pickSubject(
  board: BoardEditor,
  item: BoardItem,
  at: Point | Box,
): Promise<void> {
  const { mode, tool } = board.state.getState()
  const isRegion = tool === 'subject' && mode === 'add'
  if (isRegion && modelOf(board.state.getState()).model?.protocol === maskProtocol) {
    return board.notify('当前模型使用手绘选区，请选择框选、画笔或切换编辑模型')
  }
  if (isRegion && (item.editRegions?.length ?? 0) >= maxRegions) {
    return board.notify(`最多添加 ${maxRegions} 个修改对象`)
  }
  board.notify('正在提取主体轮廓…')
  await board.run(
    'subject',
    async () => {
      const { id: canvasId, revision } = await savedCanvas(board)
      const place =
        'width' in at ? ({ action: 'box', box: at } as const) : { action: 'point', ...at }
      const found = await selectSubject(board.request, canvasId, {
        ...pictureOf(item),
        ...(place as { action: 'point' } & Point),
        requestId: newId(),
        revision,
        mode,
        independent: isRegion,
      })
      const { region, selection = null, rasterMaskAssetId = null } = found
      const isSaved = region
        ? await changeRegions(board, item.id, regions => [...regions, region])
        : await board.edit(now =>
            updateItem(now, item.id, picture =>
              selectMask(picture, { selection, rasterMaskAssetId }),
            ),
          )
      if (!isSaved) throw new Error(unsaved(board, region !== undefined))
      const done = mode === 'add' ? '主体已加入选区' : '主体已从选区减去'
      board.notify(region ? '对象已加入修改要求' : done)
    },
    '智能选区失败',
  )
  await nameRegions(board, item.id)
}

function unsaved({ session }: BoardEditor, isRegion: boolean): string {
  const { saveError } = session.state.getState()
  if (saveError?.conflict) return '选区已计算，但画布在另一标签页更新；请刷新后重试'
  return isRegion ? '对象已识别，但画布保存失败，请重试' : '画布保存失败'
}

/** Looks for the names of all regions that have none, one at a time; those that failed wait for `retried`. */
export async function nameRegions(board: BoardEditor, itemId: Id, retried?: Id): Promise<void> {
  const { state, session } = board
  const tell = (id: Id, message: string | null) => {
    const naming = new Map(state.getState().naming)
    if (message === null) naming.delete(id)
    else naming.set(id, message)
    state.setState({ naming })
  }
  if (retried) tell(retried, null)
  if ([...state.getState().naming.values()].includes('')) return
  for (;;) {
    const item = itemOfBoard(session.state.getState().board, itemId)
    const { naming } = state.getState()
    const region = item?.editRegions?.find(one => isUnnamed(one) && !naming.has(one.id))
    if (!item || !region) return
    tell(region.id, '')
    tell(region.id, await nameRegion(board, item, region))
  }
}

/** Null once the region has its name, else why it has none. */
async function nameRegion(
  board: BoardEditor,
  item: BoardItem,
  region: EditRegion,
): Promise<string | null> {
  try {
    const { id: canvasId, revision } = await savedCanvas(board)
    const ref = { ...pictureOf(item), requestId: newId(), regionId: region.id, revision }
    const label = (await describeRegion(board.request, canvasId, ref)).trim()
    if (isUnnamed({ ...region, label })) return '未能确认内容名称，请重试识别或手动填写'
    // A name that was typed meanwhile stays.
    const isSaved = await changeRegions(board, item.id, regions =>
      regions.map(one => (one.id === region.id && isUnnamed(one) ? { ...one, label } : one)),
    )
    return isSaved ? null : '识别名称未能保存，请重试'
  } catch (error) {
    const isRefused = error instanceof RequestError && error.status > 0
    return isRefused ? messageOf(error, '') : '内容名称暂未识别，可直接修改名称'
  }
}
