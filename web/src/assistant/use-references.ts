import { useEditorState } from '../canvas/editor'
import type { ChosenReferences } from '../model/assistant/meant-cards'
import { useSession } from '../store/use-session'
import { type Marked, markedPicture } from './marking'
import { referencesFor } from './references'
import { useAssistant, useAssistantState } from './state'

/** What would go along with a text if it were sent now. */
export function useReferences(text: string): ChosenReferences {
  const assistant = useAssistant()
  useSession(assistant.editor.session, ({ graph }) => graph)
  useEditorState(({ selection }) => selection)
  useEditorState(({ open }) => open)
  useAssistantState(({ added }) => added)
  useAssistantState(({ explicit }) => explicit)
  return referencesFor(assistant, text)
}

/** The picture on which places are being marked. */
export function useMarked(): Marked | undefined {
  const { editor } = useAssistant()
  useEditorState(({ open }) => open)
  return markedPicture(editor)
}
