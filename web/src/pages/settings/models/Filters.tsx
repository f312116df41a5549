import { Plus, Search } from 'lucide-react'
import type { ServiceModel, SettingsView } from '../../../api/settings'
import { connectionChoices, connectionTest, routesOf } from '../../../store/settings/routes'
import { Button } from '../../../ui/Button'
import { Select } from '../../../ui/Select'
import { TextField } from '../../../ui/TextField'

export interface ModelFilter {
  search: string
  state: string
  connection: string
}

export const allModels: ModelFilter = { search: '', state: 'all', connection: 'all' }

const states = [
  { value: 'all', label: '全部状态' },
  { value: 'enabled', label: '已启用' },
  { value: 'disabled', label: '未启用' },
  { value: 'unbound', label: '未绑定 API' },
]

export function modelTest(view: SettingsView, { search, state, connection }: ModelFilter) {
  const wanted = search.trim().toLowerCase()
  const isWanted = connectionTest(view, connection)
  return ({ id, label, upstreamModelId, enabled }: ServiceModel): boolean => {
    const routes = routesOf(view, id)
    if (state === 'unbound' && routes.length > 0) return false
    if (state === 'enabled' && !enabled) return false
    if (state === 'disabled' && enabled) return false
    if (connection !== 'all' && !routes.some(route => isWanted(route.connectionId))) return false
    return `${label}\n${id}\n${upstreamModelId}`.toLowerCase().includes(wanted)
  }
}

interface Props {
  view: SettingsView
  filter: ModelFilter
  onFilter: (filter: ModelFilter) => void
  isBinding: boolean
  /** Without it, or without `onPrices`, the button is left out. */
  onBind?: () => void
  onPrices?: () => void
  onAdd: () => void
}

export function Filters({ view, filter, onFilter, isBinding, onBind, onPrices, onAdd }: Props) {
  return (
    <div className="filters">
      <TextField
        type="search"
        icon={Search}
        placeholder="搜索模型"
        aria-label="搜索模型"
        value={filter.search}
        onChange={event => onFilter({ ...filter, search: event.target.value })}
      />
      <Select
        label="状态"
        options={states}
        value={filter.state}
        onChange={state => onFilter({ ...filter, state })}
      />
      <Select
        label="服务商"
        minWidth={220}
        options={[{ value: 'all', label: '全部服务商' }, ...connectionChoices(view)]}
        value={filter.connection}
        onChange={connection => onFilter({ ...filter, connection })}
      />
      <span>
        {onBind && (
          <Button aria-expanded={isBinding} onClick={onBind}>
            批量绑定
          </Button>
        )}
        {onPrices && <Button onClick={onPrices}>价格设置</Button>}
      </span>
      <Button kind="outline" icon={Plus} onClick={onAdd}>
        新增自定义模型
      </Button>
    </div>
  )
}
