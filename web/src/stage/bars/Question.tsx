import { useEditorState } from '../../canvas/editor'
import { Confirm } from '../../ui/Confirm'

/** Asks before something is taken away. */
export function Question() {
  const question = useEditorState(state => state.question)
  if (!question) return null
  const { text, answer } = question
  return (
    <Confirm
      question={text}
      action="继续"
      onConfirm={() => answer(true)}
      onClose={() => answer(false)}
    />
  )
}
