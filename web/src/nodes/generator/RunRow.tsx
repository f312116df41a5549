import { orderAgain, runNode } from '../../canvas/commands/run'
import { useBusy, useEditor } from '../../canvas/editor'
import { orderedCount } from '../../model/flow/ordered-count'
import { imageOptionsOf } from '../../model/models/capabilities'
import { nodeResolution } from '../../model/models/traits'
import { isImageKind } from '../../model/nodes/kinds'
import { dataNumber } from '../../model/nodes/node-data'
import { formatYuan, perLayer } from '../../model/price'
import { describeProgress } from '../../runs/progress'
import { useGraph, useSession } from '../../store/use-session'
import { Button } from '../../ui/Button'
import { classes } from '../../ui/classes'
import { ErrorLine } from '../../ui/Field'
import { useIsFresh } from '../../ui/use-fresh'
import { Elapsed } from '../picture/status'
import type { PanelProps } from './panel'

const acts = { no: '运行', waiting: '停止等待', ordered: '查询已有任务' } as const

/** How the node stands, what a run costs, and the button that begins or ends one. */
export function RunRow({
  node,
  model,
  isEditable,
  isSelected,
}: PanelProps & { isSelected: boolean }) {
  const editor = useEditor()
  const { session, work } = editor
  const progress = useSession(session, state => state.runs.get(node.id))
  const busy = useBusy(node)
  const isFresh = useIsFresh(busy)
  const price = model?.imagePricesYuan?.[nodeResolution(node, model)]
  const isPicture = isImageKind(node.kind)
  const count = useGraph(session, graph => orderedCount(graph, node))
  const unit =
    imageOptionsOf(node).operation === 'layers' ? perLayer : count > 1 ? ` × ${count}` : ''
  // Pictures have a sheet that waits for them and tells the time.
  const isTimed =
    !isPicture && busy === 'waiting' && dataNumber(node, 'generationStartedAt') !== undefined
  const mayRun = isEditable && (node.kind === 'ai-tts' || model !== undefined || busy !== 'no')
  const { label, detail } = describeProgress(progress)
  const kind = isSelected ? 'seal' : 'outline'
  const run = () => runNode(editor, node.id)
  const mayOrderAgain = busy === 'ordered' && node.data?.outcomeUnknown === true
  const hint = progress ? progress.message : node.error
  // Only what the buttons would order has a price.
  const priced = mayOrderAgain ? ' · 重新生成 ' : busy !== 'ordered' && ' · '
  const resting =
    busy === 'ordered'
      ? '查询不会再次付费'
      : node.status === 'stale'
        ? '输入已更新'
        : node.status === 'ready'
          ? '结果已保存'
          : '手动运行'
  return (
    <>
      {node.status === 'error' ? (
        <ErrorLine>{node.error}</ErrorLine>
      ) : (
        hint && <p className="ticket-hint">{hint}</p>
      )}
      <div className={classes('ticket-run', mayOrderAgain && 'is-wide')} data-writes-on="nowhere">
        <p className="num" role="status">
          {progress ? label : resting}
          {price != null && priced && `${priced}${formatYuan(price)}${unit}`}
          {isTimed && (
            <small>
              <Elapsed node={node} isRunning />
            </small>
          )}
          {progress && detail && !progress.message && (
            <small>
              {detail.split(' · ').map(part => (
                <span key={part}>{part}</span>
              ))}
            </small>
          )}
        </p>
        {mayOrderAgain && (
          <Button disabled={!isEditable} onClick={() => orderAgain(editor, node.id)}>
            重新生成
          </Button>
        )}
        {/* One button for all, so that it keeps the focus. */}
        <Button
          key="run"
          kind={busy === 'no' ? kind : busy === 'ordered' ? 'seal' : 'outline'}
          disabled={busy !== 'waiting' && !mayRun}
          held={isFresh}
          onClick={busy === 'waiting' ? () => work.stop(node.id) : run}
        >
          {acts[busy]}
        </Button>
      </div>
    </>
  )
}
