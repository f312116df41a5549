import { Select } from '../../ui/Select'

interface Props {
  sizes?: readonly string[]
  size: string
  disabled?: boolean
  onChoose(size: string): void
}

/** How large a model paints, where that can be chosen. */
export function SizeChoice({ sizes = [], size, disabled, onChoose }: Props) {
  if (sizes.length < 2) return null
  return (
    <Select
      className="num"
      look="plain"
      label="生成尺寸"
      preferAbove
      options={sizes.map(value => ({ value, label: value }))}
      value={size}
      disabled={disabled}
      onChange={onChoose}
    />
  )
}
