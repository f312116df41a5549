import { Pencil } from 'lucide-react'
import { renameCanvas } from '../../api/canvases'
import { messageOf, RequestError } from '../../api/request'
import type { CanvasDocument } from '../../model/types'
import { EditableName } from '../../ui/EditableName'
import { Icon } from '../../ui/Icon'

interface Props {
  canvas: CanvasDocument
  request: typeof fetch
  onChange: (canvas: CanvasDocument) => void
}

/** The name of a canvas; a click turns it into a field. */
export function CanvasTitle({ canvas, request, onChange }: Props) {
  const rename = async (title: string) => {
    try {
      onChange(await renameCanvas(request, canvas, title))
      return null
    } catch (failure) {
      const newer = failure instanceof RequestError && failure.status === 409 && failure.body.canvas
      if (!newer) return messageOf(failure, '画布名称保存失败')
      onChange(newer as CanvasDocument)
      return '画布已在别处更新，请确认名称后重新保存'
    }
  }
  return (
    <EditableName
      name={canvas.title}
      label="画布名称"
      missing="请输入画布名称"
      maxLength={100}
      onRename={rename}
      className="rename"
      aria-label={`重命名画布 ${canvas.title}`}
      title={canvas.title}
    >
      <span className="clip num">{canvas.title}</span>
      <Icon of={Pencil} />
    </EditableName>
  )
}
