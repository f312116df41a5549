import type { WalletSummary } from '../../../api/billing'
import type { Figure } from '../../figures/Figures'
import { formatCents, formatPoints } from '../../figures/numbers'

export function summaryFigures(summary: WalletSummary, inPoints: boolean): Figure[] {
  if (inPoints) {
    const { availablePoints = 0, frozenPoints = 0, totalPoints = 0, usedPoints = 0 } = summary
    return [
      { label: '可用积分', value: formatPoints(availablePoints) },
      { label: '处理中', value: formatPoints(frozenPoints) },
      { label: '累计发放', value: formatPoints(totalPoints) },
      { label: '累计使用', value: formatPoints(usedPoints) },
    ]
  }
  const { availableCents = 0, frozenCents = 0, topupCents = 0, spentCents = 0 } = summary
  return [
    { label: '可用余额', value: formatCents(availableCents) },
    { label: '冻结中', value: formatCents(frozenCents) },
    { label: '累计充值', value: formatCents(topupCents) },
    { label: '净消耗', value: formatCents(spentCents) },
  ]
}
