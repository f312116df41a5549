import { Pencil } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import { renameCanvas } from '../../api/canvases'
import { messageOf, RequestError } from '../../api/request'
import type { CanvasDocument } from '../../model/types'
import { ErrorLine } from '../../ui/Field'
import { Icon } from '../../ui/Icon'
import { isComposing } from '../../ui/keys'
import { TextField } from '../../ui/TextField'

interface Props {
  canvas: CanvasDocument
  request: typeof fetch
  onChange: (canvas: CanvasDocument) => void
}

/** The name of a canvas; a click turns it into a field. */
export function CanvasTitle({ canvas, request, onChange }: Props) {
  const [isOpen, setOpen] = useState(false)
  const button = useRef<HTMLButtonElement>(null)
  const refocus = useRef(false)

  useEffect(() => {
    if (!isOpen && refocus.current) button.current?.focus()
    refocus.current = false
  }, [isOpen])

  if (isOpen) {
    const close = (byKey: boolean) => {
      refocus.current = byKey
      setOpen(false)
    }
    return <Renaming canvas={canvas} request={request} onChange={onChange} onClose={close} />
  }
  return (
    <button
      ref={button}
      type="button"
      className="rename"
      aria-label={`重命名画布 ${canvas.title}`}
      title={canvas.title}
      onClick={() => setOpen(true)}
    >
      <span className="clip num">{canvas.title}</span>
      <Icon of={Pencil} />
    </button>
  )
}

function Renaming({
  canvas,
  request,
  onChange,
  onClose,
}: Props & { onClose: (byKey: boolean) => void }) {
  const [name, setName] = useState(canvas.title)
  const [error, setError] = useState('')
  const [isSaving, setSaving] = useState(false)

  const save = async (byKey: boolean) => {
    if (isSaving) return
    const title = name.trim()
    if (!title && byKey) return setError('请输入画布名称')
    if (!title || title === canvas.title) return onClose(byKey)
    setSaving(true)
    setError('')
    try {
      onChange(await renameCanvas(request, canvas, title))
      onClose(byKey)
    } catch (failure) {
      const newer = failure instanceof RequestError && failure.status === 409 && failure.body.canvas
      if (newer) onChange(newer as CanvasDocument)
      setError(
        newer ? '画布已在别处更新，请确认名称后重新保存' : messageOf(failure, '画布名称保存失败'),
      )
      setSaving(false)
    }
  }

  return (
    <div className="renaming">
      <TextField
        aria-label="画布名称"
        autoFocus
        maxLength={100}
        value={name}
        readOnly={isSaving}
        invalid={error !== ''}
        onFocus={event => event.target.select()}
        onChange={event => setName(event.target.value)}
        onBlur={() => {
          if (!error) save(false)
        }}
        onKeyDown={event => {
          if (isComposing(event)) return
          if (event.key === 'Enter') save(true)
          if (event.key === 'Escape' && !isSaving) onClose(true)
        }}
      />
      <ErrorLine>{error}</ErrorLine>
    </div>
  )
}
