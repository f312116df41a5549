import type { EditMode } from '../../model/edits/tasks'
import { Select } from '../../ui/Select'
import { SizeChoice } from '../room/SizeChoice'
import type { EditModel } from './use-edit-model'

const labels: Readonly<Record<EditMode, string>> = {
  annotate: '局部编辑模型',
  erase: '擦除模型',
  layers: '拆层模型',
  'remove-bg': '去背景模型',
}

interface Props {
  mode: EditMode
  choice: EditModel
  disabled: boolean
}

/** Who makes an edit, and how large where that can be chosen. */
export function ModelChoice({ mode, choice, disabled }: Props) {
  const { models, model, sizes, size, choose, chooseSize } = choice
  if (!model) return null
  return (
    <>
      <Select
        look="plain"
        label={labels[mode]}
        preferAbove
        minWidth={280}
        options={models.map(({ id, label = id }) => ({ value: id, label }))}
        value={model.id}
        disabled={disabled}
        onChange={choose}
      />
      {mode !== 'remove-bg' && (
        <SizeChoice sizes={sizes} size={size} disabled={disabled} onChoose={chooseSize} />
      )}
    </>
  )
}
