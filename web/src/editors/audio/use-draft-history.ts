import { useMemo, useState } from 'react'
import { type History, newHistory, pushState, redoState, undoState } from '../../model/history'
import type { AudioDraft } from '../../model/media/audio-timeline'

export interface DraftHistory {
  /** As it is shown; undefined until there is something to edit. */
  draft?: AudioDraft
  begin(draft: AudioDraft): void
  /** Shows a change that is still being made. */
  show(draft: AudioDraft): void
  /** Makes a change a step of its own. */
  keep(draft: AudioDraft): void
  undo(): void
  redo(): void
  canUndo: boolean
  canRedo: boolean
}

/** The steps of the audio editor, for as long as it is open. */
export function useDraftHistory(): DraftHistory {
  const [{ history, shown }, set] = useState<{
    history?: History<AudioDraft>
    shown?: AudioDraft
  }>({})
  const actions = useMemo(() => {
    const change = (next: (history: History<AudioDraft>) => History<AudioDraft>) =>
      set(({ history }) => ({ history: history && next(history) }))
    return {
      begin: (draft: AudioDraft) => set({ history: newHistory(draft) }),
      show: (shown: AudioDraft) => set(({ history }) => ({ history, shown })),
      // A draft equal to the one before is no step.
      keep: (draft: AudioDraft) =>
        change(history =>
          JSON.stringify(draft) === JSON.stringify(history.present)
            ? history
            : pushState(history, draft),
        ),
      undo: () => change(undoState),
      redo: () => change(redoState),
    }
  }, [])
  return {
    ...actions,
    draft: shown ?? history?.present,
    canUndo: shown !== undefined || (history?.past.length ?? 0) > 0,
    canRedo: (history?.future.length ?? 0) > 0,
  }
}
