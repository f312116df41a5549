import { transcribeCard } from '../../canvas/commands/transcribe'
import { useBusy, useEditor, useOpen } from '../../canvas/editor'
import { portValue } from '../../model/flow/values'
import { audioRevision } from '../../model/media/audio-revision'
import { newId } from '../../model/new-id'
import { useGraph } from '../../store/use-session'
import { Button } from '../../ui/Button'
import { useIsFresh } from '../../ui/use-fresh'
import { CardActions } from '../CardActions'
import type { CardProps } from '../card'
import { useFace } from '../Face'
import { MediaSteps } from '../MediaSteps'
import { useIsNear } from '../Picture'
import { Placeholder } from '../Placeholder'
import { AudioPlayer } from './AudioPlayer'

/** A sound as its edit leaves it. */
export function AudioCard({ node, isEditable, hasActions }: CardProps) {
  const editor = useEditor()
  const { session } = editor
  const sound = useGraph(session, graph => portValue(graph, node.id, 'output'))
  const isEdited = useOpen('sound', node.id) !== undefined
  const isBusy = useBusy(node) === 'waiting'
  const isFresh = useIsFresh(isBusy)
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
            : { address, name: title }
        }
      >
        {isEditable && (
          <>
            <MediaSteps node={node} />
            <Button onClick={openEditor}>编辑音频</Button>
            <Button
              title={node.transcript ? '转写已保存，可从文字端口输出' : 'AI 转文字'}
              busy={isBusy}
              held={isFresh}
              onClick={() => transcribeCard(editor, node.id, { assetId, ...edited })}
            >
              {node.transcript ? '重新转写' : '转写'}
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
