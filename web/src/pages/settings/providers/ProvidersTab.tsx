import { useEffect, useState } from 'react'
import { useStore } from 'zustand'
import { messageOf } from '../../../api/request'
import {
  type ApiConnection,
  ConnectionError,
  type GatewayModels,
  settingsPath,
} from '../../../api/settings'
import {
  gatewayOf,
  hasAddress,
  type ProviderPreset,
  providersOf,
  relayGateway,
} from '../../../store/settings/gateways'
import type { Settings } from '../../../store/settings/settings'
import { Confirm } from '../../../ui/Confirm'
import { ErrorLine } from '../../../ui/Field'
import { Notice } from '../../../ui/Notice'
import { useActions } from '../../../ui/use-actions'
import { useDialog } from '../../../ui/use-dialog'
import { AddConnection } from './AddConnection'
import { Connections } from './Connections'
import { Directory } from './Directory'
import { EditConnection } from './EditConnection'
import { ModelPicker } from './ModelPicker'
import { ProviderDialog } from './ProviderDialog'

/** The gateways that the program may call, their keys, and what they offer. */
export function ProvidersTab({ settings }: { settings: Settings }) {
  const view = useStore(settings.view)
  const [loadError, setLoadError] = useState('')
  const actions = useActions()
  const adding = useDialog<{ preset?: ProviderPreset }>()
  const editing = useDialog<ApiConnection>()
  const picking = useDialog<{ connection: ApiConnection; list: GatewayModels }>()
  const provider = useDialog<{ gateway: string; preset?: ProviderPreset }>()
  const [deleting, setDeleting] = useState<ApiConnection | null>(null)

  useEffect(() => {
    const fail = (error: unknown) => setLoadError(messageOf(error, '加载 API 连接失败'))
    settings.load('加载 API 连接失败').then(() => setLoadError(''), fail)
  }, [settings])

  if (!view) {
    if (loadError) return <ErrorLine>{loadError}</ErrorLine>
    return <p className="page-note loading">正在加载 API 连接…</p>
  }

  const open = <T,>(dialog: { show: (value: T) => void }, value: T) => {
    actions.clear()
    dialog.show(value)
  }

  const closing = (dialog: { close: () => void }) => () => {
    actions.clearError()
    dialog.close()
  }

  /** Asks a gateway for its models and lets the user choose among them. */
  const readModels = (connection: ApiConnection, isNew = false) =>
    actions.run(`models ${connection.id}`, async () => {
      try {
        const list = await settings.gatewayModels(connection.id)
        if (list.models.length === 0) throw new Error('网关返回的模型列表为空')
        picking.show({ connection, list })
      } catch (error) {
        const prefix = isNew ? `已添加连接「${connection.name}」，但` : `「${connection.name}」`
        if (error instanceof ConnectionError) throw new Error(`${prefix}${error.message}。`)
        const reason = messageOf(error, '无法读取模型目录')
        throw new Error(`${prefix}获取模型失败：${reason}。可在「模型」里手动添加模型。`)
      }
    })

  /** What is mended in a connection without models, such as its key, has kept them away until now. */
  const chooseFirstModels = (id?: string) => {
    const saved = settings.view.getState()?.connections.find(connection => connection.id === id)
    if (saved?.enabled && saved.boundModelCount === 0) readModels(saved)
  }

  const change = (id: string, body: object, message?: string) =>
    actions.run(`change ${id}`, async () => {
      await settings.change('PATCH', settingsPath.connection(id), body)
      return message
    })

  const remove = ({ id, name }: ApiConnection) =>
    actions.run(`delete ${id}`, async () => {
      await settings.change('DELETE', settingsPath.connection(id))
      return `已删除连接「${name}」`
    })

  const addFrom = (preset?: ProviderPreset) => {
    if (preset && hasAddress(preset) && gatewayOf(preset.baseUrl) === relayGateway) {
      open(provider, { gateway: relayGateway, preset })
    } else {
      open(adding, { preset })
    }
  }

  const isCovered = adding.open || editing.open || picking.open || provider.open
  const opened = provider.value && {
    connections: [],
    name: provider.value.preset?.name ?? '',
    ...provider.value,
    ...providersOf(view.connections).find(({ gateway }) => gateway === provider.value?.gateway),
  }
  return (
    <>
      <ErrorLine>{loadError}</ErrorLine>
      <Directory
        view={view}
        onOpen={({ gateway }) => open(provider, { gateway })}
        onAdd={addFrom}
      />
      {view.connections.length > 0 && (
        <Connections
          connections={view.connections}
          actions={actions}
          onRename={(connection, name) => change(connection.id, { name }, 'API 名称已保存')}
          onSwitch={({ id, enabled }) => change(id, { enabled: !enabled })}
          onOrder={ids =>
            actions.run('order', async () => {
              await settings.change('PUT', settingsPath.connectionOrder, { ids })
            })
          }
          onReadModels={connection => readModels(connection)}
          onEdit={connection => open(editing, connection)}
          onDelete={setDeleting}
        />
      )}
      {!isCovered && <Notice actions={actions} />}

      {adding.value && (
        <AddConnection
          key={`add ${adding.key}`}
          open={adding.open}
          preset={adding.value.preset}
          known={view.connections}
          settings={settings}
          actions={actions}
          onClose={closing(adding)}
          onAdded={connection => readModels(connection, true)}
        />
      )}
      {editing.value && (
        <EditConnection
          key={`edit ${editing.key}`}
          open={editing.open}
          connection={editing.value}
          known={view.connections}
          settings={settings}
          actions={actions}
          onClose={closing(editing)}
          onSaved={() => chooseFirstModels(editing.value?.id)}
        />
      )}
      {picking.value && (
        <ModelPicker
          key={`pick ${picking.key}`}
          open={picking.open}
          {...picking.value}
          settings={settings}
          actions={actions}
          onClose={closing(picking)}
        />
      )}
      {opened && (
        <ProviderDialog
          key={`provider ${provider.key}`}
          open={provider.open}
          provider={opened}
          view={view}
          settings={settings}
          actions={actions}
          onClose={closing(provider)}
          onAddKey={() => {
            provider.close()
            const { name, gateway, preset } = opened
            open(adding, { preset: preset ?? { name, baseUrl: gateway, keyPage: '' } })
          }}
        />
      )}
      {deleting && (
        <Confirm
          question={deletionQuestion(deleting)}
          action="删除"
          onConfirm={() => remove(deleting)}
          onClose={() => setDeleting(null)}
        />
      )}
    </>
  )
}

const deletionQuestion = ({ name, boundModelCount }: ApiConnection) =>
  boundModelCount > 0
    ? `确定删除连接「${name}」吗？当前有 ${boundModelCount} 个模型绑定了此连接，删除后将自动移除对应线路。`
    : `确定删除连接「${name}」吗？`
