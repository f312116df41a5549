import { useState } from 'react'
import {
  type PaymentChannel,
  type PointPack,
  postBilling,
  type TopupOrder,
  type WalletSummary,
} from '../../../api/billing'
import { newId } from '../../../model/new-id'
import { formatYuan } from '../../../model/price'
import { Button } from '../../../ui/Button'
import type { Actions } from '../../../ui/use-actions'
import { Choice } from './Choice'
import { type OpenOrder, OrderDialog } from './OrderDialog'
import type { Wallet } from './use-wallet'

interface Props {
  request: typeof fetch
  wallet: Wallet
  summary: WalletSummary
  actions: Actions
}

/** Buying points, or money for the account, by scanning a code. */
export function Topup({ request, wallet, summary, actions }: Props) {
  const [order, setOrder] = useState<OpenOrder>()
  const place = (body: object, about: Pick<OpenOrder, 'title' | 'totalBefore'>) =>
    actions.run('topup', async () => {
      const placed = await postBilling<TopupOrder>(request, 'topup-orders', body)
      setOrder({ ...placed, ...about })
    })
  const isBusy = actions.busy.has('topup')
  return (
    <>
      {summary.unit === 'points' ? (
        <BuyPoints wallet={wallet} isBusy={isBusy} summary={summary} place={place} />
      ) : (
        <AddMoney wallet={wallet} channels={summary.channels ?? []} isBusy={isBusy} place={place} />
      )}
      {order && (
        <OrderDialog
          order={order}
          request={request}
          onClose={() => setOrder(undefined)}
          onPaid={() => {
            setOrder(undefined)
            const isPack = order.totalBefore !== undefined
            actions.run('paid', async () => (isPack ? '积分余额已更新' : '充值已到账'))
            wallet.refresh()
          }}
        />
      )}
    </>
  )
}

type Place = (body: object, about: Pick<OpenOrder, 'title' | 'totalBefore'>) => Promise<boolean>

interface BuyPointsProps {
  wallet: Wallet
  isBusy: boolean
  summary: WalletSummary
  place: Place
}

function BuyPoints({ wallet, isBusy, summary, place }: BuyPointsProps) {
  const { packs = [], choices, choose } = wallet
  const pack = packs.find(({ sku }) => sku === choices.sku) ?? packs[0]

  const buy = async ({ sku, price }: PointPack) => {
    const last = choices.attempt
    const attempt = last?.sku === sku ? last : { sku, requestId: newId() }
    choose({ attempt })
    const about = {
      title: `支付宝即刻收 · ${formatYuan(Number(price))}`,
      totalBefore: summary.totalPoints ?? 0,
    }
    if (await place(attempt, about)) choose({ attempt: undefined })
  }

  return (
    <Choice
      title="购买积分"
      options={packs.map(({ sku, name, price }) => ({
        value: sku,
        label: `${name} · ${formatYuan(Number(price))}`,
      }))}
      value={pack?.sku}
      onChange={sku => choose({ sku })}
    >
      {pack ? (
        <Button kind="seal" busy={isBusy} onClick={() => buy(pack)}>
          支付宝扫码购买
        </Button>
      ) : (
        <p className="muted">暂无可购买的积分包</p>
      )}
    </Choice>
  )
}

const channelLabels: Record<PaymentChannel, string> = { wechat: '微信支付', alipay: '支付宝' }
const amounts = [1000, 5000, 10000, 20000]

interface AddMoneyProps {
  wallet: Wallet
  channels: PaymentChannel[]
  isBusy: boolean
  place: Place
}

function AddMoney({ wallet: { choices, choose }, channels, isBusy, place }: AddMoneyProps) {
  const { amountCents } = choices
  const channel = channels.find(offered => offered === choices.channel) ?? channels[0]
  const price = formatYuan(amountCents / 100)
  return (
    <>
      <Choice
        title="账户充值"
        options={amounts.map(cents => ({ value: String(cents), label: `${cents / 100} 元` }))}
        value={String(amountCents)}
        onChange={value => choose({ amountCents: Number(value) })}
      />
      <Choice
        title="支付方式"
        options={channels.map(value => ({ value, label: channelLabels[value] ?? value }))}
        value={channel}
        onChange={value => choose({ channel: value as PaymentChannel })}
      >
        {channel ? (
          <Button
            kind="seal"
            busy={isBusy}
            onClick={() => {
              const title = `${channelLabels[channel] ?? channel} · ${price}`
              place({ amountCents, channel }, { title })
            }}
          >
            扫码充值 {price}
          </Button>
        ) : (
          <p className="muted">暂未开通支付渠道</p>
        )}
      </Choice>
    </>
  )
}
