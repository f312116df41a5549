import { useState } from 'react'
import { messageOf } from '../../api/request'
import { adoptShownPreview } from '../../canvas/commands/local-previews'
import { useEditor } from '../../canvas/editor'
import type { DataflowNode } from '../../model/types'
import { Button } from '../../ui/Button'

/** Keeps the result of a local edit that the card only shows so far. */
export function AdoptButton({ node }: { node: DataflowNode }) {
  const editor = useEditor()
  const [isBusy, setBusy] = useState(false)
  const isPending = node.kind === 'image-display' && node.data?.localImagePendingAdoption === true
  if (!isPending || node.status !== 'ready') return null

  const failure = '局部编辑预览未能保存，请重试'
  const adopt = async () => {
    setBusy(true)
    try {
      if (!(await adoptShownPreview(editor, node.id))) editor.notify(failure)
    } catch (error) {
      editor.notify(messageOf(error, failure))
    } finally {
      setBusy(false)
    }
  }
  return (
    <Button
      kind="seal"
      className="print-adopt"
      aria-label="采用局部编辑结果"
      title="采用后可堆叠此图像"
      busy={isBusy}
      onClick={adopt}
    >
      {isBusy ? '保存中…' : '采用'}
    </Button>
  )
}
