import { CircleAlert } from 'lucide-react'
import { useMemo } from 'react'
import type { CallStatus, ImageCall, ImageStats } from '../../api/statistics'
import { addresses } from '../../host/addresses'
import { formatYuan } from '../../model/price'
import { ButtonLink } from '../../ui/Button'
import { Icon } from '../../ui/Icon'
import { Figures } from '../figures/Figures'
import { formatCount, formatDay, formatMoment, statsZone } from '../figures/numbers'
import { Calls } from './Calls'
import { type ChartDay, DailyChart, type Tint } from './DailyChart'
import { ModelRanks } from './ModelRanks'
import type { Place } from './place'

/** There are never more models than tints. */
const tintOf = (index: number) => (index + 1) as Tint

export function ImageView({ place, stats }: { place: Place; stats: ImageStats }) {
  const { total, pricedCalls, doubtfulCalls, estimatedCostYuan, modelCount, models, calls } = stats
  const days = useMemo(() => chartDays(stats), [stats])
  const warnings = [
    doubtfulCalls > 0 && `${doubtfulCalls} 次调用结果未知，可能已经扣费，未计入预估费用。`,
    stats.unreadable > 0 && `有 ${stats.unreadable} 条本机日志无法读取。`,
  ]
  return (
    <>
      <Figures
        of={[
          {
            label: '预估费用',
            value: pricedCalls > 0 ? formatYuan(estimatedCostYuan ?? 0, 2) : '未设置',
            note: `${pricedCalls}/${total} 次调用已配置价格`,
          },
          { label: '总调用次数', value: formatCount(total), note: `最近 ${place.days} 天` },
          { label: '使用模型', value: formatCount(modelCount), note: '有调用记录的模型' },
          { label: '调用最多', value: models[0]?.label ?? '—', note: '本期调用最多' },
        ]}
      />
      <div className="stats-spread">
        <DailyChart
          title="每日调用趋势"
          note="按模型统计的个人调用次数"
          unit="调用次数 · 堆叠"
          legend={models.map(({ label }, index) => ({ label, tint: tintOf(index) }))}
          days={days}
          showTotals
        />
        <ModelRanks
          note="调用次数与占比"
          sum={`合计 ${formatCount(total)} 次`}
          total={total}
          empty="暂无模型调用"
          ranks={models.map(({ id, label, provider, count }, index) => ({
            ...{ id, label, note: provider, value: count },
            ...{ text: formatCount(count), tint: tintOf(index) },
          }))}
        />
      </div>
      <Calls
        place={place}
        calls={calls}
        recent={{ title: '最近调用', note: '最近 3 条本机记录' }}
        all={{ title: '全部调用', pages: '调用记录分页' }}
        beside={<ButtonLink href={addresses.history}>历史记录</ButtonLink>}
        empty="这段时间没有生图调用记录"
        head={head}
        row={call => <Row key={call.id} call={call} />}
        warning={warnings.filter(Boolean).join('')}
      />
    </>
  )
}

function chartDays({ models, days }: ImageStats): ChartDay[] {
  return days.map(({ date, counts }) => {
    const total = counts.reduce((sum, count) => sum + count, 0)
    const each = models.map(({ label }, index) => `${label} ${counts[index]} 次`).join('，')
    return {
      date,
      parts: counts.map((value, index) => ({ value, tint: tintOf(index) })),
      total,
      sum: `共 ${total} 次`,
      description: `${formatDay(date)}，共 ${total} 次，${each}`,
      exact: counts.map(formatCount),
    }
  })
}

const head = (
  <>
    <colgroup>
      <col className="is-wide" />
      <col className="is-wide" />
      <col className="is-wide" />
      <col />
      <col />
    </colgroup>
    <thead>
      <tr>
        <th>时间</th>
        <th>模型</th>
        <th>任务</th>
        <th>结果</th>
        <th>预估费用</th>
      </tr>
    </thead>
  </>
)

function Row({ call }: { call: ImageCall }) {
  const { startedAt, model, mode, size, status, estimatedCostYuan: cost } = call
  return (
    <tr>
      <td className="num secondary">{formatMoment(startedAt, statsZone)}</td>
      <td className="num clip" title={model}>
        {model}
      </td>
      <td className="num secondary">{size ? `${mode} · ${size}` : mode}</td>
      <td>
        <Status of={status} />
      </td>
      <td className="num">{cost === null ? '—' : formatYuan(cost)}</td>
    </tr>
  )
}

const statusLabels: Record<CallStatus, string> = {
  success: '完成',
  partial: '部分完成',
  failed: '失败',
  running: '运行中',
  interrupted: '已中断',
  unknown: '待确认',
  'pending-download': '待下载',
}

function Status({ of: status }: { of: CallStatus }) {
  const label = statusLabels[status] ?? status
  if (status === 'failed') {
    return (
      <span className="wrong">
        <Icon of={CircleAlert} />
        {label}
      </span>
    )
  }
  return (
    <span
      className="state"
      data-on={status === 'success' || undefined}
      data-running={status === 'running' || undefined}
    >
      {label}
    </span>
  )
}
