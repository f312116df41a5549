import { X } from 'lucide-react'
import type { ReactNode } from 'react'
import { IconButton } from '../ui/Button'
import { classes } from '../ui/classes'
import { Modal } from '../ui/Modal'
import './panel.css'

interface Props {
  title: string
  /** Says which one of several it is; read aloud with the title. */
  subject?: string
  closeLabel?: string
  onClose: () => void
  onKey?: (event: React.KeyboardEvent) => void
  className?: string
  /** Beside the title. */
  tools?: ReactNode
  footer?: ReactNode
  children: ReactNode
}

/** The sheet on which one medium is worked on, over the canvas. */
export function Panel(props: Props) {
  const { title, subject, closeLabel = '关闭', onClose, onKey, className, tools, footer } = props
  return (
    <Modal
      label={subject ? `${title}：${subject}` : title}
      className={classes('editor-panel', className)}
      firm
      onClose={onClose}
      onKey={onKey}
    >
      <header>
        <h2 className="panel-title">{title}</h2>
        <p className="clip muted">{subject}</p>
        {tools}
        <IconButton icon={X} label={closeLabel} onClick={onClose} />
      </header>
      <div className="editor-body">{props.children}</div>
      {footer && <footer>{footer}</footer>}
    </Modal>
  )
}
