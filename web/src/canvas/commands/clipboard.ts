import { portValue } from '../../model/flow/values'
import { boundsOf, overlap } from '../../model/geometry/box'
import { contentBoxes } from '../../model/geometry/items'
import { boxOnScreen, panTo } from '../../model/geometry/view'
import {
  type CopiedPart,
  clipboardType,
  copyPart,
  pastePart,
  pasteShift,
  withShownContent,
} from '../../model/graph/clipboard'
import { insertTemplate } from '../../model/library/template'
import { newId } from '../../model/new-id'
import type { Id, Point } from '../../model/types'
import type { Editor } from '../editor'
import { freeStage } from '../view-commands'
import { middleOf } from './create'

/** The last copy, for as long as the page lives. The clipboard itself holds its token, and the words of text cards. */
let copied: { canvasId: Id | null; token: string; part: CopiedPart; pastes: number } | undefined

/** Puts the selection on the clipboard; false when there is nothing to copy. */
export function copySelection({ session, state }: Editor, clipboard: DataTransfer): boolean {
  const { canvasId, graph } = session.state.getState()
  const { selection, selectedLink } = state.getState()
  const part = copyPart(graph, selection, selectedLink ?? undefined)
  if (!part) return false
  copied = { canvasId, token: newId(), part: withShownContent(graph, part), pastes: 0 }
  clipboard.setData(clipboardType, copied.token)
  const texts = part.nodes
    .filter(({ kind }) => kind === 'text-display')
    .map(({ id }) => portValue(graph, id, 'output').text)
    .filter(Boolean)
  if (texts.length > 0) clipboard.setData('text/plain', texts.join('\n'))
  return true
}

/** Whether any of these cards can be seen when they are moved that far. */
function isInSight(editor: Editor, part: CopiedPart, shift: Point): boolean {
  const stage = { x: 0, y: 0, ...freeStage(editor) }
  return [...contentBoxes(part).values()].some(box => {
    const moved = { ...box, x: box.x + shift.x, y: box.y + shift.y }
    return overlap(boxOnScreen(moved, editor.viewport.target), stage)
  })
}

/**
 * Adds the cards that were copied last, or says why not; false when the clipboard holds something else. They lie beside those
 * that were copied, or in the middle of the stage when it shows another place by now.
 */
export function pasteCopied(editor: Editor, clipboard: DataTransfer): boolean {
  const { canvasId } = editor.session.state.getState()
  const token = clipboard.getData(clipboardType)
  if (!token) return false
  if (!copied || token !== copied.token || canvasId !== copied.canvasId) {
    editor.notify('卡片只能粘贴到复制时的画布；要用到其他画布，请先分享到共享资源库')
    return true
  }
  const { part, pastes } = copied
  const shift = pasteShift(part, pastes, editor.viewport.target.scale)
  const isNear = isInSight(editor, part, shift)
  let selection: Id[] | undefined
  editor.edit(graph => {
    const pasted = isNear
      ? pastePart(graph, part, shift, newId)
      : insertTemplate(graph, part, middleOf(editor), newId, editor.measures.state.getState())
    selection = pasted?.selection
    return pasted?.graph ?? graph
  })
  if (selection) {
    editor.select(selection)
    copied.pastes += 1
    if (!isNear) goOnFrom(editor, selection)
  } else {
    editor.notify('画布元素已达上限，无法粘贴')
  }
  return true
}

/** Shows cards that found room further away; the next ones are pasted beside them. */
function goOnFrom({ session, state, viewport, items }: Editor, pasted: readonly Id[]): void {
  const part = copyPart(session.state.getState().graph, pasted)
  const bounds = boundsOf(items().filter(({ id }) => pasted.includes(id)))
  if (!copied || !part || !bounds) return
  copied = { ...copied, part, pastes: 0 }
  viewport.move(panTo(bounds, viewport.target, viewport.size, state.getState().panel))
}
