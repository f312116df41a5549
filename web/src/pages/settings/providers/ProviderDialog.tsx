import { useState } from 'react'
import { type ApiConnection, type SettingsView, settingsPath } from '../../../api/settings'
import { isUsable, keyText, type Provider, relayGateway } from '../../../store/settings/gateways'
import { matchModels, suggestedSources } from '../../../store/settings/match-models'
import { readProvider } from '../../../store/settings/read-provider'
import { filledLines } from '../../../store/settings/relay-keys'
import type { Settings } from '../../../store/settings/settings'
import { Button } from '../../../ui/Button'
import { Dialog } from '../../../ui/Dialog'
import { ErrorLine } from '../../../ui/Field'
import { TextField } from '../../../ui/TextField'
import type { Actions } from '../../../ui/use-actions'
import { KeyPageLink } from './KeyPageLink'
import { MatchedModels } from './MatchedModels'
import './provider-dialog.css'

interface Props {
  open: boolean
  provider: Provider
  view: SettingsView
  settings: Settings
  actions: Actions
  onClose: () => void
  onAddKey: () => void
}

/** The keys of one provider, and which of the program's models they can serve. */
export function ProviderDialog(props: Props) {
  const { open, provider, view, settings, actions, onClose, onAddKey } = props
  const [typed, setTyped] = useState('')
  const [lists, setLists] = useState<Record<string, string[]> | null>(null)
  /** The connection chosen for each model that shall be enabled. */
  const [sources, setSources] = useState<Record<string, string>>({})
  const { gateway, name, preset, connections } = provider
  const isRelay = gateway === relayGateway
  const isBusy = actions.busy.size > 0
  const keyCount = filledLines(typed).length
  const matches = lists && matchModels(view, connections, lists)
  const chosen = Object.keys(sources).length

  const read = () =>
    actions.run(
      'read provider',
      async () => {
        const answer = await readProvider(settings, gateway, typed)
        setTyped('')
        setLists(answer.lists)
        const now = settings.view.getState() ?? view
        const found = matchModels(
          now,
          now.connections.filter(({ id }) => answer.lists[id]),
          answer.lists,
        )
        setSources(answer.problems.length ? {} : suggestedSources(found))
        if (answer.problems.length) throw new Error(answer.problems.join('。'))
      },
      '读取模型失败，请重试',
    )

  const enable = async () => {
    const isDone = await actions.run(
      'enable',
      async () => {
        const bindings = connections
          .filter(isUsable)
          .map(({ id: connectionId }) => ({
            connectionId,
            modelIds: Object.keys(sources).filter(model => sources[model] === connectionId),
            mode: 'unbound',
            enable: true,
          }))
          .filter(({ modelIds }) => modelIds.length > 0)
        await settings.change('POST', settingsPath.bind, { bindings }, '请求失败，请重试')
        return `已从 ${name} 启用 ${chosen} 个模型`
      },
      '启用模型失败，请重试',
    )
    if (isDone) onClose()
  }

  return (
    <Dialog
      open={open}
      section="服务商"
      title={name}
      onClose={() => !isBusy && onClose()}
      footer={
        <>
          <ErrorLine>{actions.error}</ErrorLine>
          <Button disabled={isBusy} onClick={onClose}>
            关闭
          </Button>
          {matches && matches.matched.length > 0 && (
            <Button
              kind="seal"
              busy={actions.busy.has('enable')}
              disabled={chosen === 0 || keyCount > 0 || actions.busy.has('read provider')}
              onClick={enable}
            >
              启用所选 {chosen} 个模型
            </Button>
          )}
        </>
      }
    >
      <div className="list-head">
        <h3>API 密钥</h3>
        {isRelay && preset && (
          <KeyPageLink address={preset.keyPage}>前往 SUXI 获取密钥</KeyPageLink>
        )}
        {!isRelay && <Button onClick={onAddKey}>添加密钥</Button>}
      </div>
      {connections.length > 0 && (
        <ul className="provider-keys">
          {connections.map(connection => (
            <li key={connection.id}>
              <span className="clip">{connection.name}</span>
              <span className="num secondary">{keyText(connection)}</span>
              <span className="num muted">{keyState(connection, lists?.[connection.id])}</span>
            </li>
          ))}
        </ul>
      )}
      <div className="read-row">
        {isRelay && <KeysField typed={typed} disabled={isBusy} onChange={setTyped} />}
        <Button
          kind={matches ? 'outline' : 'seal'}
          busy={actions.busy.has('read provider')}
          disabled={keyCount === 0 && !connections.some(isUsable)}
          onClick={read}
        >
          {keyCount > 0 ? `接入 ${keyCount} 把密钥` : '读取模型'}
        </Button>
      </div>
      {isRelay && !lists && (
        <p className="muted">
          “继承”沿用账号分组。需要多个分组时，在 SUXI 勾选密钥，点“复制选定的密钥”。
        </p>
      )}
      {matches && (
        <MatchedModels
          matches={matches}
          sources={sources}
          disabled={isBusy}
          onChange={setSources}
        />
      )}
    </Dialog>
  )
}

function keyState({ enabled, boundModelCount }: ApiConnection, list?: string[]): string {
  if (!enabled) return '已停用'
  return list ? `${list.length} 个模型` : `已绑定 ${boundModelCount} 个模型`
}

interface KeysFieldProps {
  typed: string
  disabled: boolean
  onChange: (text: string) => void
}

/** One line that can hold many: several pasted keys show as dots, and typing starts over. */
function KeysField({ typed, disabled, onChange }: KeysFieldProps) {
  const isList = /[\r\n]/.test(typed)
  return (
    <TextField
      type="password"
      autoComplete="new-password"
      data-initial-focus
      aria-label="SUXI 密钥"
      placeholder="粘贴 SUXI 密钥，支持一次粘贴多把"
      disabled={disabled}
      value={isList ? '••••••••' : typed}
      onChange={event => onChange(isList ? '' : event.target.value)}
      onPaste={event => {
        event.preventDefault()
        onChange(event.clipboardData.getData('text/plain'))
      }}
    />
  )
}
