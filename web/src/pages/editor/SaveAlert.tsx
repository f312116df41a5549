import { CircleAlert, X } from 'lucide-react'
import { useState } from 'react'
import type { CanvasSession } from '../../store/session'
import { useSession } from '../../store/use-session'
import { Button, IconButton } from '../../ui/Button'
import { Icon } from '../../ui/Icon'

/** Stays until a save succeeds or the user has read it; the next failure shows it again. */
export function SaveAlert({ session }: { session: CanvasSession }) {
  const error = useSession(session, state => state.saveError)
  const [isSaving, setSaving] = useState(false)
  const [closed, setClosed] = useState<typeof error>(null)
  if (!error || error === closed) return null

  const retry = async () => {
    setSaving(true)
    await session.retrySave()
    setSaving(false)
  }
  return (
    <div className="bar save-alert" role="alert" data-writes-on="everywhere">
      <Icon of={CircleAlert} />
      <span>{error.conflict ? error.message : '修改尚未保存'}</span>
      {!error.conflict && (
        <>
          <small>{error.message}</small>
          <Button kind="outline" busy={isSaving} onClick={retry}>
            {isSaving ? '保存中…' : '重试保存'}
          </Button>
        </>
      )}
      <IconButton icon={X} label="关闭提示" onClick={() => setClosed(error)} />
    </div>
  )
}
