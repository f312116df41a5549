import './figures.css'

export interface Figure {
  label: string
  value: string
  note?: string
  tone?: 'success' | 'danger'
}

/** The few numbers that matter, in a row of four. */
export function Figures({ of: figures }: { of: Figure[] }) {
  return (
    <dl className="figures">
      {figures.map(({ label, value, note, tone }) => (
        <div key={label}>
          <dt>{label}</dt>
          <dd>
            <b className="num clip" data-tone={tone} title={value}>
              {value}
            </b>
            {note && <span className="num">{note}</span>}
          </dd>
        </div>
      ))}
    </dl>
  )
}
