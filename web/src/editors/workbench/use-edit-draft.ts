import { useMemo, useRef, useState } from 'react'
import { messageOf } from '../../api/request'
import { useEditor } from '../../canvas/editor'
import {
  draftData,
  draftText,
  type EditDraft,
  firstDraft,
  type LocalMode,
} from '../../model/edits/drafts'
import type { EditAnnotation, ImageSelection } from '../../model/edits/selection'
import type { Size } from '../../model/geometry/box'
import { updateNode } from '../../model/graph/edit'
import { newHistory, pushState, redoState, undoState } from '../../model/history'
import { withData } from '../../model/nodes/node-data'
import type { DataflowNode, Id } from '../../model/types'
import { useAutosave } from '../../ui/use-autosave'

/** What is drawn on the picture; each state is a step that can be undone. */
export interface Drawn {
  selection: ImageSelection
  annotations: EditAnnotation[]
}

const undoSteps = 50
const restTime = 600

/** An edit while it is prepared. The node keeps it as a draft, whenever it rests and when the editor goes. */
export function useEditDraft(
  node: DataflowNode,
  mode: LocalMode,
  assetId: Id,
  picture: Size,
  isDrawing: boolean,
) {
  const { session } = useEditor()
  const [first] = useState(() => firstDraft(node, mode, assetId, picture))
  const [steps, setSteps] = useState(() =>
    newHistory<Drawn>({ selection: first.selection, annotations: first.annotations }),
  )
  const [description, setDescription] = useState(first.description)
  const [featherPercent, setFeather] = useState(first.featherPercent)
  const [error, setError] = useState('')
  const { selection, annotations } = steps.present
  const draft: EditDraft = useMemo(
    () => ({ ...first, selection, annotations, description, featherPercent }),
    [first, selection, annotations, description, featherPercent],
  )
  const kept = useRef(draft)

  /** False when it could not be stored; why stands in `error`. */
  const keep = async (): Promise<boolean> => {
    if (kept.current === draft) return true
    try {
      const data = draftData(mode, draftText(draft))
      const isStored = await session.edit(
        graph => updateNode(graph, node.id, item => withData(item, data)),
        { record: false },
      )
      if (!isStored) throw new Error('草稿尚未保存，请重试')
      kept.current = draft
      setError('')
      return true
    } catch (reason) {
      setError(messageOf(reason, '草稿尚未保存，请重试'))
      return false
    }
  }
  // Writing it takes a moment, which must not fall into a stroke.
  useAutosave(isDrawing || kept.current === draft ? null : draft, keep, restTime)

  return {
    draft,
    change: (changes: Partial<Drawn>) =>
      setSteps(now => pushState(now, { ...now.present, ...changes }, undoSteps)),
    /** Goes into the present step, such as the words at a mark. */
    amend: (changes: Partial<Drawn>) =>
      setSteps(now => ({ ...now, present: { ...now.present, ...changes } })),
    undo: () => setSteps(undoState),
    redo: () => setSteps(redoState),
    canUndo: steps.past.length > 0,
    canRedo: steps.future.length > 0,
    setDescription,
    setFeather,
    error,
    keep,
  }
}

export type EditDrafting = ReturnType<typeof useEditDraft>
