import type { LedgerPage } from '../../../api/billing'
import { formatCents, formatMoment, formatPoints } from '../../figures/numbers'
import { Pager } from '../../figures/Pager'
import { Section } from '../../figures/Section'
import type { Wallet } from './use-wallet'

const kinds: Record<string, string> = {
  topup: '充值',
  hold: '冻结',
  capture: '扣款',
  release: '解冻',
  refund: '退款',
}

interface Props {
  wallet: Wallet
  ledger: LedgerPage
  inPoints: boolean
}

export function Ledger({ wallet: { page, openPage }, ledger, inPoints }: Props) {
  const { entries, hasMore = false, cached = false } = ledger
  const format = inPoints ? formatPoints : formatCents
  return (
    <Section
      title="账单流水"
      note={cached && '（离线缓存）'}
      end={
        (hasMore || page > 1) && (
          <Pager page={page} hasNext={hasMore && !cached} onPage={openPage} />
        )
      }
    >
      {entries.length === 0 ? (
        <p className="say-none">暂无流水</p>
      ) : (
        <table className="ledger">
          <thead>
            <tr>
              <th>时间</th>
              <th>流水号</th>
              <th>类型</th>
              <th className="is-model">模型</th>
              <th>{inPoints ? '积分' : '金额'}</th>
            </tr>
          </thead>
          <tbody>
            {entries.map(({ id, created, request, kind, model, amount }) => (
              <tr key={id}>
                <td className="num secondary">{formatMoment(created)}</td>
                <td className="num secondary" title={request}>
                  #{id}
                </td>
                <td>{kinds[kind] ?? kind}</td>
                <td className="num clip">{model || '—'}</td>
                <td className="num">{format(amount)}</td>
              </tr>
            ))}
          </tbody>
        </table>
      )}
    </Section>
  )
}
