import { useMemo } from 'react'
import type { TokenCall, TokenStats } from '../../api/statistics'
import { Figures } from '../figures/Figures'
import { formatCount, formatDay, formatMoment, statsZone } from '../figures/numbers'
import { Calls } from './Calls'
import { type ChartDay, DailyChart } from './DailyChart'
import { ModelRanks } from './ModelRanks'
import type { Place } from './place'

export function TokenView({ place, stats }: { place: Place; stats: TokenStats }) {
  const { total, totalRequests, cachedInputRate, models, calls, unreadable } = stats
  const days = useMemo(() => stats.days.map(chartDay), [stats])
  const sum = stats.days.reduce((tokens, day) => tokens + day.totalTokens, 0)
  return (
    <>
      <Figures
        of={[
          { label: '输入 Token', value: formatCount(total.inputTokens), note: '本期输入' },
          { label: '输出 Token', value: formatCount(total.outputTokens), note: '本期输出' },
          {
            label: '总 Token',
            value: formatCount(total.totalTokens),
            note: `${formatCount(totalRequests)} 次对话调用`,
          },
          {
            label: '缓存命中率',
            value: `${(cachedInputRate * 100).toFixed(1)}%`,
            note: `${formatCount(total.cachedInputTokens)} 缓存输入 Token`,
          },
        ]}
      />
      <div className="stats-spread">
        <DailyChart
          title="每日 Token 用量"
          note="输入与输出按天汇总"
          unit={`合计 ${formatCount(sum)}`}
          legend={[{ label: '输入', tint: 1 }, { label: '缓存输入' }, { label: '输出', tint: 3 }]}
          days={days}
        />
        <ModelRanks
          note="按总 Token 排序"
          sum={`${formatCount(total.totalTokens)} Token`}
          total={total.totalTokens}
          empty="暂无对话 Token 记录"
          ranks={models.map(({ id, label, requests, inputTokens, outputTokens, totalTokens }) => ({
            ...{ id, label, value: totalTokens, text: formatCount(totalTokens), tint: 1 },
            note: `${formatCount(requests)} 次 · 输入 ${formatCount(inputTokens)} / 输出 ${formatCount(outputTokens)}`,
          }))}
        />
      </div>
      <Calls
        place={place}
        calls={calls}
        recent={{
          title: '最近对话调用',
          note: `共 ${formatCount(calls.length)} 次 · 显示最近 3 次`,
        }}
        all={{ title: '全部对话调用', pages: '对话调用记录分页' }}
        empty="这段时间没有对话 Token 记录"
        head={head}
        row={call => <Row key={call.id} call={call} />}
        warning={unreadable > 0 && `有 ${unreadable} 条本机 Token 记录无法读取。`}
      />
    </>
  )
}

function chartDay(day: TokenStats['days'][number]): ChartDay {
  const { date, inputTokens: input, outputTokens: output } = day
  const [i, c, o, t] = [input, day.cachedInputTokens, output, day.totalTokens].map(formatCount)
  return {
    date,
    parts: [
      { value: input, tint: 1 },
      { value: output, tint: 3 },
    ],
    total: input + output,
    sum: `共 ${t} Token`,
    description: `${formatDay(date)}，输入 ${i}，缓存输入 ${c}，输出 ${o}，共 ${t} Token`,
    exact: [i, c, o],
  }
}

const head = (
  <>
    <colgroup>
      <col className="is-wide" />
      <col className="is-wide" />
      <col />
      <col />
      <col />
      <col />
    </colgroup>
    <thead>
      <tr>
        <th>时间</th>
        <th>模型</th>
        <th className="end">输入</th>
        <th className="end">缓存输入</th>
        <th className="end">输出</th>
        <th>总 Token</th>
      </tr>
    </thead>
  </>
)

function Row({ call }: { call: TokenCall }) {
  const model = call.modelName || call.modelId
  return (
    <tr>
      <td className="num secondary">{formatMoment(call.startedAt, statsZone)}</td>
      <td className="num clip" title={model}>
        {model}
      </td>
      <td className="num secondary end">{formatCount(call.inputTokens)}</td>
      <td className="num secondary end">{formatCount(call.cachedInputTokens)}</td>
      <td className="num secondary end">{formatCount(call.outputTokens)}</td>
      <td className="num">{formatCount(call.totalTokens)}</td>
    </tr>
  )
}
