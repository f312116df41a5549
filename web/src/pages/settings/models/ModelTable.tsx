import { CircleAlert, RefreshCw } from 'lucide-react'
import { memo } from 'react'
import type { ModelRoute, ServiceModel, SettingsView } from '../../../api/settings'
import { priceLabel } from '../../../store/settings/prices'
import { connectionTest, issueOf, routesOf } from '../../../store/settings/routes'
import { Button } from '../../../ui/Button'
import { Icon } from '../../../ui/Icon'
import { Switch } from '../../../ui/Switch'
import type { Actions } from '../../../ui/use-actions'
import { RouteSelect } from './RouteSelect'

/** What a row can ask for. */
export type RowActions = {
  open: (modelId: string | null) => void
  toggle: (model: ServiceModel) => void
  changeRoutes: (model: ServiceModel, routes: ModelRoute[], isOn?: boolean) => Promise<boolean>
  price: (model: ServiceModel) => void
  edit: (model: ServiceModel) => void
  remove: (model: ServiceModel) => void
}

interface Shared {
  isImageSeries: boolean
  hasCustom: boolean
  connectionFilter: string
  view: SettingsView
  /** Must stay the same object, or every row is drawn again at every key. */
  on: RowActions
}

interface Props extends Shared {
  models: ServiceModel[]
  /** How many there are without a filter. */
  total: number
  emptyText: string
  actions: Actions
  /** The model whose connections are open. */
  routing: string | null
  onRefresh: () => void
}

export function ModelTable(props: Props) {
  const { models, total, emptyText, actions, routing, onRefresh, ...shared } = props
  const { isImageSeries, hasCustom, connectionFilter } = shared
  return (
    <>
      <table className="ledger">
        <thead>
          <tr>
            <th>模型</th>
            <th className="is-switch">启用</th>
            <th className="is-routes">主用 / 备用 API</th>
            {isImageSeries && (
              <th className="is-price">{connectionFilter === 'all' ? '主用单价' : '线路单价'}</th>
            )}
            {hasCustom && <th className="is-custom">操作</th>}
          </tr>
        </thead>
        <tbody>
          {models.map(model => (
            <ModelRow
              key={model.id}
              {...shared}
              model={model}
              isOpen={routing === model.id}
              error={routing === model.id ? actions.error : ''}
              isSaving={actions.busy.has(`model ${model.id}`)}
            />
          ))}
        </tbody>
      </table>
      {models.length === 0 && <p className="page-note">{emptyText}</p>}
      <footer className="table-sum">
        <span className="num">
          {models.length < total && `显示 ${models.length} 项 · `}共 {total} 个模型
        </span>
        <Button icon={RefreshCw} busy={actions.busy.has('refresh')} onClick={onRefresh}>
          刷新列表
        </Button>
      </footer>
    </>
  )
}

interface RowProps extends Shared {
  model: ServiceModel
  isOpen: boolean
  error: string
  isSaving: boolean
}

const ModelRow = memo(function ModelRow(props: RowProps) {
  const { model, view, isOpen, error, isSaving, on } = props
  const { isImageSeries, hasCustom, connectionFilter } = props
  const { id, label, upstreamModelId, builtin, enabled } = model
  const routes = routesOf(view, id)
  const issue = issueOf(view, model)
  const isWanted = connectionTest(view, connectionFilter)
  const priced = routes.find(({ connectionId }) => isWanted(connectionId))
  return (
    <tr>
      <td title={upstreamModelId}>
        <div className="model-name">
          <span className="clip">{label}</span>
          {!builtin && <small>自定义</small>}
        </div>
        {issue ? (
          <small className="issue">
            <Icon of={CircleAlert} />
            {issue}
          </small>
        ) : (
          <small className="clip">{upstreamModelId}</small>
        )}
      </td>
      <td title={routes.length || enabled ? undefined : '请先在右侧选择主用 API'}>
        <Switch
          label={`启用 ${label}`}
          checked={enabled}
          disabled={routes.length === 0 && !enabled}
          onChange={() => on.toggle(model)}
        />
      </td>
      <td>
        <RouteSelect
          model={model}
          view={view}
          isOpen={isOpen}
          error={error}
          isSaving={isSaving}
          onOpen={open => on.open(open ? id : null)}
          onChange={(next, isOn) => on.changeRoutes(model, next, isOn)}
        />
      </td>
      {isImageSeries && (
        <td className="is-price num">
          {priced ? (
            <button
              type="button"
              aria-label={`设置 ${label} 的价格`}
              onClick={() => on.price(model)}
            >
              {priceLabel(priced.imagePricesYuan)}
            </button>
          ) : (
            <span title="请先绑定 API">—</span>
          )}
        </td>
      )}
      {hasCustom && (
        <td>
          {!builtin && (
            <>
              <Button disabled={isSaving} onClick={() => on.edit(model)}>
                编辑
              </Button>
              <Button disabled={isSaving} onClick={() => on.remove(model)}>
                删除
              </Button>
            </>
          )}
        </td>
      )}
    </tr>
  )
})
