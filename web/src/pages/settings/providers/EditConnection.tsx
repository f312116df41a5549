import { type FormEvent, useId, useState } from 'react'
import { type ApiConnection, settingsPath } from '../../../api/settings'
import {
  bodyOf,
  draftOf,
  faultOf,
  keyAt,
  leavesKeyBehind,
} from '../../../store/settings/connection-form'
import { lockedKeyNote } from '../../../store/settings/gateways'
import type { Settings } from '../../../store/settings/settings'
import { Button } from '../../../ui/Button'
import { Dialog } from '../../../ui/Dialog'
import { ErrorLine, Field } from '../../../ui/Field'
import { Switch } from '../../../ui/Switch'
import { TextField } from '../../../ui/TextField'
import type { Actions } from '../../../ui/use-actions'
import { AddressField } from './AddressField'
import { AuthFields } from './AuthFields'

interface Props {
  open: boolean
  connection: ApiConnection
  known: ApiConnection[]
  settings: Settings
  actions: Actions
  onClose: () => void
  onSaved: () => void
}

export function EditConnection(props: Props) {
  const { open, connection, known, settings, actions, onClose, onSaved } = props
  const [draft, setDraft] = useState(() => draftOf(connection))
  const change = (part: Partial<typeof draft>) => setDraft(last => ({ ...last, ...part }))
  const formId = useId()
  const isHeaderMissing = draft.authMode === 'custom-header' && !draft.authHeaderName.trim()
  const keyNote = leavesKeyBehind(draft, connection)
    ? '（网关已更换，请重新填写）'
    : connection.hasApiKey
      ? `（已保存 ${connection.apiKeyPreview}，留空保持不变）`
      : connection.isKeyLocked
        ? `（${lockedKeyNote}）`
        : ''

  const submit = async (event: FormEvent) => {
    event.preventDefault()
    const fault = faultOf(draft, connection)
    if (fault) return actions.fail(fault)
    const isDone = await actions.run('edit', async () => {
      const path = settingsPath.connection(connection.id)
      await settings.change('PATCH', path, bodyOf(draft, connection))
      return `已保存连接「${draft.name.trim()}」`
    })
    if (!isDone) return
    onClose()
    onSaved()
  }

  return (
    <Dialog
      open={open}
      title={`编辑 API 连接 · ${connection.name}`}
      onClose={onClose}
      footer={
        <>
          <ErrorLine>{actions.error}</ErrorLine>
          <Button onClick={onClose}>取消</Button>
          <Button
            kind="seal"
            type="submit"
            form={formId}
            busy={actions.busy.has('edit')}
            disabled={isHeaderMissing}
          >
            保存修改
          </Button>
        </>
      }
    >
      <form id={formId} className="settings-form" noValidate onSubmit={submit}>
        <Field label="API 名称">
          {control => (
            <TextField
              {...control}
              required
              maxLength={80}
              data-initial-focus
              value={draft.name}
              onChange={event => change({ name: event.target.value })}
            />
          )}
        </Field>
        <Field label="接口地址">
          {control => (
            <AddressField
              control={control}
              known={known}
              value={draft.baseUrl}
              onChange={baseUrl => change({ baseUrl, apiKey: keyAt(baseUrl, draft) })}
            />
          )}
        </Field>
        <Field label={`API 密钥${keyNote}`}>
          {control => (
            <TextField
              {...control}
              type="password"
              autoComplete="new-password"
              value={draft.apiKey}
              onChange={event => change({ apiKey: event.target.value })}
            />
          )}
        </Field>
        <AuthFields
          draft={draft}
          onChange={change}
          thresholdLabel="参考图单图压缩阈值 (MB，留空自动)"
        />
        <Switch checked={draft.enabled} onChange={enabled => change({ enabled })}>
          启用该 API 连接
        </Switch>
      </form>
    </Dialog>
  )
}
