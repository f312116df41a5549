import { Check, Share2 } from 'lucide-react'
import { useEffect, useState } from 'react'
import { publishMedia, publishPrompt } from '../api/library'
import { messageOf } from '../api/request'
import { useEditor } from '../canvas/editor'
import type { Id } from '../model/types'
import { IconButton } from '../ui/Button'
import { classes } from '../ui/classes'
import './share-button.css'

type Props =
  | { prompt: string; media?: undefined }
  | { media: { assetId: Id; isVideo?: boolean }; prompt?: undefined }

const failure = '分享失败：'
/** How long a success is shown. */
const doneTime = 1400

/** Publishes a prompt, or a picture or film of this canvas, to the shared library. */
export function ShareButton({ prompt, media }: Props) {
  const editor = useEditor()
  const [state, setState] = useState<'ready' | 'busy' | 'done'>('ready')
  useEffect(() => {
    if (state !== 'done') return
    const timer = setTimeout(setState, doneTime, 'ready')
    return () => clearTimeout(timer)
  }, [state])
  if (!media && !prompt.trim()) return null

  const what = media ? '素材' : '提示词'
  const share = async () => {
    const { session, request } = editor
    const { status, canvasId } = session.state.getState()
    if (status.startsWith(failure)) editor.notify('')
    setState('busy')
    try {
      if (media) await publishMedia(request, canvasId ?? '', media.assetId, media.isVideo === true)
      else await publishPrompt(request, prompt)
      setState('done')
      // One click is enough, and may have been meant for the button beside it.
      editor.notify(`${what}已分享到共享资源库，其他电脑也能看到；可在那里删除`, {
        isSuccess: true,
      })
    } catch (error) {
      editor.notify(failure + messageOf(error, '请稍后重试'))
      setState('ready')
    }
  }

  const labels = {
    ready: `分享${what}`,
    busy: `正在分享${what}`,
    done: '已分享到共享资源库',
  }
  return (
    <IconButton
      icon={state === 'done' ? Check : Share2}
      label={labels[state]}
      className={classes('share', `is-${state}`)}
      busy={state === 'busy'}
      onClick={state === 'ready' ? share : undefined}
    />
  )
}
