import { useLayoutEffect, useRef, useState } from 'react'
import {
  isPriceChanged,
  type PriceEdits,
  type PriceRow,
  type PriceTexts,
  priceSizes,
  pricesOf,
} from '../../../store/settings/prices'
import { Button } from '../../../ui/Button'
import { Checkbox } from '../../../ui/Switch'
import { TextField } from '../../../ui/TextField'

interface Props {
  rows: PriceRow[]
  edits: PriceEdits
  selected: ReadonlySet<string>
  /** The model that has the focus at first. */
  startAt?: string
  onEdit: (row: PriceRow, prices: PriceTexts) => void
  onSelect: (keys: ReadonlySet<string>) => void
}

const rowHeight = 56
const viewHeight = 7 * rowHeight
/** Rows drawn beyond the ones in view, so that the Tab key finds the next field. */
const spare = 4

/** There may be thousands of rows; only those in view are drawn. */
export function PriceRows({ rows, edits, selected, startAt, onEdit, onSelect }: Props) {
  const box = useRef<HTMLUListElement>(null)
  const start = startAt ? rows.findIndex(({ model }) => model.id === startAt) : -1
  const [top, setTop] = useState(Math.max(0, start) * rowHeight)
  const first = Math.max(0, Math.floor(top / rowHeight) - spare)
  const last = Math.min(rows.length, Math.ceil((top + viewHeight) / rowHeight) + spare)

  // biome-ignore lint/correctness/useExhaustiveDependencies: only where the list begins
  useLayoutEffect(() => {
    if (box.current) box.current.scrollTop = top
  }, [])

  const select = (keys: string[], isOn: boolean) => {
    const next = new Set(selected)
    for (const key of keys) isOn ? next.add(key) : next.delete(key)
    onSelect(next)
  }
  const keys = rows.map(({ key }) => key)

  return (
    <div className="prices">
      <div className="price-head">
        <Checkbox
          label="选择全部"
          checked={selected.size === rows.length}
          onChange={isOn => select(keys, isOn)}
        />
        <span>模型与线路</span>
        {priceSizes.map(size => (
          <span key={size}>{size}</span>
        ))}
      </div>
      <ul
        ref={box}
        style={{ maxHeight: viewHeight }}
        onScroll={event => setTop(event.currentTarget.scrollTop)}
      >
        <li aria-hidden="true" style={{ height: first * rowHeight }} />
        {rows.slice(first, last).map((row, index) => {
          const { key, model, connection, isBackup } = row
          const prices = pricesOf(row, edits)
          const name = `${model.label} · ${connection}`
          return (
            <li key={key} className="price-row" style={{ height: rowHeight }}>
              <Checkbox
                label={`选择 ${name}`}
                checked={selected.has(key)}
                onChange={isOn => select([key], isOn)}
              />
              <div>
                <span className="clip">{model.label}</span>
                <small className="clip num">
                  {connection}
                  {isBackup && ' · 备用'}
                </small>
              </div>
              {priceSizes.map(size => (
                <TextField
                  key={size}
                  inputMode="decimal"
                  placeholder="—"
                  aria-label={`${name} ${size}`}
                  className={isPriceChanged(row, edits, size) ? 'is-changed' : undefined}
                  data-initial-focus={(first + index === start && size === '1K') || undefined}
                  value={prices[size]}
                  onChange={event => onEdit(row, { ...prices, [size]: event.target.value })}
                />
              ))}
              <Button
                title="把 1K 的价格填入 2K 和 4K"
                disabled={!prices['1K'].trim()}
                onClick={() =>
                  onEdit(row, { '1K': prices['1K'], '2K': prices['1K'], '4K': prices['1K'] })
                }
              >
                同价
              </Button>
            </li>
          )
        })}
        <li aria-hidden="true" style={{ height: (rows.length - last) * rowHeight }} />
      </ul>
    </div>
  )
}
