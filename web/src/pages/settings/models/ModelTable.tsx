import { CircleAlert, RefreshCw } from 'lucide-react'
import type { ModelRoute, ServiceModel, SettingsView } from '../../../api/settings'
import { priceLabel } from '../../../store/settings/prices'
import { connectionTest, issueOf, routesOf } from '../../../store/settings/routes'
import { Button } from '../../../ui/Button'
import { Icon } from '../../../ui/Icon'
import { Switch } from '../../../ui/Switch'
import type { Actions } from '../use-actions'
import { RouteSelect } from './RouteSelect'

interface Props {
  models: ServiceModel[]
  /** How many there are without a filter. */
  total: number
  isImageSeries: boolean
  hasCustom: boolean
  emptyText: string
  isFiltered: boolean
  connectionFilter: string
  view: SettingsView
  actions: Actions
  routing: string | null
  onRouting: (modelId: string | null) => void
  onSwitch: (model: ServiceModel) => void
  onRoutes: (model: ServiceModel, routes: ModelRoute[]) => Promise<boolean>
  onPrice: (model: ServiceModel) => void
  onEdit: (model: ServiceModel) => void
  onDelete: (model: ServiceModel) => void
  onRefresh: () => void
}

export function ModelTable(props: Props) {
  const { models, isImageSeries, hasCustom, emptyText, isFiltered, connectionFilter } = props
  const { actions, onRefresh } = props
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
            <ModelRow key={model.id} {...props} model={model} />
          ))}
        </tbody>
      </table>
      {models.length === 0 && <p className="page-note">{emptyText}</p>}
      <footer className="table-sum">
        <span className="num">
          {isFiltered && `显示 ${models.length} 项 · `}共 {props.total} 个模型
        </span>
        <Button icon={RefreshCw} busy={actions.busy.has('refresh')} onClick={onRefresh}>
          刷新列表
        </Button>
      </footer>
    </>
  )
}

function ModelRow(props: Props & { model: ServiceModel }) {
  const { model, view, actions, isImageSeries, hasCustom, connectionFilter } = props
  const { id, label, upstreamModelId, builtin, enabled } = model
  const routes = routesOf(view, id)
  const issue = issueOf(view, model)
  const isWanted = connectionTest(view, connectionFilter)
  const priced = routes.find(({ connectionId }) => isWanted(connectionId))
  const isSaving = actions.busy.has(`model ${id}`)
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
          onChange={() => props.onSwitch(model)}
        />
      </td>
      <td>
        <RouteSelect
          model={model}
          view={view}
          isOpen={props.routing === id}
          error={actions.error}
          isSaving={isSaving}
          onOpen={open => props.onRouting(open ? id : null)}
          onChange={next => props.onRoutes(model, next)}
        />
      </td>
      {isImageSeries && (
        <td className="is-price num">
          {priced ? (
            <button
              type="button"
              aria-label={`设置 ${label} 的价格`}
              onClick={() => props.onPrice(model)}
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
              <Button disabled={isSaving} onClick={() => props.onEdit(model)}>
                编辑
              </Button>
              <Button disabled={isSaving} onClick={() => props.onDelete(model)}>
                删除
              </Button>
            </>
          )}
        </td>
      )}
    </tr>
  )
}
