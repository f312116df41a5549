import { Search } from 'lucide-react'
import { useState } from 'react'
import { kindLabels } from '../../../store/settings/gateways'
import type { Matches, ModelMatch } from '../../../store/settings/match-models'
import { Select } from '../../../ui/Select'
import { Checkbox } from '../../../ui/Switch'
import { TextField } from '../../../ui/TextField'

type Sources = Record<string, string>

interface Props {
  matches: Matches
  sources: Sources
  disabled: boolean
  onChange: (sources: Sources) => void
}

/** The models of the program that a provider can serve, each with the key to use. */
export function MatchedModels({ matches, sources, disabled, onChange }: Props) {
  const { matched, unmatched } = matches
  const [search, setSearch] = useState('')
  const wanted = search.trim().toLowerCase()
  const found = matched.filter(({ model: { label, upstreamModelId, kind } }) =>
    `${label}\n${upstreamModelId}\n${kindLabels[kind]}`.toLowerCase().includes(wanted),
  )
  const choose = (id: string, source: string) => {
    const { [id]: _, ...rest } = sources
    onChange(source ? { ...rest, [id]: source } : rest)
  }
  return (
    <section>
      <div className="list-head">
        <h3 className="num">匹配的模型 · {matched.length}</h3>
        {matched.length > 0 && (
          <TextField
            type="search"
            icon={Search}
            placeholder="搜索模型或类型"
            aria-label="搜索模型或类型"
            value={search}
            onChange={event => setSearch(event.target.value)}
          />
        )}
      </div>
      {found.length === 0 && (
        <p className="muted">
          {matched.length
            ? '没有匹配的模型'
            : '未匹配到本地模型，请在「模型」中手动添加，或检查密钥分组。'}
        </p>
      )}
      <ul className="matches">
        {found.map(match => (
          <li key={match.model.id}>
            <div>
              <span className="clip">{match.model.label}</span>
              <small className="clip num">
                {kindLabels[match.model.kind]} · {match.model.upstreamModelId}
              </small>
            </div>
            <Source
              match={match}
              chosen={sources[match.model.id]}
              disabled={disabled}
              onChoose={source => choose(match.model.id, source)}
            />
          </li>
        ))}
      </ul>
      {unmatched.length > 0 && (
        <details>
          <summary className="num">未匹配的型号 · {unmatched.length}</summary>
          <p className="muted">可在「模型」中按类型添加自定义模型。</p>
          <p className="unmatched">{unmatched.join('、')}</p>
        </details>
      )}
    </section>
  )
}

interface SourceProps {
  match: ModelMatch
  chosen?: string
  disabled: boolean
  onChoose: (connectionId: string) => void
}

function Source({ match: { model, sources, boundTo }, chosen, disabled, onChoose }: SourceProps) {
  if (boundTo) return <span className="muted clip num">已绑定 · {boundTo}</span>
  if (sources.length === 1) {
    const [{ id, name }] = sources
    return (
      <Checkbox
        label={`启用 ${model.label}`}
        checked={chosen === id}
        disabled={disabled}
        onChange={isChosen => onChoose(isChosen ? id : '')}
      >
        <span className="clip">{name}</span>
      </Checkbox>
    )
  }
  const options = sources.map(({ id, name, apiKeyPreview }) => ({
    value: id,
    label: `${name} · ${apiKeyPreview}`,
  }))
  return (
    <Select
      label={`选择密钥：${model.label}`}
      placeholder="选择密钥"
      options={chosen ? [{ value: '', label: '不启用' }, ...options] : options}
      value={chosen ?? ''}
      disabled={disabled}
      onChange={onChoose}
    />
  )
}
