import { useStore } from 'zustand'
import { openExpansion } from '../../canvas/commands/expand'
import { repeatEdit } from '../../canvas/commands/let-go'
import { useEditor } from '../../canvas/editor'
import { dataText } from '../../model/nodes/node-data'
import type { DataflowNode } from '../../model/types'
import type { EditAction } from '../../runs/edits/picture-edits'
import { Button } from '../../ui/Button'
import { ErrorLine } from '../../ui/Field'
import { RegisterMark } from '../../ui/RegisterMark'
import { useIsFresh } from '../../ui/use-fresh'
import { repeatLabel } from './repeat-label'
import { Elapsed, type PictureStatus } from './status'
import './waiting.css'

interface Props {
  node: DataflowNode
  status: PictureStatus
  isEditable: boolean
}

/** The empty sheet on which a picture will appear. */
export function Waiting({ node, status, isEditable }: Props) {
  const editor = useEditor()
  const { models } = useStore(editor.catalog.state)
  const { text, detail, isRunning, isLost } = status
  const isFresh = useIsFresh(isRunning)
  const isOver = dataText(node, 'generationRequestId') === ''
  const control = (action: EditAction) => () => editor.edits.control(node.id, action)
  return (
    <div className="waiting">
      <RegisterMark />
      <div>
        <b role="status">{text || '等待生成结果'}</b>
        <p className="num">
          <span>{detail}</span>
          {!isLost && <Elapsed node={node} isRunning={isRunning} />}
        </p>
        {node.status === 'error' ? (
          <ErrorLine>{node.error}</ErrorLine>
        ) : (
          node.error && <p>{node.error}</p>
        )}
      </div>
      {isEditable && dataText(node, 'imageEditJob') && (
        <div>
          {isRunning ? (
            <Button key="stop" kind="outline" held={isFresh} onClick={control('stop')}>
              停止等待
            </Button>
          ) : (
            !isOver && (
              <Button key="query" kind="outline" held={isFresh} onClick={control('query')}>
                查询结果
              </Button>
            )
          )}
          {(node.status === 'error' || (isOver && !isRunning)) && (
            <Button
              title="重新提交一次生成请求"
              held={isFresh}
              // The button stays, and each click orders one more: a double click means one.
              onClick={({ detail }) => detail < 2 && repeatEdit(editor, node.id)}
            >
              {repeatLabel(node, models)}
            </Button>
          )}
          {node.kind === 'image-expand' && !isRunning && (
            <Button held={isFresh} onClick={() => openExpansion(editor, node.id)}>
              调整范围
            </Button>
          )}
        </div>
      )}
    </div>
  )
}
