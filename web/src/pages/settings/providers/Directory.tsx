import { ChevronRight, Minus, Plus, Search } from 'lucide-react'
import { useState } from 'react'
import type { SettingsView } from '../../../api/settings'
import {
  gatewayOf,
  hasAddress,
  isUsable,
  type Provider,
  type ProviderPreset,
  presets,
  providersOf,
  withoutScheme,
} from '../../../store/settings/gateways'
import { Icon } from '../../../ui/Icon'
import { TextField } from '../../../ui/TextField'
import './directory.css'
import { Glyph } from '../../Glyph'

interface Props {
  view: SettingsView
  onOpen: (provider: Provider) => void
  /** Without a preset the user types the address. */
  onAdd: (preset?: ProviderPreset) => void
}

/** One row for every provider in use, and below them the ones that can be added. */
export function Directory({ view, onOpen, onAdd }: Props) {
  const [isOpen, setOpen] = useState(false)
  const isEmpty = view.connections.length === 0
  const showsPresets = isOpen || isEmpty
  return (
    <>
      <ul className="directory">
        {providersOf(view.connections).map(provider => (
          <li key={provider.gateway}>
            <button type="button" onClick={() => onOpen(provider)}>
              <Glyph name={provider.preset?.name} />
              <ProviderRow provider={provider} view={view} />
              <Icon of={ChevronRight} />
            </button>
          </li>
        ))}
        {!isEmpty && (
          <li>
            <button type="button" aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
              <span className="glyph is-dashed">
                <Icon of={isOpen ? Minus : Plus} />
              </span>
              <span className="lead">{isOpen ? '收起' : '添加服务商'}</span>
            </button>
          </li>
        )}
      </ul>
      {isEmpty && (
        <p className="say">
          选一家服务商，填入它给你的 API 密钥，就可以开始生成。费用由服务商直接收取。
        </p>
      )}
      {showsPresets && <Presets view={view} onAdd={onAdd} />}
    </>
  )
}

function ProviderRow({ provider, view }: { provider: Provider; view: SettingsView }) {
  const { name, gateway, connections } = provider
  const ids = new Set(connections.map(({ id }) => id))
  const models = view.models.filter(({ id }) =>
    view.routes[id]?.some(({ connectionId }) => ids.has(connectionId)),
  )
  const state = connections.some(isUsable)
    ? '已启用'
    : connections.some(({ enabled }) => enabled)
      ? connections.some(({ isKeyLocked }) => isKeyLocked)
        ? '密钥无法打开'
        : '未填写密钥'
      : '已停用'
  const keys =
    connections.length > 1 ? `${connections.length} 把密钥` : connections[0].apiKeyPreview
  return (
    <>
      <span className="lead clip num">{name}</span>
      <span className="secondary clip">{withoutScheme(gateway)}</span>
      <span className="num">{models.length} 个模型</span>
      <span className="state" data-on={state === '已启用' || undefined}>
        {state}
      </span>
      <span className="num secondary clip">{keys}</span>
    </>
  )
}

function Presets({ view, onAdd }: Pick<Props, 'view' | 'onAdd'>) {
  const [search, setSearch] = useState('')
  const used = new Set(view.connections.map(({ baseUrl }) => gatewayOf(baseUrl)))
  const wanted = search.trim().toLowerCase()
  const ordered = [...presets].sort((a, b) => Number(hasAddress(b)) - Number(hasAddress(a)))
  const found = ordered.filter(({ name, baseUrl }) =>
    `${name} ${baseUrl}`.toLowerCase().includes(wanted),
  )
  return (
    <section className="presets" aria-label="可添加的服务商">
      <TextField
        type="search"
        icon={Search}
        placeholder="查找服务商"
        aria-label="查找服务商"
        value={search}
        onChange={event => setSearch(event.target.value)}
      />
      <ul>
        {found.map(preset => (
          <li key={preset.name}>
            <button type="button" onClick={() => onAdd(preset)}>
              <Glyph name={preset.name} />
              <span className="clip num">{preset.name}</span>
              <small className="clip">
                {hasAddress(preset) ? withoutScheme(preset.baseUrl) : '填写接口地址'}
              </small>
              {used.has(gatewayOf(preset.baseUrl)) && (
                <i role="img" aria-label="已添加" title="已添加" />
              )}
            </button>
          </li>
        ))}
        <li>
          <button type="button" onClick={() => onAdd()}>
            <span className="glyph is-dashed">
              <Icon of={Plus} />
            </span>
            <span>自定义</span>
            <small>填写接口地址</small>
          </button>
        </li>
      </ul>
    </section>
  )
}
