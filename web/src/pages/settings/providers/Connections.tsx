import { ChevronDown, ChevronUp, GripVertical } from 'lucide-react'
import { useState } from 'react'
import type { ApiConnection } from '../../../api/settings'
import { characterCount } from '../../../model/text'
import { megabytes } from '../../../store/settings/connection-form'
import { authModes, keyText, lockedKeyNote } from '../../../store/settings/gateways'
import { movedTo } from '../../../store/settings/routes'
import { Button } from '../../../ui/Button'
import { EditableName } from '../../../ui/EditableName'
import { ErrorLine } from '../../../ui/Field'
import { Icon } from '../../../ui/Icon'
import { Switch } from '../../../ui/Switch'
import { useSortable } from '../../../ui/sortable'
import type { Actions } from '../../../ui/use-actions'
import './connections.css'

interface Props {
  connections: ApiConnection[]
  actions: Actions
  onRename: (connection: ApiConnection, name: string) => Promise<boolean>
  onSwitch: (connection: ApiConnection) => void
  onOrder: (ids: string[]) => Promise<boolean>
  onReadModels: (connection: ApiConnection) => void
  onEdit: (connection: ApiConnection) => void
  onDelete: (connection: ApiConnection) => void
}

const longestName = 80

const idOf = ({ id }: ApiConnection) => id

export function Connections(props: Props) {
  const { connections, actions, onOrder } = props
  const [isOpen, setOpen] = useState(true)
  /** The order just asked for, until the server has answered. */
  const [order, setOrder] = useState<ApiConnection[] | null>(null)
  const shown = order ?? connections
  const sortable = useSortable({
    ids: shown.map(idOf),
    disabled: actions.busy.size > 0,
    onMove: async (id, targetId) => {
      const moved = movedTo(shown, idOf, id, targetId)
      setOrder(moved)
      await onOrder(moved.map(idOf))
      setOrder(null)
    },
  })

  return (
    <section className="connections">
      <button
        type="button"
        className="section-toggle"
        aria-expanded={isOpen}
        onClick={() => setOpen(!isOpen)}
      >
        <h2>管理 API 连接</h2>
        <span className="num muted">{connections.length}</span>
        <Icon of={isOpen ? ChevronUp : ChevronDown} />
      </button>
      {connections.some(({ isKeyLocked }) => isKeyLocked) && <ErrorLine>{lockedKeyNote}</ErrorLine>}
      {isOpen && (
        <table className="ledger">
          <thead>
            <tr>
              <th>
                <span className="unseen">排序</span>
              </th>
              <th>API 名称</th>
              <th>接口地址</th>
              <th>API 密钥</th>
              <th>鉴权 / 阈值</th>
              <th>启用</th>
              <th>操作</th>
            </tr>
          </thead>
          <tbody>
            {shown.map(connection => (
              <tr
                key={connection.id}
                aria-busy={actions.busy.has(`models ${connection.id}`)}
                {...sortable.row(connection.id)}
              >
                <td>
                  <button
                    type="button"
                    aria-label={`移动 ${connection.name}`}
                    {...sortable.handle(connection.id)}
                  >
                    <Icon of={GripVertical} />
                  </button>
                </td>
                <ConnectionCells {...props} connection={connection} />
              </tr>
            ))}
          </tbody>
        </table>
      )}
    </section>
  )
}

function ConnectionCells({
  connection,
  actions: { busy },
  onRename,
  onSwitch,
  onReadModels,
  onEdit,
  onDelete,
}: Props & { connection: ApiConnection }) {
  const { id, name, baseUrl, enabled, boundModelCount } = connection
  const isBusy = busy.size > 0
  const isReading = busy.has(`models ${id}`)
  const { authMode, authHeaderName, maxImageBytes } = connection
  const mode = authModes.find(({ value }) => value === authMode)?.label ?? authMode
  return (
    <>
      <td>
        <EditableName
          name={name}
          label="API 名称"
          className="connection-name clip"
          title="重命名"
          disabled={isBusy}
          onRename={async next => {
            const isLong = characterCount(next) > longestName
            if (isLong) return `API 名称不能超过 ${longestName} 个字符`
            // The page says what went wrong.
            return (await onRename(connection, next)) ? null : ''
          }}
        >
          {name}
        </EditableName>
        <small className="num">已绑定 {boundModelCount} 个模型</small>
      </td>
      <td className="secondary clip" title={baseUrl}>
        {baseUrl}
      </td>
      <td className="secondary num clip">{keyText(connection)}</td>
      <td>
        <div className="clip">{authMode === 'custom-header' ? authHeaderName : mode}</div>
        <small className="num">
          {maxImageBytes ? `单图 ≤ ${megabytes(maxImageBytes)} MB` : '参考图自动'}
        </small>
      </td>
      <td>
        <Switch checked={enabled} disabled={isBusy} onChange={() => onSwitch(connection)}>
          {enabled ? '已启用' : '已停用'}
        </Switch>
      </td>
      <td>
        <Button
          busy={isReading}
          disabled={isBusy && !isReading}
          onClick={() => onReadModels(connection)}
        >
          获取模型
        </Button>
        <Button disabled={isBusy} onClick={() => onEdit(connection)}>
          编辑
        </Button>
        <Button disabled={isBusy} onClick={() => onDelete(connection)}>
          删除
        </Button>
      </td>
    </>
  )
}
