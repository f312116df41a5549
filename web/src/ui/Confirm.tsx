import { Button } from './Button'
import { Modal } from './Modal'

interface Props {
  question: string
  /** What the button says that goes on. */
  action: string
  /** What the other one says. */
  keep?: string
  onConfirm: () => void
  onClose: () => void
}

/** Asks before something is lost. */
export function Confirm({ question, action, keep = '取消', onConfirm, onClose }: Props) {
  return (
    <Modal label={question} className="confirm" onClose={onClose}>
      <p>{question}</p>
      <footer>
        <Button data-initial-focus onClick={onClose}>
          {keep}
        </Button>
        <Button
          kind="outline"
          onClick={() => {
            onConfirm()
            onClose()
          }}
        >
          {action}
        </Button>
      </footer>
    </Modal>
  )
}
