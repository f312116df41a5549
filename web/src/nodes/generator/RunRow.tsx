import { useEditor } from '../../canvas/editor'
import { nodeResolution } from '../../model/models/traits'
import { dataText } from '../../model/nodes/node-data'
import { describeProgress } from '../../runs/progress'
import { useSession } from '../../store/use-session'
import { Button } from '../../ui/Button'
import { ErrorLine } from '../../ui/Field'
import type { PanelProps } from './panel'

/** How the node stands, what a run costs, and the button that begins or ends one. */
export function RunRow({
  node,
  model,
  isEditable,
  isSelected,
}: PanelProps & { isSelected: boolean }) {
  const { session, runner } = useEditor()
  const progress = useSession(session, state => state.runs.get(node.id))
  const hasRequest = dataText(node, 'requestId') !== ''
  const price = model?.imagePricesYuan?.[nodeResolution(node, model)]
  const mayRun = isEditable && (node.kind === 'ai-tts' || model !== undefined || hasRequest)
  const { label, detail } = describeProgress(progress)
  const resting =
    node.status === 'stale' ? '输入已更新' : node.status === 'ready' ? '结果已保存' : '手动运行'
  return (
    <>
      {node.status === 'queued' && !progress ? (
        <p className="ticket-hint">{node.error}</p>
      ) : (
        <ErrorLine>{node.error}</ErrorLine>
      )}
      <div className="ticket-run">
        <p className="num" role="status">
          {progress ? label : resting}
          {price != null && ` · ¥${price}`}
          {progress && detail && (
            <small>
              {detail.split(' · ').map(part => (
                <span key={part}>{part}</span>
              ))}
            </small>
          )}
        </p>
        {progress ? (
          <Button kind="outline" onClick={() => runner.stop(node.id)}>
            停止等待
          </Button>
        ) : (
          <Button
            kind={isSelected ? 'seal' : 'outline'}
            disabled={!mayRun}
            onClick={() => runner.run(node.id)}
          >
            {hasRequest ? '查询已有任务' : '运行'}
          </Button>
        )}
      </div>
    </>
  )
}
