import { Button } from './Button'
import { ErrorLine } from './Field'
import { Modal } from './Modal'
import { useActions } from './use-actions'

interface Words {
  question: string
  /** What the button says that goes on. */
  action: string
  /** What the other one says. */
  keep?: string
}

interface Props extends Words {
  onConfirm: () => void
  onClose: () => void
}

/** Asks before something is lost. */
export function Confirm({ onConfirm, onClose, ...words }: Props) {
  const confirm = () => {
    onConfirm()
    onClose()
  }
  return <Question {...words} onConfirm={confirm} onClose={onClose} />
}

interface DeletionProps extends Omit<Words, 'action'> {
  onDelete: () => Promise<unknown>
  onClose: () => void
}

/** Asks before something is deleted, and stays until it is gone: a refusal is read where it was asked for. */
export function ConfirmDeletion({ onDelete, onClose, ...words }: DeletionProps) {
  const { busy, error, run } = useActions()
  const remove = async () => {
    if (await run('delete', onDelete, '删除失败，请重试')) onClose()
  }
  return (
    <Question
      {...words}
      action="删除"
      busy={busy.size > 0}
      error={error}
      onConfirm={remove}
      onClose={onClose}
    />
  )
}

function Question({
  question,
  action,
  keep = '取消',
  busy,
  error,
  onConfirm,
  onClose,
}: Props & { busy?: boolean; error?: string }) {
  return (
    <Modal label={question} className="confirm" onClose={onClose}>
      <p>{question}</p>
      <ErrorLine>{error}</ErrorLine>
      <footer>
        <Button data-initial-focus onClick={onClose}>
          {keep}
        </Button>
        <Button kind="outline" busy={busy} onClick={onConfirm}>
          {action}
        </Button>
      </footer>
    </Modal>
  )
}
