import { useEditorState } from '../../canvas/editor'
import { Button } from '../../ui/Button'
import { Modal } from '../../ui/Modal'
import './bars.css'

/** Asks before something is taken away. */
export function Question() {
  const question = useEditorState(state => state.question)
  if (!question) return null
  const { text, answer } = question
  return (
    <Modal className="question" label={text} onClose={() => answer(false)}>
      <p>{text}</p>
      <footer>
        <Button onClick={() => answer(false)}>取消</Button>
        <Button kind="seal" data-initial-focus="" onClick={() => answer(true)}>
          继续
        </Button>
      </footer>
    </Modal>
  )
}
