import { Section } from '../figures/Section'
import { Glyph } from '../Glyph'
import type { Tint } from './DailyChart'

export interface Rank {
  id: string
  label: string
  note: string
  value: number
  text: string
  tint: Tint
}

interface Props {
  note: string
  sum: string
  total: number
  empty: string
  /** Largest first, but for what rare models come to together, which is last. */
  ranks: Rank[]
}

/** The models of a period. The line below each is as long as its part of the first one, and at most as long as that one. */
export function ModelRanks({ note, sum, total, empty, ranks }: Props) {
  const largest = ranks[0]?.value || 1
  return (
    <Section title="模型明细" note={ranks.length > 0 && note} end={sum}>
      {ranks.length === 0 && <p className="say-none">{empty}</p>}
      <ol className="ranks">
        {ranks.map(({ id, label, note: about, value, text, tint }) => (
          <li key={id}>
            <Glyph name={label} />
            <div>
              <strong className="clip num" title={label}>
                {label}
              </strong>
              <small className="clip num" title={about}>
                {about}
              </small>
            </div>
            <div className="num">
              <strong>{text}</strong>
              <small>{total ? Math.round((value / total) * 100) : 0}%</small>
            </div>
            <i data-tint={tint} style={{ width: `${Math.min(1, value / largest) * 100}%` }} />
          </li>
        ))}
      </ol>
    </Section>
  )
}
