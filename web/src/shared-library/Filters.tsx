import { Search } from 'lucide-react'
import type { LibraryFilters, ListAnswer } from '../api/library'
import { type Option, Select } from '../ui/Select'
import { TextField } from '../ui/TextField'
import './filters.css'

export const noFilters: LibraryFilters = {
  q: '',
  category: '',
  kind: '',
  scope: '',
  tag: '',
  author: '',
}

const categories = [
  { value: '', label: '全部' },
  { value: 'media', label: '素材' },
  { value: 'prompt', label: '提示词' },
  { value: 'workflow', label: '工作流' },
] as const

const kinds: Option[] = [
  { value: '', label: '全部素材' },
  { value: 'image', label: '图片' },
  { value: 'video', label: '视频' },
]

const scopes: Option[] = [
  { value: '', label: '全部工作流' },
  { value: 'group', label: '节点组' },
  { value: 'canvas', label: '整张画布' },
]

/** All that there is, and what is chosen even when nothing has it any more. */
const namesOf = (all: string, names: readonly string[], chosen: string): Option[] => {
  const present = !chosen || names.includes(chosen) ? names : [...names, chosen]
  return [{ value: '', label: all }, ...present.map(name => ({ value: name, label: name }))]
}

interface Props {
  filters: LibraryFilters
  listed?: ListAnswer
  onChange: (change: Partial<LibraryFilters>) => void
}

export function Filters({ filters, listed, onChange }: Props) {
  const { q, category, kind, scope, tag, author } = filters
  const { tags = [], authors = [] } = listed ?? {}
  return (
    <div className="library-filters" role="search">
      <TextField
        type="search"
        icon={Search}
        placeholder="搜索资源"
        aria-label="搜索资源"
        value={q}
        onChange={event => onChange({ q: event.target.value })}
      />
      <div className="library-kinds" role="group" aria-label="资源类型">
        {categories.map(({ value, label }) => (
          <button
            key={value}
            type="button"
            aria-pressed={value === category}
            onClick={() => onChange({ category: value, kind: '', scope: '' })}
          >
            {label}
          </button>
        ))}
      </div>
      {category === 'media' && (
        <Select
          label="素材类型"
          options={kinds}
          value={kind}
          onChange={value => onChange({ kind: value as LibraryFilters['kind'] })}
        />
      )}
      {category === 'workflow' && (
        <Select
          label="工作流范围"
          options={scopes}
          value={scope}
          onChange={value => onChange({ scope: value as LibraryFilters['scope'] })}
        />
      )}
      <span />
      <Select
        label="标签"
        options={namesOf('全部标签', tags, tag)}
        value={tag}
        onChange={value => onChange({ tag: value })}
      />
      <Select
        label="发布人"
        options={namesOf('全部发布人', authors, author)}
        value={author}
        onChange={value => onChange({ author: value })}
      />
    </div>
  )
}
