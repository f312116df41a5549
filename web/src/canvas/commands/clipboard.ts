import { portValue } from '../../model/flow/values'
import {
  type CopiedPart,
  clipboardType,
  copyPart,
  pastePart,
  pasteShift,
  withShownContent,
} from '../../model/graph/clipboard'
import { newId } from '../../model/new-id'
import type { Id } from '../../model/types'
import type { Editor } from '../editor'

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

/** Adds the cards that were copied last, or says why not; false when the clipboard holds something else. */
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
  let selection: Id[] | undefined
  editor.edit(graph => {
    const pasted = pastePart(graph, part, shift, newId)
    selection = pasted?.selection
    return pasted?.graph ?? graph
  })
  if (selection) {
    editor.select(selection)
    copied.pastes += 1
  } else {
    editor.notify('画布元素已达上限，无法粘贴')
  }
  return true
}
