import { type FormEvent, useId, useState } from 'react'
import { type ApiConnection, settingsPath } from '../../../api/settings'
import { bodyOf, emptyDraft, faultOf, withAddress } from '../../../store/settings/connection-form'
import { hasAddress, type ProviderPreset, presetOf } from '../../../store/settings/gateways'
import type { Settings } from '../../../store/settings/settings'
import { Button } from '../../../ui/Button'
import { Dialog } from '../../../ui/Dialog'
import { ErrorLine, Field } from '../../../ui/Field'
import { TextField } from '../../../ui/TextField'
import type { Actions } from '../../../ui/use-actions'
import { AddressField } from './AddressField'
import { AuthFields } from './AuthFields'
import { KeyPageLink } from './KeyPageLink'

interface Props {
  open: boolean
  /** Fills in name and address. */
  preset?: ProviderPreset
  known: ApiConnection[]
  settings: Settings
  actions: Actions
  onClose: () => void
  onAdded: (connection: ApiConnection) => void
}

export function AddConnection(props: Props) {
  const { open, preset, known, settings, actions, onClose, onAdded } = props
  const [draft, setDraft] = useState({
    ...emptyDraft,
    name: preset?.name ?? '',
    baseUrl: preset && hasAddress(preset) ? preset.baseUrl : '',
  })
  const change = (part: Partial<typeof draft>) => setDraft(last => ({ ...last, ...part }))
  const formId = useId()
  const isBusy = actions.busy.size > 0
  const isComplete =
    [draft.name, draft.baseUrl, draft.apiKey].every(text => text.trim()) &&
    (draft.authMode !== 'custom-header' || draft.authHeaderName.trim() !== '')
  const keyPage = presetOf(draft.baseUrl)?.keyPage

  const submit = async (event: FormEvent) => {
    event.preventDefault()
    const fault = faultOf(draft)
    if (fault) return actions.fail(fault)
    const name = draft.name.trim()
    let added: ApiConnection | undefined
    const isDone = await actions.run('add', async () => {
      const { connections } = settingsPath
      const { id } = await settings.change<{ id: string }>('POST', connections, bodyOf(draft))
      added = settings.view.getState()?.connections.find(connection => connection.id === id)
      return `已添加连接「${name}」`
    })
    if (!isDone) return
    onClose()
    if (added) onAdded(added)
  }

  return (
    <Dialog
      open={open}
      section="添加服务商"
      title={preset?.name ?? '自定义服务商'}
      onClose={onClose}
      footer={
        <>
          <ErrorLine>{actions.error}</ErrorLine>
          <Button onClick={onClose}>取消</Button>
          <Button
            kind="seal"
            type="submit"
            form={formId}
            busy={actions.busy.has('add')}
            disabled={!isComplete || (isBusy && !actions.busy.has('add'))}
          >
            添加连接
          </Button>
        </>
      }
    >
      <form id={formId} className="settings-form" noValidate onSubmit={submit}>
        <Field label="连接名称">
          {control => (
            <TextField
              {...control}
              maxLength={80}
              data-initial-focus={preset ? undefined : true}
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
              onChange={address => setDraft(last => withAddress(last, address))}
            />
          )}
        </Field>
        <div className="key-row">
          <Field label="API 密钥">
            {control => (
              <TextField
                {...control}
                type="password"
                autoComplete="new-password"
                data-initial-focus={preset ? true : undefined}
                value={draft.apiKey}
                onChange={event => change({ apiKey: event.target.value })}
              />
            )}
          </Field>
          {keyPage && <KeyPageLink address={keyPage}>获取密钥</KeyPageLink>}
        </div>
        <details>
          <summary>高级选项</summary>
          <AuthFields draft={draft} onChange={change} thresholdLabel="单图压缩阈值（MB）" />
        </details>
      </form>
    </Dialog>
  )
}
