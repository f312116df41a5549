import { useRef } from 'react'
import type { ServiceKind, ServiceSeries, SettingsView } from '../../../api/settings'
import { kindLabels } from '../../../store/settings/gateways'
import { isComposing, moveByKey } from '../../../ui/keys'

interface Props {
  view: SettingsView
  series: ServiceSeries[]
  current?: string
  onOpen: (id: string) => void
}

const kinds = Object.keys(kindLabels) as ServiceKind[]

export function SeriesNav({ view, series, current, onOpen }: Props) {
  const nav = useRef<HTMLElement>(null)
  const groups = kinds
    .map(kind => ({ kind, members: series.filter(entry => entry.kind === kind) }))
    .filter(({ members }) => members.length > 0)
  const inOrder = groups.flatMap(({ members }) => members)

  const counts = new Map<string, number>()
  for (const model of view.models) counts.set(model.series, (counts.get(model.series) ?? 0) + 1)

  const move = (event: React.KeyboardEvent) => {
    const index = inOrder.findIndex(({ id }) => id === current)
    const target = isComposing(event) ? null : moveByKey(event.key, index, inOrder.length)
    if (target === null) return
    event.preventDefault()
    onOpen(inOrder[target].id)
    nav.current?.querySelectorAll('button')[target]?.focus()
  }

  return (
    <nav ref={nav} className="series-nav" aria-label="模型系列" onKeyDown={move}>
      {groups.map(({ kind, members }) => (
        <section key={kind} aria-label={kindLabels[kind]}>
          <h2>
            <i className={`patch is-${kind}`} />
            {kindLabels[kind]}
          </h2>
          {members.map(({ id, label }) => (
            <button
              key={id}
              type="button"
              aria-current={id === current || undefined}
              tabIndex={id === current ? 0 : -1}
              onClick={() => onOpen(id)}
            >
              <span className="clip">{label}</span>
              <span className="num">{counts.get(id) ?? 0}</span>
            </button>
          ))}
        </section>
      ))}
    </nav>
  )
}
