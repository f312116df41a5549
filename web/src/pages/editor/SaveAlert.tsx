import { CircleAlert } from 'lucide-react'
import { useState } from 'react'
import type { CanvasSession } from '../../store/session'
import { useSession } from '../../store/use-session'
import { Button } from '../../ui/Button'
import { Icon } from '../../ui/Icon'

/** Stays as long as the last save has failed. */
export function SaveAlert({ session }: { session: CanvasSession }) {
  const error = useSession(session, state => state.saveError)
  const [isSaving, setSaving] = useState(false)
  if (!error) return null

  const retry = async () => {
    setSaving(true)
    await session.retrySave()
    setSaving(false)
  }
  return (
    <div className="bar save-alert" role="alert">
      <Icon of={CircleAlert} />
      {error.conflict ? error.message : '修改尚未保存'}
      {!error.conflict && (
        <>
          <small>{error.message}</small>
          <Button kind="outline" busy={isSaving} onClick={retry}>
            {isSaving ? '保存中…' : '重试保存'}
          </Button>
        </>
      )}
    </div>
  )
}
