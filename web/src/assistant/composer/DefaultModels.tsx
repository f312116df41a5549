import { useState } from 'react'
import { saveModelDefaults } from '../../api/node-models'
import type { MediaKind, ModelDefaults, ServiceKind } from '../../model/models/catalog'
import { Button } from '../../ui/Button'
import { Dialog } from '../../ui/Dialog'
import { ErrorLine, Field } from '../../ui/Field'
import type { Option } from '../../ui/options'
import { Select } from '../../ui/Select'
import { useActions } from '../../ui/use-actions'
import { mediaModels } from '../models'
import { useAssistant } from '../state'
import { useCatalog } from '../use-catalog'

type Kind = MediaKind | ServiceKind

const kinds: readonly { kind: Kind; label: string }[] = [
  { kind: 'chat', label: '对话模型' },
  { kind: 'mark', label: '智能标记模型' },
  { kind: 'image', label: '生图模型' },
  { kind: 'video', label: '视频模型' },
  { kind: 'speech', label: '语音模型' },
]

/** The models that are taken when nobody chooses one. */
export function DefaultModels({ open, onClose }: { open: boolean; onClose: () => void }) {
  const { editor } = useAssistant()
  const { models, assistantModels, modelDefaults } = useCatalog()
  const [changes, setChanges] = useState<ModelDefaults>({})
  const { busy, error, run } = useActions()
  const isSaving = busy.has('save')
  const chosen = { ...modelDefaults, ...changes }

  const optionsOf = (kind: Kind): Option[] => {
    const offered =
      kind === 'image' || kind === 'video'
        ? mediaModels(models, kind)
        : (assistantModels[kind]?.models ?? [])
    const options = offered.map(({ id, label = id }) => ({ value: id, label }))
    if (kind !== 'mark') return options
    const stored = modelDefaults.mark
    const isGone = stored && !options.some(({ value }) => value === stored)
    return [
      { value: '', label: '跟随对话模型' },
      ...(isGone ? [{ value: stored, label: '已选模型不可用', disabled: true }] : []),
      ...options,
    ]
  }
  const isIncomplete = kinds.some(
    ({ kind }) =>
      kind !== 'mark' &&
      optionsOf(kind).length > 0 &&
      !optionsOf(kind).some(({ value }) => value === chosen[kind]),
  )
  const save = async () => {
    const { mark, ...others } = chosen
    const wanted = changes.mark === undefined ? others : { ...others, mark }
    const isSaved = await run('save', async () => {
      const saved = await saveModelDefaults(editor.request, wanted)
      editor.catalog.state.setState({ modelDefaults: saved })
    })
    if (isSaved) onClose()
  }
  return (
    <Dialog
      open={open}
      title="默认模型"
      onClose={onClose}
      footer={
        <>
          <ErrorLine>{error}</ErrorLine>
          <Button kind="seal" busy={isSaving} disabled={isIncomplete} onClick={save}>
            {isSaving ? '正在保存…' : '保存'}
          </Button>
        </>
      }
    >
      <div className="default-models">
        {kinds.map(({ kind, label }) => {
          const options = optionsOf(kind)
          const isEmpty = options.length === 0
          return (
            <Field key={kind} label={label}>
              {control => (
                <Select
                  {...control}
                  options={options}
                  value={chosen[kind] ?? ''}
                  placeholder={isEmpty ? '请先在“模型与服务”中启用' : '请选择'}
                  onChange={id => setChanges(now => ({ ...now, [kind]: id }))}
                />
              )}
            </Field>
          )
        })}
      </div>
    </Dialog>
  )
}
