import { CircleAlert, Maximize2, Minimize2 } from 'lucide-react'
import { useEditor } from '../../canvas/editor'
import { updateNode } from '../../model/graph/edit'
import { mediaOfKind } from '../../model/models/series'
import { cardHeading, categoryOf, mayFold, shownStatus } from '../../model/nodes/kinds'
import { statusLabel } from '../../model/nodes/run-state'
import { cutText } from '../../model/text'
import type { DataflowNode } from '../../model/types'
import type { RunProgress } from '../../store/session'
import { useSession } from '../../store/use-session'
import { IconButton } from '../../ui/Button'
import { classes } from '../../ui/classes'
import { Icon } from '../../ui/Icon'
import { FamilyChoice, useFamilies } from './FamilyChoice'
import './heading.css'
import { lookOf } from '../../nodes/contents'

/** How much of the result has arrived; nothing while nobody knows. */
function partOf({ receivedBytes = 0, totalBytes }: Partial<RunProgress> = {}): number {
  return totalBytes ? receivedBytes / totalBytes : 0
}

interface Props {
  node: DataflowNode
  /** That the ports beside it take up. */
  rows: number
  isEditable: boolean
}

/** Title, family and status of a node, beside its ports; from afar the same again in large letters. */
export function Heading({ node, rows, isEditable }: Props) {
  const editor = useEditor()
  const run = useSession(editor.session, state => state.runs.get(node.id))
  const isRunning = run !== undefined
  const status = shownStatus(node, isRunning)
  const { title, subtitle } = cardHeading(node, isRunning)
  const families = useFamilies(node)
  const isGenerator = mediaOfKind(node.kind) !== undefined
  const isOneRow = rows === 1
  const family = families.current?.label ?? (node.kind === 'ai-tts' ? subtitle : '')
  const { icon, Status } = lookOf(node.kind)
  const said = Status ? <Status node={node} /> : statusLabel(node, isRunning)
  const isSaid = Status !== undefined || status !== 'idle'

  const toggle = () =>
    editor.edit(graph =>
      updateNode(graph, node.id, item => ({ ...item, collapsed: !item.collapsed })),
    )
  return (
    <header
      className={classes('heading', `is-${categoryOf(node)}`, isOneRow && 'is-one-row')}
      style={{ '--rows': rows } as React.CSSProperties}
      data-status={status}
    >
      <h3 title={isGenerator && isEditable ? '拖动节点' : title}>
        <Icon of={icon} />
        <span className="clip num">{title}</span>
      </h3>
      {isGenerator ? (
        <FamilyChoice node={node} families={families} isEditable={isEditable} />
      ) : (
        family && !(isOneRow && status !== 'idle') && <p className="family clip">{family}</p>
      )}
      {isSaid && (
        <p className="status">
          {status === 'error' ? <Icon of={CircleAlert} /> : <i />}
          {said}
        </p>
      )}
      {mayFold(node.kind) && (
        <IconButton
          className="fold"
          icon={node.collapsed ? Maximize2 : Minimize2}
          label={node.collapsed ? '展开节点' : '简化节点'}
          disabled={!isEditable}
          onClick={toggle}
        />
      )}
      {status === 'running' && (
        <i className="progress" style={{ '--part': partOf(run) } as React.CSSProperties} />
      )}
      <div className={classes('afar', !isGenerator && 'is-low')} aria-hidden="true">
        <Icon of={icon} />
        <b className="num">{cutText(title, 16).replace(' · ', '\n')}</b>
        {isSaid && status !== 'ready' && <span className="status">{said}</span>}
      </div>
    </header>
  )
}
