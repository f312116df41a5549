import { useState } from 'react'
import { messageOf } from '../../api/request'
import { changeNode } from '../../canvas/commands/cards'
import { useEditor, useOpen } from '../../canvas/editor'
import { portValue } from '../../model/flow/values'
import { audioRevision } from '../../model/media/audio-revision'
import { newId } from '../../model/new-id'
import { writeDown } from '../../runs/transcription'
import { useGraph } from '../../store/use-session'
import { Button } from '../../ui/Button'
import { CardActions } from '../CardActions'
import type { CardProps } from '../card'
import { useFace } from '../Face'
import { useIsNear } from '../Picture'
import { Placeholder } from '../Placeholder'
import { AudioPlayer } from './AudioPlayer'

/** A sound as its edit leaves it. */
export function AudioCard({ node, isEditable, hasActions }: CardProps) {
  const editor = useEditor()
  const { session, request } = editor
  const sound = useGraph(session, graph => portValue(graph, node.id, 'output'))
  const isEdited = useOpen('sound', node.id) !== undefined
  const [isBusy, setBusy] = useState(false)
  const isNear = useIsNear(node)
  const face = useFace(node.id)
  const [assetId] = sound.assetIds
  const edit = sound.audioEdit
  if (!assetId) {
    return (
      <div ref={face} className="audio-face">
        <Placeholder node={node} isEditable={isEditable}>
          选择本地文件
        </Placeholder>
      </div>
    )
  }

  const title = node.title || '未命名素材'
  const address = editor.assetUrl(assetId)
  const edited = edit && { nodeId: node.id, audioRevision: audioRevision(edit) }
  const openEditor = () => editor.open({ what: 'sound', id: node.id, copyId: newId() })
  const writeText = async () => {
    const { canvasId } = session.state.getState()
    if (!canvasId) return
    setBusy(true)
    try {
      const transcript = await writeDown(request, canvasId, { assetId, ...edited })
      changeNode(editor, node.id, item => ({ ...item, transcript }), 'transcript')
      editor.notify('转写已保存，可从文字端口输出')
    } catch (error) {
      editor.notify(messageOf(error, '转写失败'))
    } finally {
      setBusy(false)
    }
  }

  return (
    <>
      <div ref={face} className="audio-face">
        <AudioPlayer
          title={title}
          address={address}
          assetId={assetId}
          edit={edit}
          isWanted={isNear}
          isSuspended={isEdited}
          onEdit={isEditable ? openEditor : undefined}
        />
      </div>
      <CardActions
        isShown={hasActions}
        box={node}
        download={
          edited
            ? { address: withRevision(address, edited), name: 'edited-audio.wav' }
            : { address }
        }
      >
        {isEditable && (
          <>
            <Button onClick={openEditor}>编辑音频</Button>
            <Button title="AI 转文字" busy={isBusy} onClick={writeText}>
              转写
            </Button>
          </>
        )}
      </CardActions>
    </>
  )
}

/** The file that the server makes of an edit. */
function withRevision(
  address: string,
  { nodeId, audioRevision }: { nodeId: string; audioRevision: string },
): string {
  const query = new URLSearchParams({ audioNodeId: nodeId, audioRevision })
  return `${address}${address.includes('?') ? '&' : '?'}${query}`
}
