import { Search } from 'lucide-react'
import { useMemo, useState } from 'react'
import { type SettingsView, settingsPath } from '../../../api/settings'
import {
  isRowChanged,
  type PriceTexts,
  priceRows,
  priceSizes,
  pricesOf,
  priceUpdates,
} from '../../../store/settings/prices'
import { connectionChoices, connectionTest } from '../../../store/settings/routes'
import type { Settings } from '../../../store/settings/settings'
import { Button } from '../../../ui/Button'
import { Confirm } from '../../../ui/Confirm'
import { Dialog } from '../../../ui/Dialog'
import { ErrorLine } from '../../../ui/Field'
import { Select } from '../../../ui/Select'
import { TextField } from '../../../ui/TextField'
import type { Actions } from '../../../ui/use-actions'
import { PriceRows } from './PriceRows'
import './prices.css'

interface Props {
  open: boolean
  /** The model whose price is wanted. */
  modelId?: string
  seriesId: string
  connection: string
  view: SettingsView
  settings: Settings
  actions: Actions
  onClose: () => void
}

const noPrices: PriceTexts = { '1K': '', '2K': '', '4K': '' }

/** What a picture costs on each connection. The program only counts with it. */
export function PriceEditor(props: Props) {
  const { open, modelId, view, settings, actions, onClose } = props
  const [filter, setFilter] = useState({
    search: '',
    series: props.seriesId,
    connection: props.connection,
  })
  const [edits, setEdits] = useState<ReadonlyMap<string, PriceTexts>>(new Map())
  const [selected, setSelected] = useState<ReadonlySet<string>>(new Set())
  const [batch, setBatch] = useState(noPrices)
  const [isLeaving, setLeaving] = useState(false)

  const rows = useMemo(() => priceRows(view), [view])
  const found = useMemo(() => {
    const isWanted = connectionTest(view, filter.connection)
    const search = filter.search.trim().toLowerCase()
    return rows.filter(
      ({ model, connectionId }) =>
        (filter.series === 'all' || model.series === filter.series) &&
        isWanted(connectionId) &&
        `${model.label}\n${model.id}\n${model.upstreamModelId}`.toLowerCase().includes(search),
    )
  }, [view, rows, filter])
  const changed = rows.filter(row => isRowChanged(row, edits)).length
  const isBatchPending = selected.size > 0 && priceSizes.some(size => batch[size].trim())
  const isBusy = actions.busy.has('prices')

  const narrow = (part: Partial<typeof filter>) => {
    setFilter({ ...filter, ...part })
    setSelected(new Set())
  }
  const fill = () => {
    const next = new Map(edits)
    for (const row of rows.filter(({ key }) => selected.has(key))) {
      const prices = { ...pricesOf(row, edits) }
      for (const size of priceSizes) prices[size] = batch[size].trim() || prices[size]
      next.set(row.key, prices)
    }
    setEdits(next)
    setBatch(noPrices)
  }
  const save = async () => {
    const isDone = await actions.run('prices', async () => {
      const updates = priceUpdates(rows, edits)
      await settings.change('POST', settingsPath.prices, { updates }, '保存单价失败')
      return `已保存 ${updates.length} 条线路的单价`
    })
    if (isDone) onClose()
  }
  const series = view.series.filter(({ kind }) => kind === 'image')

  return (
    <>
      <Dialog
        open={open}
        title="图片价格"
        onClose={() => (changed > 0 && !isBusy ? setLeaving(true) : onClose())}
        footer={
          <>
            {actions.error ? (
              <ErrorLine>{actions.error}</ErrorLine>
            ) : (
              <p className="price-note">
                {isBatchPending
                  ? '先填入所选行，再保存。'
                  : '元 / 张，仅用于本机估算。勾选多行可批量填写。'}
              </p>
            )}
            <Button
              kind="seal"
              busy={isBusy}
              disabled={changed === 0 || isBatchPending}
              onClick={save}
            >
              保存 {changed} 行
            </Button>
          </>
        }
      >
        <div className="price-filters">
          <TextField
            type="search"
            icon={Search}
            placeholder="搜索模型"
            aria-label="搜索模型"
            value={filter.search}
            onChange={event => narrow({ search: event.target.value })}
          />
          <Select
            label="图片系列"
            options={[
              { value: 'all', label: '全部图片系列' },
              ...series.map(({ id, label }) => ({ value: id, label })),
            ]}
            value={filter.series}
            onChange={value => narrow({ series: value })}
          />
          <Select
            label="API 线路"
            options={[{ value: 'all', label: '全部 API 线路' }, ...connectionChoices(view)]}
            value={filter.connection}
            onChange={connection => narrow({ connection })}
          />
        </div>
        {selected.size > 0 && (
          <div className="price-batch">
            {priceSizes.map(size => (
              <TextField
                key={size}
                inputMode="decimal"
                aria-label={`所选行的 ${size} 单价`}
                placeholder={`${size} 不变`}
                value={batch[size]}
                onChange={event => setBatch({ ...batch, [size]: event.target.value })}
              />
            ))}
            <Button kind="outline" disabled={!isBatchPending} onClick={fill}>
              填入所选 {selected.size} 行
            </Button>
          </div>
        )}
        {found.length > 0 ? (
          <PriceRows
            // Another filter begins at the top.
            key={JSON.stringify(filter)}
            rows={found}
            edits={edits}
            selected={selected}
            startAt={modelId}
            onEdit={(row, prices) => setEdits(new Map(edits).set(row.key, prices))}
            onSelect={setSelected}
          />
        ) : (
          <p className="muted">
            {rows.length ? '当前筛选下没有已绑定的图片线路' : '先给图片模型绑定 API，再设置单价'}
          </p>
        )}
      </Dialog>
      {isLeaving && (
        <Confirm
          question="放弃未保存的价格修改？"
          action="放弃修改"
          keep="继续编辑"
          onConfirm={onClose}
          onClose={() => setLeaving(false)}
        />
      )}
    </>
  )
}
