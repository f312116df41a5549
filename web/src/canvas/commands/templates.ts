import { boundsOf } from '../../model/geometry/box'
import { fitBox, panTo } from '../../model/geometry/view'
import { type CanvasTemplate, insertTemplate } from '../../model/library/template'
import { newId } from '../../model/new-id'
import type { Id } from '../../model/types'
import type { Editor } from '../editor'
import { middleOf } from './create'

/**
 * Puts a template into the middle of the stage, or where there is room near it, shows and selects it. Throws the message for
 * the user.
 */
export async function addTemplate(editor: Editor, template: CanvasTemplate): Promise<void> {
  const measures = editor.measures.state.getState()
  let selection: Id[] | undefined
  const stored = editor.edit(graph => {
    const inserted = insertTemplate(graph, template, middleOf(editor), newId, measures)
    selection = inserted?.selection
    return inserted?.graph ?? graph
  })
  if (!selection) throw new Error('画布元素已达上限，无法插入')
  editor.select(selection)
  showWhole(editor, selection)
  if (!(await stored)) throw new Error('插入后未能保存，请检查画布')
}

/** Moves the view only when a part of these items lies outside of it. */
function showWhole({ viewport, state, items }: Editor, ids: readonly Id[]): void {
  const bounds = boundsOf(items().filter(({ id }) => ids.includes(id)))
  if (!bounds) return
  const { target, size } = viewport
  const { panel } = state.getState()
  const near = panTo(bounds, target, size, panel)
  const isInSight = near.x === target.x && near.y === target.y
  const view = isInSight ? undefined : fitBox(bounds, size, target.scale, panel)
  if (view) viewport.move(view)
}
