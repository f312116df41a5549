import { useState } from 'react'
import { keepDraft, readDraft } from '../../host/kept-drafts'
import type { EditTask } from '../../model/edits/tasks'

/** The size for an edit: at first that of `before`, else the one that was chosen last for an edit of this kind. */
export function useWantedSize(mode: EditTask['mode'], before?: string) {
  const key = `lumetra-edit-size:${mode}`
  const [wanted, setWanted] = useState(() => before ?? readDraft(key) ?? undefined)
  const choose = (size: string) => {
    keepDraft(key, size)
    setWanted(size)
  }
  return [wanted, choose] as const
}
