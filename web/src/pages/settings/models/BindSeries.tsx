import { useState } from 'react'
import { type ServiceSeries, type SettingsView, settingsPath } from '../../../api/settings'
import { isUsable } from '../../../store/settings/gateways'
import { connectionName } from '../../../store/settings/routes'
import type { Settings } from '../../../store/settings/settings'
import { Button } from '../../../ui/Button'
import { Select } from '../../../ui/Select'
import type { Actions } from '../../../ui/use-actions'

const modes = [
  { value: 'primary', label: '设为主用（保留已有备用）' },
  { value: 'backup', label: '追加为备用' },
  { value: 'replace', label: '仅使用此 API' },
]

interface Props {
  view: SettingsView
  series: ServiceSeries
  /** How many models the series has. */
  count: number
  settings: Settings
  actions: Actions
}

/** Binds all models of a series to one connection. */
export function BindSeries({ view, series, count, settings, actions }: Props) {
  const { connections } = view
  const [connectionId, setConnectionId] = useState(
    (connections.find(isUsable) ?? connections[0]).id,
  )
  const [mode, setMode] = useState('primary')
  const isBusy = actions.busy.has('bind')

  const bind = () =>
    actions.run('bind', async () => {
      const { updatedCount } = await settings.change<{ updatedCount: number }>(
        'POST',
        settingsPath.bind,
        { connectionId, series: series.id, mode },
        '批量绑定失败',
      )
      const name = connectionName(view, connectionId)
      return `已将「${name}」批量绑定到「${series.label}」的 ${updatedCount} 个模型`
    })

  return (
    <div className="bind-series">
      <Select
        label="API 连接"
        options={connections.map(({ id, name, hasApiKey, enabled }) => ({
          value: id,
          label: `${name}${hasApiKey ? '' : '（缺 Key）'}${enabled ? '' : '（已停用）'}`,
        }))}
        value={connectionId}
        onChange={setConnectionId}
      />
      <Select label="绑定方式" options={modes} value={mode} onChange={setMode} />
      <Button kind="seal" busy={isBusy} onClick={bind}>
        {isBusy ? '绑定中…' : `应用到当前系列（${count}）`}
      </Button>
    </div>
  )
}
