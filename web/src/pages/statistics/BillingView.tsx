import { ChevronRight } from 'lucide-react'
import type { BillingStats } from '../../api/statistics'
import { settingsAddress } from '../../host/addresses'
import { ButtonLink } from '../../ui/Button'
import { Icon } from '../../ui/Icon'
import { type Figure, Figures } from '../figures/Figures'
import { formatCents, formatDay, formatPoints } from '../figures/numbers'
import { Section } from '../figures/Section'

export function BillingView({ stats }: { stats: BillingStats }) {
  const inPoints = stats.unit === 'points'
  const format = inPoints ? formatPoints : formatCents
  const days = Object.entries(stats.days)
  const models = Object.entries(stats.models).sort(([, a], [, b]) => b - a)
  const sum = days.reduce((total, [, amount]) => total + amount, 0)
  const largest = Math.max(1, ...days.map(([, amount]) => Math.abs(amount)))
  return (
    <>
      <Figures of={inPoints ? pointFigures(stats) : moneyFigures(stats)} />
      <div className="stats-spread">
        <Section title="每日净消耗" end={`合计 ${format(sum)}`}>
          <ol className="sums num" data-columns={days.length > 14 ? 2 : undefined}>
            {days.map(([date, amount]) => (
              <li key={date} data-sign={Math.sign(amount)}>
                <time dateTime={date}>{formatDay(date)}</time>
                <i style={{ width: `${(Math.abs(amount) / largest) * 100}%` }} />
                <span>{format(amount)}</span>
              </li>
            ))}
          </ol>
        </Section>
        <Section
          title={inPoints ? '模型扣点' : '模型花费'}
          end={
            <ButtonLink className="calls-more" href={settingsAddress('wallet')}>
              查看流水
              <Icon of={ChevronRight} />
            </ButtonLink>
          }
        >
          {models.length === 0 && <p className="say-none">这段时间暂无消费</p>}
          <ol className="spending num">
            {models.map(([name, amount]) => (
              <li key={name}>
                <span className="clip">{name}</span>
                <span>{format(amount)}</span>
              </li>
            ))}
          </ol>
        </Section>
      </div>
    </>
  )
}

function pointFigures(stats: BillingStats): Figure[] {
  const { totalPoints = 0, usedPoints = 0, availablePoints = 0, frozenPoints = 0 } = stats
  return [
    { label: '累计发放', value: formatPoints(totalPoints) },
    { label: '累计使用', value: formatPoints(usedPoints) },
    { label: '可用积分', value: formatPoints(availablePoints) },
    { label: '处理中', value: formatPoints(frozenPoints) },
  ]
}

function moneyFigures(stats: BillingStats): Figure[] {
  const { topupCents = 0, spentCents = 0, availableCents = 0, frozenCents = 0, reconciled } = stats
  const topup = formatCents(topupCents)
  const spent = formatCents(spentCents)
  const balance = formatCents(availableCents + frozenCents)
  return [
    { label: '累计充值', value: topup, note: '全部已入账订单' },
    { label: '累计净消耗', value: spent, note: '已扣除退款' },
    {
      label: '账户余额',
      value: balance,
      note: `可用 ${formatCents(availableCents)} · 冻结 ${formatCents(frozenCents)}`,
    },
    {
      label: '对账状态',
      value: reconciled ? '账目一致' : '待核对',
      note: `${topup} − ${spent} ${reconciled ? '=' : '→'} ${balance}`,
      tone: reconciled ? 'success' : 'danger',
    },
  ]
}
