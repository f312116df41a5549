import { useRef, useState } from 'react'
import {
  type PaymentChannel,
  type PointPack,
  postBilling,
  type TopupOrder,
  type WalletSummary,
} from '../../../api/billing'
import { newId } from '../../../model/new-id'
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
        <BuyPoints packs={wallet.packs} isBusy={isBusy} summary={summary} place={place} />
      ) : (
        <AddMoney channels={summary.channels ?? []} isBusy={isBusy} place={place} />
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
  packs?: PointPack[]
  isBusy: boolean
  summary: WalletSummary
  place: Place
}

function BuyPoints({ packs = [], isBusy, summary, place }: BuyPointsProps) {
  const [chosen, setChosen] = useState<string>()
  /** Sent again with the same pack until an order has come about, so that none is made twice. */
  const attempt = useRef<{ sku: string; requestId: string }>(undefined)
  const pack = packs.find(({ sku }) => sku === chosen) ?? packs[0]

  const buy = async ({ sku, price }: PointPack) => {
    if (attempt.current?.sku !== sku) attempt.current = { sku, requestId: newId() }
    const about = { title: `支付宝即刻收 · ¥${price}`, totalBefore: summary.totalPoints ?? 0 }
    if (await place(attempt.current, about)) attempt.current = undefined
  }

  return (
    <Choice
      title="购买积分"
      options={packs.map(({ sku, name, price }) => ({ value: sku, label: `${name} · ¥${price}` }))}
      value={pack?.sku}
      onChange={setChosen}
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
  channels: PaymentChannel[]
  isBusy: boolean
  place: Place
}

function AddMoney({ channels, isBusy, place }: AddMoneyProps) {
  const [amountCents, setAmount] = useState(5000)
  const [chosen, setChosen] = useState<PaymentChannel>()
  const channel = channels.find(offered => offered === chosen) ?? channels[0]
  const price = `¥${amountCents / 100}`
  return (
    <>
      <Choice
        title="账户充值"
        options={amounts.map(cents => ({ value: String(cents), label: `${cents / 100} 元` }))}
        value={String(amountCents)}
        onChange={value => setAmount(Number(value))}
      />
      <Choice
        title="支付方式"
        options={channels.map(value => ({ value, label: channelLabels[value] ?? value }))}
        value={channel}
        onChange={value => setChosen(value as PaymentChannel)}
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
