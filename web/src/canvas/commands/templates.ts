import { type CanvasTemplate, insertTemplate } from '../../model/library/template'
import { newId } from '../../model/new-id'
import type { Id } from '../../model/types'
import type { Editor } from '../editor'
import { middleOf } from './create'

/** Puts a template into the middle of the stage and selects it. Throws the message for the user. */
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
  if (!(await stored)) throw new Error('插入后未能保存，请检查画布')
}
