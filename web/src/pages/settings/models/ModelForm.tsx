import { type FormEvent, type RefObject, useEffect, useState } from 'react'
import {
  type ServiceKind,
  type ServiceModel,
  type ServiceSeries,
  type SettingsView,
  settingsPath,
} from '../../../api/settings'
import { filmLengths } from '../../../store/settings/add-models'
import { isUsable, kindLabels, suitsKind } from '../../../store/settings/gateways'
import { toldOtherwise } from '../../../store/settings/routes'
import type { Settings } from '../../../store/settings/settings'
import {
  protocolsOf,
  type SoundService,
  serviceOf,
  soundServices,
} from '../../../store/settings/sound'
import { Button } from '../../../ui/Button'
import { ErrorLine, Field } from '../../../ui/Field'
import { Select } from '../../../ui/Select'
import { Checkbox } from '../../../ui/Switch'
import { TextField } from '../../../ui/TextField'
import type { Actions } from '../../../ui/use-actions'

type Draft = Pick<ServiceModel, 'kind' | 'series' | 'protocol' | 'resolutions' | 'extra'> &
  Pick<ServiceModel, 'label' | 'upstreamModelId'>

/** A form that was begun, and the model that it changes. */
export interface UnfinishedModel {
  model?: ServiceModel
  draft: Draft
  connectionId: string
}

interface Props {
  /** The model to edit; without it a new one is made. */
  model?: ServiceModel
  /** Keeps the form while another tab is open. Whoever closes the form empties it. */
  unfinished: RefObject<UnfinishedModel | null>
  /** Where a new model goes at first. */
  series: ServiceSeries
  view: SettingsView
  settings: Settings
  actions: Actions
  onClose: () => void
  onSaved: (seriesId: string) => void
}

const imageSizes = ['1K', '2K', '4K']

const usualSizes = (kind: ServiceKind, series: string, view: SettingsView): string[] =>
  kind === 'image' ? ['1K', '2K'] : kind === 'video' ? filmLengths(view, series) : []

const firstFit = ({ connections }: SettingsView, kind: ServiceKind) =>
  connections.find(connection => isUsable(connection) && suitsKind(connection, kind))?.id ?? ''

const soundModel = (view: SettingsView, serviceKind: SoundService) => ({
  extra: { serviceKind },
  protocol: protocolsOf(view, 'audio', serviceKind)[0]?.id ?? '',
})

function newModel(kind: ServiceKind, series: ServiceSeries | undefined, view: SettingsView) {
  return {
    kind,
    series: series?.id ?? '',
    protocol: series?.defaultProtocol || view.protocols[kind]?.[0]?.id || '',
    extra: undefined as ServiceModel['extra'],
    resolutions: usualSizes(kind, series?.id ?? '', view),
  }
}

/** A model that the program does not know by itself. */
export function ModelForm(props: Props) {
  const { model, unfinished, series, view, settings, actions, onClose, onSaved } = props
  const [draft, setDraft] = useState<Draft>(
    () =>
      unfinished.current?.draft ??
      model ?? { ...newModel(series.kind, series, view), label: '', upstreamModelId: '' },
  )
  const [connectionId, setConnectionId] = useState(
    () => unfinished.current?.connectionId ?? firstFit(view, draft.kind),
  )
  useEffect(() => {
    unfinished.current = { model, draft, connectionId }
  }, [unfinished, model, draft, connectionId])
  const change = (part: Partial<Draft>) => setDraft(last => ({ ...last, ...part }))
  const { kind } = draft
  const service = serviceOf(draft)
  const ofKind = view.series.filter(entry => entry.kind === kind)

  const changeKind = (next: ServiceKind) => {
    const candidates = view.series.filter(entry => entry.kind === next)
    const first = candidates.find(({ hideWhenEmpty }) => !hideWhenEmpty) ?? candidates[0]
    change(newModel(next, first, view))
    setConnectionId(firstFit(view, next))
  }
  const changeSeries = (id: string) => {
    const protocol = ofKind.find(entry => entry.id === id)?.defaultProtocol
    const isNewFilm = !model && kind === 'video'
    change({
      series: id,
      ...(isNewFilm && { resolutions: filmLengths(view, id), ...(protocol && { protocol }) }),
    })
  }

  const submit = async (event: FormEvent) => {
    event.preventDefault()
    const label = draft.label.trim()
    const upstreamModelId = draft.upstreamModelId.trim()
    if (!label) return actions.fail('请填写模型显示名称')
    if (!upstreamModelId) return actions.fail('请填写上游模型 ID')
    const { series: seriesId, protocol, resolutions } = draft
    const body = {
      ...{ label, series: seriesId, protocol, upstreamModelId, resolutions },
      description: model?.description ?? '',
    }
    const isDone = await actions.run('form', async () => {
      if (model) {
        await settings.change('PATCH', settingsPath.model(model.id), body, '保存模型配置失败')
        return `已更新自定义模型「${label}」`
      }
      const routes = connectionId ? [{ connectionId }] : []
      const extra = kind === 'audio' ? { serviceKind: service } : undefined
      const created = { ...body, kind, extra, routes, enabled: routes.length > 0 }
      await settings.change('POST', settingsPath.models, created, '新增自定义模型失败')
      return `已新增自定义模型「${label}」`
    })
    if (isDone) onSaved(seriesId)
  }

  return (
    <form className="settings-form model-form" noValidate onSubmit={submit}>
      <h2 className="panel-title">
        {model ? `编辑自定义模型 · ${model.label}` : '新增自定义模型'}
      </h2>
      <div className="field-pairs">
        <Field label="模型分类">
          {control => (
            <Select
              {...control}
              disabled={model !== undefined}
              options={Object.entries(kindLabels).map(([value, label]) => ({ value, label }))}
              value={kind}
              onChange={value => changeKind(value as ServiceKind)}
            />
          )}
        </Field>
        <Field label="所属系列">
          {control => (
            <Select
              {...control}
              options={ofKind.map(({ id, label }) => ({ value: id, label }))}
              value={draft.series}
              onChange={changeSeries}
            />
          )}
        </Field>
        {kind === 'audio' && (
          <Field label="用途">
            {control => (
              <Select
                {...control}
                disabled={model !== undefined}
                options={[...soundServices]}
                value={service}
                onChange={value => change(soundModel(view, value as SoundService))}
              />
            )}
          </Field>
        )}
        <Field label="显示名称">
          {control => (
            <TextField
              {...control}
              autoFocus
              required
              maxLength={120}
              value={draft.label}
              onChange={event => change({ label: event.target.value })}
            />
          )}
        </Field>
        <Field
          label="上游模型 ID（提交给 API 的 model 参数）"
          hint={model && toldOtherwise(view, model, 'upstreamModelId')}
        >
          {control => (
            <TextField
              {...control}
              required
              maxLength={200}
              value={draft.upstreamModelId}
              onChange={event => change({ upstreamModelId: event.target.value })}
            />
          )}
        </Field>
        <Field label="请求协议" hint={model && toldOtherwise(view, model, 'protocol')}>
          {control => (
            <Select
              {...control}
              options={protocolsOf(view, kind, service).map(({ id, label }) => ({
                value: id,
                label,
              }))}
              value={draft.protocol}
              onChange={protocol => change({ protocol })}
            />
          )}
        </Field>
        {!model && (
          <Field label="初始主用 API（可选，选择后将自动启用）">
            {control => (
              <Select
                {...control}
                options={[
                  { value: '', label: '暂不绑定（创建后手动选择）' },
                  ...view.connections.map(({ id, name }) => ({ value: id, label: name })),
                ]}
                value={connectionId}
                onChange={setConnectionId}
              />
            )}
          </Field>
        )}
        {kind === 'image' && (
          <fieldset>
            <legend>支持尺寸</legend>
            {imageSizes.map(size => (
              <Checkbox
                key={size}
                checked={draft.resolutions.includes(size)}
                onChange={isOn =>
                  change({
                    resolutions: imageSizes.filter(other =>
                      other === size ? isOn : draft.resolutions.includes(other),
                    ),
                  })
                }
              >
                {size}
              </Checkbox>
            ))}
          </fieldset>
        )}
      </div>
      <footer>
        <Button kind="seal" type="submit" busy={actions.busy.has('form')}>
          {model ? '保存修改' : '新增模型'}
        </Button>
        <Button onClick={onClose}>取消</Button>
        <ErrorLine>{actions.error}</ErrorLine>
      </footer>
    </form>
  )
}
