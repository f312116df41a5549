import { indexOf } from '../../model/flow/graph-index'
import { activeIndexIn, shownAssets } from '../../model/flow/values'
import { newId } from '../../model/new-id'
import type { Id } from '../../model/types'
import type { Editor } from '../editor'
import type { PicturePoint } from '../open'

const maxPoints = 40

/** Why the picture on a card cannot be cut out now; undefined when it can. */
export function cutoutRefusal(
  { session, measures }: Editor,
  nodeId: Id,
  assetId: Id,
): string | undefined {
  const { graph } = session.state.getState()
  const node = indexOf(graph).nodes.get(nodeId)
  if (!node || node.data?.localImagePendingAdoption === true) return '请先采用当前预览再抠图'
  const shown = shownAssets(graph, node)
  if (shown[activeIndexIn(node, shown)] !== assetId) return '图片已切换，请重新选择要抠的图'
  const isMeasured = measures.state.getState().pictures.has(assetId)
  return isMeasured ? undefined : '图片还未加载完成，请稍后重试'
}

/** Lets the user point at what is kept of a picture. */
export function beginCutout(editor: Editor, nodeId: Id, assetId: Id): void {
  if (!editor.isEditable()) return
  const reason = cutoutRefusal(editor, nodeId, assetId)
  if (reason) {
    editor.notify(reason)
    return
  }
  const show = (points: readonly PicturePoint[]) =>
    editor.open({
      what: 'points',
      kind: 'cutout',
      id: nodeId,
      assetId,
      points,
      add(point) {
        if (points.length < maxPoints) show([...points, { id: newId(), ...point }])
        else editor.notify(`最多可标记 ${maxPoints} 个点`)
      },
      remove: pointId => show(points.filter(({ id }) => id !== pointId)),
      finish: () => editor.close(nodeId),
    })
  editor.select([nodeId])
  show([])
}

/** Takes back the last point of a cut-out. False while no cut-out is being pointed out. */
export function takeBackPoint({ state }: Editor): boolean {
  const { open } = state.getState()
  if (open?.what !== 'points' || open.kind !== 'cutout') return false
  const last = open.points?.at(-1)
  if (last) open.remove(last.id)
  return true
}
