import { useState } from 'react'
import { moveByKey } from '../../ui/keys'
import { formatCompact, formatDay } from '../figures/numbers'
import { Section } from '../figures/Section'
import { chartStep, isLabelled } from './scale'

/** One ink in five tints; what is most stands lowest and is darkest. */
export type Tint = 1 | 2 | 3 | 4 | 5

export interface ChartDay {
  date: string
  /** From the bottom upwards. */
  parts: { value: number; tint: Tint }[]
  total: number
  /** "共 38 次" */
  sum: string
  /** All numbers of the day in words. */
  description: string
  /** What the legend says of the day, entry by entry. */
  exact: string[]
}

interface Props {
  title: string
  note: string
  /** Below the chart. */
  unit: string
  /** An entry without a tint shows only beside the numbers of a day. */
  legend: { label: string; tint?: Tint }[]
  days: ChartDay[]
  /** Writes the total of a day above its bar. */
  showTotals?: boolean
}

const height = 240

/** Stacked bars, one for each day. The day that is pointed at, or has the focus, tells its exact numbers above. */
export function DailyChart({ title, note, unit, legend, days, showTotals }: Props) {
  const [pointed, setPointed] = useState<number>()
  const day = pointed === undefined ? undefined : days[pointed]
  const step = chartStep(Math.max(0, ...days.map(({ total }) => total)))
  const isDense = days.length > 14
  /** Above a narrow bar there is room for three digits. */
  const fits = (total: number) => !isDense || total < 1000

  const move = (event: React.KeyboardEvent) => {
    const target = moveByKey(event.key, pointed ?? -1, days.length, ['ArrowLeft', 'ArrowRight'])
    if (target === null) return
    event.preventDefault()
    event.currentTarget.querySelectorAll<HTMLElement>('[role="option"]')[target]?.focus()
  }

  return (
    <Section
      title={title}
      note={note}
      end={day && <b className="chart-day">{`${formatDay(day.date)}，${day.sum}`}</b>}
    >
      <ul className="legend num">
        {legend.map(({ label, tint }, index) =>
          tint || day ? (
            <li key={tint ?? label}>
              {tint && <i data-tint={tint} />}
              <span className="clip" title={label}>
                {label}
              </span>
              {day && <b>{day.exact[index]}</b>}
            </li>
          ) : null,
        )}
      </ul>
      <div className="chart num">
        {[4, 3, 2, 1, 0].map(line => (
          <div key={line} className="chart-line" style={{ bottom: (line / 4) * height }}>
            {formatCompact(line * step)}
          </div>
        ))}
        <div
          className="chart-days"
          role="listbox"
          aria-label={title}
          aria-orientation="horizontal"
          data-dense={isDense || undefined}
          onKeyDown={move}
          onPointerLeave={() => setPointed(undefined)}
        >
          {days.map(({ date, parts, total, description }, index) => {
            const isPointed = index === pointed
            // Labels of neighbours would run into that of the day.
            const isCrowded = isDense && pointed !== undefined && Math.abs(index - pointed) === 1
            return (
              <div
                key={date}
                role="option"
                aria-selected={isPointed}
                aria-label={description}
                title={description}
                tabIndex={index === (pointed ?? days.length - 1) ? 0 : -1}
                onPointerEnter={() => setPointed(index)}
                onFocus={() => setPointed(index)}
                onBlur={() => setPointed(undefined)}
              >
                {parts.map(
                  ({ value, tint }) =>
                    value > 0 && (
                      <i
                        key={tint}
                        data-tint={tint}
                        style={{ height: (value / (4 * step)) * height }}
                      />
                    ),
                )}
                {showTotals && total > 0 && fits(total) && <b>{total}</b>}
                {(isPointed || (isLabelled(index, days.length) && !isCrowded)) && (
                  <time dateTime={date}>{formatDay(date)}</time>
                )}
              </div>
            )
          })}
        </div>
      </div>
      <p className="chart-under num">
        <span>{unit}</span>
        <span>
          {[days[0], days[days.length - 1]].map(({ date }) => shortDay(date)).join(' – ')}
        </span>
      </p>
    </Section>
  )
}

/** "2026-01-05" as "1/5". */
const shortDay = (date: string) => date.split('-').slice(1).map(Number).join('/')
