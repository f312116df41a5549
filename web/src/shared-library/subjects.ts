import type { Editor } from '../canvas/editor'
import type { WorkflowScope } from '../model/library/items'
import {
  type CanvasTemplate,
  forSharing,
  mediaOf,
  templateFromGroup,
  templateFromSelection,
} from '../model/library/template'
import type { Background, DataflowNode, Id } from '../model/types'

export type Scope = WorkflowScope | 'media' | 'prompt'

/** What of an open canvas can be published, as it is at this moment. */
export interface Subjects {
  /** The one selected card, with what it shows as content of its own. */
  node?: DataflowNode
  media?: { assetId: Id; isVideo: boolean }
  group?: CanvasTemplate
  canvas?: CanvasTemplate
  title: string
  background: Background
}

export function subjectsOf(editor?: Editor): Subjects {
  if (!editor) return { title: '', background: 'dots' }
  const { graph, title, background } = editor.session.state.getState()
  const { selection } = editor.state.getState()
  const selected = selection.size === 1 ? templateFromSelection(graph, selection) : undefined
  const catalog = editor.catalog.state.getState()
  const complete = (template?: CanvasTemplate) => template && forSharing(template, catalog)
  const node = selected?.groups.length === 0 ? selected.nodes[0] : undefined
  return {
    node,
    media: node && mediaOf(node),
    group: complete(templateFromGroup(graph, selection)),
    canvas: complete(templateFromSelection(graph)),
    title,
    background,
  }
}

/** The name that a publication begins with. */
export function firstTitle({ group, title }: Subjects, scope: Scope): string {
  if (scope === 'group') return group?.groups[0].title || '分组'
  return scope === 'canvas' ? title : ''
}
